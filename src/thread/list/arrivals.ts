import type { ChatMessage } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';

/**
 * The messages that `now` has and `before` had not, without older ones that were only loaded again, and without own ones that got
 * another id, as texts do that waited for a connection.
 */
export function arrivals(before: readonly ChatMessage[], now: readonly ChatMessage[]): readonly ChatMessage[] {
  if (before === now) return [];
  const known = new Set(before.map(({ id }) => id));
  const oldestId = before[0]?.id ?? 0;
  const arrived = now.filter(({ id }) => id > oldestId && !known.has(id));
  if (!arrived.some(({ isSelf }) => isSelf)) return arrived;
  const left = new Set(now.map(({ id }) => id));
  const moved = before
    .filter(({ id, isSelf }) => isSelf && !left.has(id))
    .map((message) => messageContent(message).body);
  return arrived.filter((message) => {
    const from = message.isSelf ? moved.indexOf(messageContent(message).body) : -1;
    if (from >= 0) moved.splice(from, 1);
    return from < 0;
  });
}
