import type { ChatMessage, Conversations, Did } from '../foundation/records';

type Thread = Conversations[Did];

/** Messages that were removed from a conversation, and those whose text has changed. */
export function goneMessages(before: Thread, after: Thread = []): ChatMessage[] {
  const kept = new Set(after);
  const changed = before.filter((message) => !kept.has(message));
  if (!changed.length) return changed;
  const texts = new Map(after.map(({ id, text }) => [id, text]));
  return changed.filter(({ id, text }) => texts.get(id) !== text);
}
