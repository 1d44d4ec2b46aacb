/**
 * The searchable text of all messages, in lower case. It is made during the first search, and again only for conversations that have
 * changed. It is never stored, because it would be a second readable copy of messages that people delete.
 */
import { normalizeDid } from '../../foundation/did';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { searchWords } from '../../foundation/searchWords';
import { getLocale, type Locale } from '../../foundation/translate';
import { shownAt } from '../messageOrder';
import { SEARCH_CATEGORIES, type SearchCategory, searchTextOf } from './searchText';

/** How many messages the search reads in one step. */
const MESSAGES_PER_SEARCH_STEP = 250;
/** Separates the texts of messages in the search index. Nobody can type this character. */
const MESSAGE_SEPARATOR_IN_SEARCH_INDEX = '\0';

type Thread = Conversations[Did];

/** Some consecutive messages of a conversation in the search index. Their texts are one long string, because that is fastest to search. */
type Block = {
  locale: Locale;
  thread: Thread;
  messages: Thread;
  /** The search category of each message; null for notices and signals, which are not searched. */
  categories: readonly (SearchCategory | null)[];
  /** The texts of all messages in this part of the conversation, joined to one string in lower case. */
  lowerCase: string;
  /**
   * For each message in this part of the conversation, the position in `lowerCase` at which its text begins. The last number is the end of
   * the last text.
   */
  starts: readonly number[];
};

/** The blocks of the search index that were already made, each stored under its first message. */
const indexed = new WeakMap<ChatMessage, Block>();

/**
 * Reads a block of the search index from the cache, or makes it. `locale` was read once for the whole search, because reading it each time
 * is slow.
 */
function readBlock(thread: Thread, start: number, locale: Locale): Block {
  const length = Math.min(MESSAGES_PER_SEARCH_STEP, thread.length - start);
  const known = indexed.get(thread[start]!);
  if (known?.locale === locale && known.messages.length === length) {
    if (known.thread === thread) return known;
    if (known.messages.every((message, i) => message === thread[start + i])) {
      known.thread = thread;
      return known;
    }
  }
  const messages = thread.slice(start, start + length);
  const texts = messages.map(searchTextOf);
  const starts = [0];
  for (const text of texts)
    starts.push(starts.at(-1)! + (text?.lowerCase.length ?? 0) + MESSAGE_SEPARATOR_IN_SEARCH_INDEX.length);
  const block = {
    locale: getLocale(),
    thread,
    messages,
    starts,
    categories: texts.map((text) => text?.category ?? null),
    lowerCase: texts.map((text) => (text?.lowerCase ?? '') + MESSAGE_SEPARATOR_IN_SEARCH_INDEX).join(''),
  };
  indexed.set(thread[start]!, block);
  return block;
}

/** Finds the messages in a block of the search index that contain every word of the search. Returns their positions in the block. */
function holdersOf(words: readonly string[], { lowerCase, starts }: Block): number[] {
  const found: number[] = [];
  for (let i = 0; i < starts.length - 1; ) {
    // Find out where each word of the search occurs next. No message before the last of these places contains all words, so skip to the
    // message there.
    let farthest = starts[i]!;
    for (const word of words) {
      const place = lowerCase.indexOf(word, starts[i]);
      if (place < 0) return found;
      farthest = Math.max(farthest, place);
    }
    if (farthest < starts[i + 1]!) found.push(i++);
    else while (starts[i + 1]! <= farthest) i++;
  }
  return found;
}

export type IndexHit = { did: Did; message: ChatMessage; timestamp: number; category: SearchCategory };

export type IndexSearch = {
  category: SearchCategory;
  /** Messages that are older than this time are not searched. */
  since: number;
  limit: number;
  now: number;
};

/** The time of a message. If its id is too small to be a time in milliseconds, the message counts as written at `now`. */
export const searchTimestamp = (message: Pick<ChatMessage, 'id' | 'causalEntry'>, now = Date.now()): number =>
  message.id > 1e12 ? shownAt(message) : now;

/** Keeps the newest hits of a search, at most `limit`. */
function newestHits(limit: number) {
  let hits: IndexHit[] = [];
  let oldest = Number.NEGATIVE_INFINITY;
  const sort = () => {
    hits = hits.sort((a, b) => b.timestamp - a.timestamp).slice(0, limit);
    if (hits.length === limit) oldest = hits.at(-1)!.timestamp;
    return hits;
  };
  return {
    sort,
    isOpenTo: (timestamp: number): boolean => timestamp > oldest,
    add(hit: IndexHit): void {
      hits.push(hit);
      if (hits.length > 2 * limit) sort();
    },
  };
}

export const FullTextIndex = {
  /**
   * Searches for messages that contain every word of the query. Those that contain it exactly as typed come first, then the newest. An
   * empty query finds all messages. Each `step` searches an older part and returns false at the end.
   */
  search(conversations: Conversations, query: string, { category, since, limit, now }: IndexSearch) {
    const locale = getLocale();
    const whole = query.trim().toLowerCase();
    const words = searchWords(whole);
    // A word that is typed twice is searched once, but only messages that contain it twice in a row count as "as typed".
    const isOneWord = words.join('') === whole;
    const counts = Object.fromEntries(SEARCH_CATEGORIES.map((name) => [name, 0])) as Record<SearchCategory, number>;
    const [asTyped, scattered] = [newestHits(limit), newestHits(limit)];

    const places = Object.entries(conversations).flatMap(([key, thread]) => {
      const did = normalizeDid(key);
      if (did.includes(':agent:')) return [];
      return Array.from({ length: Math.ceil(thread.length / MESSAGES_PER_SEARCH_STEP) }, (_, i) => {
        const start = i * MESSAGES_PER_SEARCH_STEP;
        return {
          did,
          thread,
          start,
          newest: shownAt(thread[Math.min(start + MESSAGES_PER_SEARCH_STEP, thread.length) - 1]!),
        };
      });
    });
    const waiting = places.sort((a, b) => b.newest - a.newest).values();

    return {
      step(): boolean {
        const { value: place } = waiting.next();
        if (!place) return false;
        const block = readBlock(place.thread, place.start, locale);
        for (const i of holdersOf(words, block).reverse()) {
          const kind = block.categories[i];
          if (!kind) continue;
          const message = block.messages[i]!;
          const timestamp = searchTimestamp(message, now);
          if (timestamp < since) continue;
          counts.all++;
          if (kind !== 'all') counts[kind]++;
          if (category !== 'all' && category !== kind) continue;
          const isAsTyped = isOneWord || block.lowerCase.slice(block.starts[i], block.starts[i + 1]).includes(whole);
          const hits = isAsTyped ? asTyped : scattered;
          if (hits.isOpenTo(timestamp)) hits.add({ did: place.did, message, timestamp, category: kind });
        }
        return true;
      },
      /** The hits of the search so far, up to the limit. `counts` has the number of all hits in each category. */
      found: () => ({ hits: [...asTyped.sort(), ...scattered.sort()].slice(0, limit), counts: { ...counts } }),
    };
  },
};
