/**
 * Nobody's words live on in an answer once they were unsent or have disappeared: then quotes of them are stored without a word. An answer
 * may come weeks later, so the names of such messages are kept for as long as mail is, though never what they said.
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
import { isFleeting } from '../messageRules';
import { byNormalDid } from './storedMap';

export const GONE_NAMES_KEY: KvKey = 'halvex_gone_names_v1';
export const goneNamesKey = (did: Did): KvRecordKey => `${GONE_NAMES_KEY}:${did}`;

const KEPT_MS = 30 * 86_400_000;
/** Of each person in each conversation. */
const MOST_KEPT = 500;

type Thread = Conversations[Did];
/** By author, the oldest first. */
type Names = Readonly<Record<Did, readonly MessageId[]>>;
export type IsGone = (name: Required<MessageName>) => boolean;

const readNames = (stored: unknown): Names =>
  byNormalDid<readonly MessageId[]>(stored, (ids) => readList(ids, Number.POSITIVE_INFINITY, readTime));

/** With those that stood there `before` and are gone for everybody. The same names where there are none. */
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
    const kept = known.filter((id) => !sharedClock.isOver(id + KEPT_MS));
    result = { ...result, [author]: [...kept, ...news].slice(-MOST_KEPT) };
  }
  return result;
}

/** Says of messages from a backup whether nobody is to read them any more, by all names that are `stored`. */
export function findGone(stored: KvRecords): (did: Did, message: ChatMessage) => boolean {
  const byDid = new Map([...stored].map(([key, names]) => [key, readNames(names)]));
  return (did, message) => {
    const names = byDid.get(goneNamesKey(normalizeDid(did)));
    return names !== undefined && isNamed(names, { msgId: sharedIdOf(message), author: message.senderDid });
  };
}

/** Others know an answer of the assistant as the message of whoever asked. */
const isNamed = (names: Names, { msgId, author }: Required<MessageName>) =>
  Object.entries(names).some(
    ([did, ids]) => (did === normalizeDid(author) || isAgentDid(did) || isAgentDid(author)) && ids.includes(msgId),
  );

/** The same texts with empty quotes of what is gone; the same list where there is none. */
export function withoutQuotesOf<M extends { text: string }>(isGone: IsGone, texts: readonly M[]): readonly M[] {
  const emptied = texts.map((one) => {
    const { reply } = messageContent(one);
    return reply?.text && isGone({ msgId: reply.id, author: reply.senderDid })
      ? { ...one, text: emptyQuote(one.text) }
      : one;
  });
  return emptied.some((one, i) => one !== texts[i]) ? emptied : texts;
}

/** The same for what waits to be sent there. */
export function emptyWaitingQuotes<J extends { id: MessageId; conversationId: Did; text: string }>(
  jobs: Record<string, J>,
  did: Did,
  isGone: IsGone,
): void {
  const waiting = Object.values(jobs).filter(({ conversationId }) => sameDid(conversationId, did));
  for (const job of withoutQuotesOf(isGone, waiting)) jobs[job.id] = job;
}

/**
 * A thread as it is to be stored in place of what stood there `before`, and what to keep beside it in place of the names that were
 * `stored`. `isGone` where a quote was emptied: what waits to be sent may hold the same one.
 */
export function withLastingQuotes(
  thread: Thread | undefined,
  before: Thread = [],
  stored?: unknown,
): { thread?: Thread; newNames?: Names; isGone?: IsGone } {
  const known = readNames(stored);
  const names = withGone(known, before, thread ?? []);
  const newNames = names === known ? undefined : names;
  if (!thread?.some(isFleeting) && !Object.keys(names).length) return { thread };
  const isGone: IsGone = (name) => {
    const quoted = findMessage(thread ?? [], name);
    return quoted ? isFleeting(quoted) : isNamed(names, name);
  };
  const lasting = thread && withoutQuotesOf(isGone, thread);
  return { thread: lasting, newNames, ...(lasting !== thread && { isGone }) };
}
