/**
 * The messages of this device as lower-case texts, made when a search first comes to them, and anew only where a conversation has
 * changed. They lie in memory alone: on the disk they would be a second readable copy of everything that people erase.
 */
import { normalizeDid } from '../../foundation/did';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { searchWords } from '../../foundation/searchWords';
import { getLocale, type Locale } from '../../foundation/translate';
import { shownAt } from '../messageOrder';
import { SEARCH_CATEGORIES, type SearchCategory, searchTextOf } from './searchText';

/** Messages between two looks at the clock. */
const BLOCK_LENGTH = 250;
/** Stands after each text. Nobody types it. */
const END = '\0';

type Thread = Conversations[Did];

/** A piece of a conversation: messages are never changed, only replaced. Looking through one long text is quickest. */
type Block = {
  locale: Locale;
  /** In which it was last found unchanged. */
  thread: Thread;
  messages: Thread;
  /** Null for what is no message of somebody's. */
  categories: readonly (SearchCategory | null)[];
  /** The texts of all, in lower case. */
  lowerCase: string;
  /** Where each begins, and at last where all end. */
  starts: readonly number[];
};

/** Each block is found by its first message. */
const indexed = new WeakMap<ChatMessage, Block>();

/** `locale` is what the search began with: to ask for it again takes longer than to look through a block. */
function readBlock(thread: Thread, start: number, locale: Locale): Block {
  const length = Math.min(BLOCK_LENGTH, thread.length - start);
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
  for (const text of texts) starts.push(starts.at(-1)! + (text?.lowerCase.length ?? 0) + END.length);
  const block = {
    locale: getLocale(),
    thread,
    messages,
    starts,
    categories: texts.map((text) => text?.category ?? null),
    lowerCase: texts.map((text) => (text?.lowerCase ?? '') + END).join(''),
  };
  indexed.set(thread[start]!, block);
  return block;
}

/** Which of its messages hold every word. */
function holdersOf(words: readonly string[], { lowerCase, starts }: Block): number[] {
  const found: number[] = [];
  for (let i = 0; i < starts.length - 1; ) {
    // None before the one with the farthest of them can hold all.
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
  /** Older messages are left out. */
  since: number;
  limit: number;
  now: number;
};

/** Small ids are no times. */
export const searchTimestamp = (message: Pick<ChatMessage, 'id' | 'causalEntry'>, now = Date.now()): number =>
  message.id > 1e12 ? shownAt(message) : now;

/** The newest hits, and not many more than are wanted. */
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
   * Looks for messages that hold every word of the query: first those in which it stands as it was typed, then the newest. Without
   * a query all are hits. Each `step` goes a little further into the past, until it answers false.
   */
  search(conversations: Conversations, query: string, { category, since, limit, now }: IndexSearch) {
    const locale = getLocale();
    const whole = query.trim().toLowerCase();
    const words = searchWords(whole);
    // A word that stands there twice is searched for once, and still wanted twice.
    const isOneWord = words.join('') === whole;
    const counts = Object.fromEntries(SEARCH_CATEGORIES.map((name) => [name, 0])) as Record<SearchCategory, number>;
    const [asTyped, scattered] = [newestHits(limit), newestHits(limit)];

    const places = Object.entries(conversations).flatMap(([key, thread]) => {
      const did = normalizeDid(key);
      if (did.includes(':agent:')) return [];
      return Array.from({ length: Math.ceil(thread.length / BLOCK_LENGTH) }, (_, i) => {
        const start = i * BLOCK_LENGTH;
        return { did, thread, start, newest: shownAt(thread[Math.min(start + BLOCK_LENGTH, thread.length) - 1]!) };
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
      /** What the steps have found. `counts` are those of every category, also beyond the limit. */
      found: () => ({ hits: [...asTyped.sort(), ...scattered.sort()].slice(0, limit), counts: { ...counts } }),
    };
  },
};
