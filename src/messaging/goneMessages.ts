import type { ChatMessage, Conversations, Did } from '../foundation/records';

type Thread = Conversations[Did];

/** What stood in a conversation and does so no longer: messages that have left it, and those that say something else now. */
export function goneMessages(before: Thread, after: Thread = []): ChatMessage[] {
  const kept = new Set(after);
  const changed = before.filter((message) => !kept.has(message));
  if (!changed.length) return changed;
  const texts = new Map(after.map(({ id, text }) => [id, text]));
  return changed.filter(({ id, text }) => texts.get(id) !== text);
}
