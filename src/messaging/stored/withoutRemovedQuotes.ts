/**
 * When a message was unsent or has expired, removes its text also from the replies that quote it. Replies may arrive weeks later, so the
 * ids of such messages are kept as long as gateways keep envelopes, but never their text.
 */
import type { KvRecordKey, KvRecords } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import { sharedClock } from '../../foundation/clock';
import { isAgentDid, normalizeDid, sameDid } from '../../foundation/did';
import { entryOf } from '../../foundation/entryOf';
import { hasExpired } from '../../foundation/expiry';
import { readList, readTime } from '../../foundation/readers';
import type { ChatMessage, Conversations, Did, MessageId } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { emptyQuote } from '../../protocol/messageEnvelope';
import { findMessage, type MessageName, sharedIdOf } from '../messageReducers';
import { isTemporary } from '../messageRules';
import { byNormalDid } from './storedMap';

export const REMOVED_MESSAGE_IDS_KEY: KvKey = 'halvex_gone_names_v1';
export const removedMessageIdsKey = (did: Did): KvRecordKey => `${REMOVED_MESSAGE_IDS_KEY}:${did}`;

const KEEP_REMOVED_MESSAGE_IDS_UNTIL_MESSAGE_AGE_MS = 30 * 86_400_000;
/** How many ids of removed messages are kept for each author in a conversation. */
const MAX_REMOVED_MESSAGE_IDS_PER_AUTHOR_AND_CHAT = 500;

type Thread = Conversations[Did];
/** Ids of removed messages by their author, oldest first. */
type Names = Readonly<Record<Did, readonly MessageId[]>>;
export type IsGone = (name: Required<MessageName>) => boolean;

const readNames = (stored: unknown): Names =>
  byNormalDid<readonly MessageId[]>(stored, (ids) => readList(ids, Number.POSITIVE_INFINITY, readTime));

/**
 * Adds the ids of messages that have been unsent or expired since `before`, the conversation's former version. Returns `names` itself if
 * there are none.
 */
function withGone(names: Names, before: Thread, thread: Thread): Names {
  const ids = new Set(thread.map(({ id }) => id));
  const time = sharedClock.now();
  let result = names;
  for (const message of before) {
    if (message.isSystem || ids.has(message.id) || !(message.recalled || hasExpired(message, time))) continue;
    const author = normalizeDid(message.senderDid);
    const known = entryOf(result, author) ?? [];
    const news = [sharedIdOf(message)].filter(
      (msgId) => !known.includes(msgId) && !findMessage(thread, { msgId, author }),
    );
    if (!news.length) continue;
    const kept = known.filter((id) => !sharedClock.isOver(id + KEEP_REMOVED_MESSAGE_IDS_UNTIL_MESSAGE_AGE_MS));
    result = { ...result, [author]: [...kept, ...news].slice(-MAX_REMOVED_MESSAGE_IDS_PER_AUTHOR_AND_CHAT) };
  }
  return result;
}

/** Returns a function that says whether a message from a backup was unsent or has expired. `stored` has the ids of such messages. */
export function findGone(stored: KvRecords): (did: Did, message: ChatMessage) => boolean {
  const byDid = new Map([...stored].map(([key, names]) => [key, readNames(names)]));
  return (did, message) => {
    const names = byDid.get(removedMessageIdsKey(normalizeDid(did)));
    return names !== undefined && isNamed(names, { msgId: sharedIdOf(message), author: message.senderDid });
  };
}

/**
 * Whether the ids in `names` include this message. For answers of the assistant, the author does not matter: other people get them as
 * messages of the person who asked.
 */
const isNamed = (names: Names, { msgId, author }: Required<MessageName>) =>
  Object.entries(names).some(
    ([did, ids]) => (did === normalizeDid(author) || isAgentDid(did) || isAgentDid(author)) && ids.includes(msgId),
  );

/** If a reply quotes a message that was unsent or has expired, removes the quoted text. Returns the same list if nothing changes. */
export function withoutQuotesOf<M extends { text: string }>(isGone: IsGone, texts: readonly M[]): readonly M[] {
  const emptied = texts.map((one) => {
    const { reply } = messageContent(one);
    return reply?.text && isGone({ msgId: reply.id, author: reply.senderDid })
      ? { ...one, text: emptyQuote(one.text) }
      : one;
  });
  return emptied.some((one, i) => one !== texts[i]) ? emptied : texts;
}

/** If a reply that waits to be sent quotes a message that was unsent or has expired, removes the quoted text. */
export function emptyWaitingQuotes<J extends { id: MessageId; conversationId: Did; text: string }>(
  jobs: Record<string, J>,
  did: Did,
  isGone: IsGone,
): void {
  const waiting = Object.values(jobs).filter(({ conversationId }) => sameDid(conversationId, did));
  for (const job of withoutQuotesOf(isGone, waiting)) jobs[job.id] = job;
}

/**
 * Removes from a conversation, before it is stored, the quotes of messages that disappear or were unsent. `before` is the conversation's
 * former version, and `stored` has the ids of messages that were removed earlier. If more were removed since, `newNames` has the earlier
 * and the new ids. If a quote was changed, `isGone` says which quotes in the outbox have to be changed, too.
 */
export function withoutRemovedQuotes(
  thread: Thread | undefined,
  before: Thread = [],
  stored?: unknown,
): { thread?: Thread; newNames?: Names; isGone?: IsGone } {
  const known = readNames(stored);
  const names = withGone(known, before, thread ?? []);
  const newNames = names === known ? undefined : names;
  if (!thread?.some(isTemporary) && !Object.keys(names).length) return { thread };
  const isGone: IsGone = (name) => {
    const quoted = findMessage(thread ?? [], name);
    return quoted ? isTemporary(quoted) : isNamed(names, name);
  };
  const lasting = thread && withoutQuotesOf(isGone, thread);
  return { thread: lasting, newNames, ...(lasting !== thread && { isGone }) };
}
