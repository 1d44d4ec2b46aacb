import type { Store } from '../foundation/app';
import type { ChatMessage, Conversations, Did, MessageId } from '../foundation/records';
import { appendMessages, messagesOf } from './conversations';
import { compareMessages, isWaiting } from './messageOrder';
import { freeMessageId, isSameMessage, sharedIdOf } from './messageReducers';

/**
 * Those of the rows from elsewhere that the thread lacks. A message is there already even if it was sent again,
 * encrypted anew or given another id here. An id that a different message holds gives way to the next free one.
 */
function newMessages(thread: readonly ChatMessage[], rows: readonly ChatMessage[]): ChatMessage[] {
  const taken = new Set(thread.map((message) => message.id));
  const known = new Map<MessageId, ChatMessage[]>();
  const note = (message: ChatMessage) => {
    const others = known.get(sharedIdOf(message));
    if (others) others.push(message);
    else known.set(sharedIdOf(message), [message]);
  };
  thread.forEach(note);

  const fresh: ChatMessage[] = [];
  for (const row of rows) {
    if (known.get(sharedIdOf(row))?.some((message) => isSameMessage(message, row))) continue;
    const id = freeMessageId(taken, row.id);
    const placed = id === row.id ? row : { ...row, id, claimedId: sharedIdOf(row) };
    taken.add(id);
    note(placed);
    fresh.push(placed);
  }
  return fresh;
}

export const placeMessages = (conversations: Conversations, did: Did, rows: readonly ChatMessage[]): Conversations =>
  appendMessages(conversations, did, newMessages(messagesOf(conversations, did), rows));

/** Whoever writes chooses within minutes where it stands: nobody may slip a question in above an answer that was given to another. */
function sayWhenLate(thread: readonly ChatMessage[], row: ChatMessage): ChatMessage {
  if (row.isSelf || row.isSystem) return row;
  const above = thread.findLastIndex((message) => compareMessages(message, row) < 0);
  const isLate = thread.slice(above + 1).some((other) => other.isSelf && !other.isSystem && !isWaiting(other));
  return isLate ? { ...row, cameLater: true } : row;
}

export type ThreadRow = { threadDid: Did; message: ChatMessage };

/** The same for rows of several threads that come just now, in one change of the state. Answers those that were added. */
export function placeRows(store: Store, rows: readonly ThreadRow[]): ThreadRow[] {
  const threads = new Map<Did, ChatMessage[]>();
  for (const { threadDid, message } of rows) {
    const thread = threads.get(threadDid);
    if (thread) thread.push(message);
    else threads.set(threadDid, [message]);
  }
  const added: ThreadRow[] = [];
  let { conversations } = store.get();
  for (const [threadDid, messages] of threads) {
    const thread = messagesOf(conversations, threadDid);
    const fresh = newMessages(thread, messages).map((row) => sayWhenLate(thread, row));
    conversations = appendMessages(conversations, threadDid, fresh);
    for (const message of fresh) added.push({ threadDid, message });
  }
  store.set('conversations', conversations);
  return added;
}
