import type { Store } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { ChatMessage, Conversations, Did, MessageId } from '../foundation/records';
import { appendMessages, messagesOf } from './conversations';
import { compareMessages, isWaiting } from './messageOrder';
import { freeMessageId, isSameMessage, sharedIdOf } from './messageReducers';

/**
 * Returns those of `rows` that are not in the conversation yet. Recognises a message even if it was encrypted again or has another id here.
 * If a different message already has its id, a new message gets the next free one.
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

/**
 * Removes the placeholders of group messages that can be decrypted by now and are in `shown`. A message can have the same id as its
 * placeholder. If a tab took them for two different messages, it would give the message another id, and the message would be stored twice.
 */
export function withoutReplaced(rows: readonly ChatMessage[], shown: readonly ChatMessage[]): readonly ChatMessage[] {
  if (!rows.some(({ canSyncGroup }) => canSyncGroup)) return rows;
  const writers = new Map(shown.flatMap(({ id, senderDid, canSyncGroup }) => (canSyncGroup ? [] : [[id, senderDid]])));
  const stays = ({ id, senderDid, canSyncGroup }: ChatMessage) => !canSyncGroup || !sameDid(writers.get(id), senderDid);
  return rows.every(stays) ? rows : rows.filter(stays);
}

/**
 * Marks a received message as "came later" if it is shown above messages that the user has already sent. Its writer can influence its time,
 * and could otherwise insert a question above an answer that the user gave to another question.
 */
function markIfLate(thread: readonly ChatMessage[], row: ChatMessage): ChatMessage {
  if (row.isSelf || row.isSystem) return row;
  const above = thread.findLastIndex((message) => compareMessages(message, row) < 0);
  const isLate = thread.slice(above + 1).some((other) => other.isSelf && !other.isSystem && !isWaiting(other));
  return isLate ? { ...row, cameLater: true } : row;
}

export type ThreadRow = { threadDid: Did; message: ChatMessage };

/** Adds received messages to their conversations in one change of the state. Returns those that were new. */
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
    const fresh = newMessages(thread, messages).map((row) => markIfLate(thread, row));
    conversations = appendMessages(conversations, threadDid, fresh);
    for (const message of fresh) added.push({ threadDid, message });
  }
  store.set('conversations', conversations);
  return added;
}
