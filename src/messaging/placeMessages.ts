import type { ChatMessage, Conversations, Did, MessageId } from '../foundation/records';
import { appendMessages, messagesOf } from './conversations';
import { freeMessageId, isSameMessage, sharedIdOf } from './messageReducers';

/**
 * Adds rows that came from elsewhere. A message that is there already is left out, whether it was sent again, encrypted anew or
 * given another id here. An id that a different message holds gives way to the next free one.
 */
export function placeMessages(conversations: Conversations, did: Did, rows: readonly ChatMessage[]): Conversations {
  const thread = messagesOf(conversations, did);
  const taken = new Set(thread.map((message) => message.id));
  const byShared = new Map<MessageId, ChatMessage[]>();
  const note = (message: ChatMessage) => {
    const shared = sharedIdOf(message);
    byShared.set(shared, [...(byShared.get(shared) ?? []), message]);
  };
  thread.forEach(note);

  const fresh: ChatMessage[] = [];
  for (const row of rows) {
    if (byShared.get(sharedIdOf(row))?.some((message) => isSameMessage(message, row))) continue;
    const id = freeMessageId(taken, row.id);
    const placed = id === row.id ? row : { ...row, id, claimedId: sharedIdOf(row) };
    taken.add(id);
    note(placed);
    fresh.push(placed);
  }
  return appendMessages(conversations, did, fresh);
}
