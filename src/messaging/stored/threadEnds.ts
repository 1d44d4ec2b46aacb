/**
 * Each conversation has a small record with its last messages, so that the list of chats appears before the conversations are loaded. This
 * record is written together with the conversation.
 */
import type { KvRecordKey, KvRecords } from '../../device/kv';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { countUnread, setUnreadCount } from '../conversations';
import { normalizeConversations, toStoredThread } from './storedConversations';

export const LAST_MESSAGES_OF_CHATS_STORAGE_KEY = 'halvex_thread_ends_v1';
export const endKey = (did: Did): KvRecordKey => `${LAST_MESSAGES_OF_CHATS_STORAGE_KEY}:${did}`;

/**
 * The list of chats shows the last message of a conversation. Besides this message, it gets at most this many later notices, and at most
 * this many earlier unread messages with an "@", because these may mention the user.
 */
const MAX_MENTIONS_AND_NOTICES_EACH_PER_LISTED_CHAT = 5;

type Thread = Conversations[Did];
export type ThreadEnd = { messages: ChatMessage[]; unread: number };

const isText = (message: ChatMessage) =>
  !message.isSystem && (message.recalled === true || !messageContent(message).control);

/** The last messages of a conversation, for the list of chats. Null if the conversation is empty. */
export function endOf(thread: Thread = []): ThreadEnd | null {
  if (!thread.length) return null;
  const last = thread.findLastIndex(isText);
  const unread = countUnread(thread);
  const calls = unread
    ? thread.slice(0, Math.max(last, 0)).filter((one) => one.isUnread && one.text.includes('@'))
    : [];
  const messages = [
    ...calls.slice(-MAX_MENTIONS_AND_NOTICES_EACH_PER_LISTED_CHAT),
    ...thread.slice(last, last + 1),
    ...thread.slice(last + 1).slice(-MAX_MENTIONS_AND_NOTICES_EACH_PER_LISTED_CHAT),
  ];
  return { messages: toStoredThread(messages), unread };
}

/** Returns conversations with only their last messages, but with the number of all unread ones. */
export function readEnds(records: KvRecords): Conversations {
  const ends = [...records].map(
    ([key, end]) => [key.slice(endKey('').length), end as Partial<ThreadEnd> | null] as const,
  );
  const threads = normalizeConversations(Object.fromEntries(ends.map(([did, end]) => [did, end?.messages])));
  for (const [did, end] of ends)
    if (threads[did] && typeof end?.unread === 'number') setUnreadCount(threads[did], end.unread);
  return threads;
}
