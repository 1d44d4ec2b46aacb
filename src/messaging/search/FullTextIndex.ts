/**
 * The messages of this device as flat lists of lower-case texts, one for each conversation, made anew only when it has changed.
 * They lie in memory alone: on the disk they would be a second readable copy of everything that people erase.
 */
import { normalizeDid } from '../../foundation/did';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { holdsWords, searchWords } from '../../foundation/searchWords';
import { getLocale, type Locale } from '../../foundation/translate';
import { messageContent } from '../../protocol/messageContent';
import { SEARCH_CATEGORIES, type SearchCategory, type SearchText, searchTextOf } from './searchText';

type Thread = Conversations[Did];

/** Parallel lists: looking through one of texts alone is quickest. */
type IndexedThread = {
  locale: Locale;
  lowerCase: readonly string[];
  texts: readonly SearchText[];
  messages: readonly ChatMessage[];
};

export type IndexHit = {
  did: Did;
  message: ChatMessage;
  timestamp: number;
  category: SearchCategory;
  snippet: string;
};

export type IndexSearch = {
  category: SearchCategory;
  /** Older messages are left out. */
  since: number;
  limit: number;
  now: number;
};

const indexed = new WeakMap<Thread, IndexedThread>();

const isShown = (message: ChatMessage) => !message.isSystem && !messageContent(message).control;

function indexOf(thread: Thread): IndexedThread {
  const locale = getLocale();
  const known = indexed.get(thread);
  if (known?.locale === locale) return known;
  const messages = thread.filter(isShown);
  const texts = messages.map(searchTextOf);
  const index = { locale, messages, texts, lowerCase: texts.map(({ lowerCase }) => lowerCase) };
  indexed.set(thread, index);
  return index;
}

/** Ids are times; small ones come from very old records. */
export const searchTimestamp = ({ id }: Pick<ChatMessage, 'id'>, now = Date.now()): number => (id > 1e12 ? id : now);

export const FullTextIndex = {
  /**
   * Messages that hold every word of the query: first those in which it stands as it was typed, then the newest. Without a query
   * all are hits. `counts` are those of every category, also beyond the limit.
   */
  searchSync(conversations: Conversations, query: string, { category, since, limit, now }: IndexSearch) {
    const whole = query.trim().toLowerCase();
    const words = searchWords(whole);
    const counts = Object.fromEntries(SEARCH_CATEGORIES.map((name) => [name, 0])) as Record<SearchCategory, number>;
    const asTyped: IndexHit[] = [];
    const scattered: IndexHit[] = [];

    for (const [key, thread] of Object.entries(conversations)) {
      const did = normalizeDid(key);
      if (did.includes(':agent:')) continue;
      const { lowerCase, texts, messages } = indexOf(thread);
      // No conversation can bring in more than the limit, so the rest is only counted.
      const room = new Map([asTyped, scattered].map((hits) => [hits, hits.length + limit]));
      for (let i = lowerCase.length - 1; i >= 0; i--) {
        const text = lowerCase[i]!;
        const isAsTyped = text.includes(whole);
        if (!isAsTyped && (words.length < 2 || !holdsWords(text, words))) continue;
        const message = messages[i]!;
        const timestamp = searchTimestamp(message, now);
        if (timestamp < since) continue;
        const { category: kind, snippet } = texts[i]!;
        counts.all++;
        if (kind !== 'all') counts[kind]++;
        const hits = isAsTyped ? asTyped : scattered;
        if (hits.length === room.get(hits) || (category !== 'all' && category !== kind)) continue;
        hits.push({ did, message, timestamp, category: kind, snippet });
      }
    }
    const byTime = (a: IndexHit, b: IndexHit) => b.timestamp - a.timestamp;
    return { hits: [...asTyped.sort(byTime), ...scattered.sort(byTime)].slice(0, limit), counts };
  },
};
