/**
 * The end of each thread, as much of it as the list of chats shows, in a record of its own: the list is drawn from these while the
 * threads are read. It is written together with its thread, and never changes what is stored there.
 */
import type { KvRecordKey, KvRecords } from '../../device/kv';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { countUnread, setUnreadCount } from '../conversations';
import { normalizeConversations, toStoredThread } from './storedConversations';

export const ENDS_KEY = 'halvex_thread_ends_v1';
export const endKey = (did: Did): KvRecordKey => `${ENDS_KEY}:${did}`;

/** Notices and signals after the last text, and calls for somebody before it. */
const MOST = 5;

type Thread = Conversations[Did];
export type ThreadEnd = { messages: ChatMessage[]; unread: number };

const isText = (message: ChatMessage) =>
  !message.isSystem && (message.recalled === true || !messageContent(message).control);

/** Null where there is nothing to show. */
export function endOf(thread: Thread = []): ThreadEnd | null {
  if (!thread.length) return null;
  const last = thread.findLastIndex(isText);
  const unread = countUnread(thread);
  const calls = unread
    ? thread.slice(0, Math.max(last, 0)).filter((one) => one.isUnread && one.text.includes('@'))
    : [];
  const messages = [...calls.slice(-MOST), ...thread.slice(last, last + 1), ...thread.slice(last + 1).slice(-MOST)];
  return { messages: toStoredThread(messages), unread };
}

/** As threads, of which each says how much of the whole one is unread. */
export function readEnds(records: KvRecords): Conversations {
  const ends = [...records].map(
    ([key, end]) => [key.slice(endKey('').length), end as Partial<ThreadEnd> | null] as const,
  );
  const threads = normalizeConversations(Object.fromEntries(ends.map(([did, end]) => [did, end?.messages])));
  for (const [did, end] of ends)
    if (threads[did] && typeof end?.unread === 'number') setUnreadCount(threads[did], end.unread);
  return threads;
}
