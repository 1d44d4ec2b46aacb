import type { ChatMessage, Conversations, Did } from '../foundation/records';

type Thread = Conversations[Did];

/** Compares two versions of a conversation. Returns the messages of `before` that are missing in `after` or have another text there. */
export function goneMessages(before: Thread, after: Thread = []): ChatMessage[] {
  const kept = new Set(after);
  const changed = before.filter((message) => !kept.has(message));
  if (!changed.length) return changed;
  const texts = new Map(after.map(({ id, text }) => [id, text]));
  return changed.filter(({ id, text }) => texts.get(id) !== text);
}
