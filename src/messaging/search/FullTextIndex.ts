/**
 * The messages of this device as lower-case texts, made when a search first comes to them, and anew only where a conversation has
 * changed. They lie in memory alone: on the disk they would be a second readable copy of everything that people erase.
 */
import { normalizeDid } from '../../foundation/did';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { holdsWords, searchWords } from '../../foundation/searchWords';
import { getLocale, type Locale } from '../../foundation/translate';
import { SEARCH_CATEGORIES, type SearchCategory, type SearchText, searchTextOf } from './searchText';

/** Messages between two looks at the clock. */
const BLOCK_LENGTH = 250;

type Thread = Conversations[Did];

/** A piece of a conversation: messages are never changed, only replaced. Looking through a list of texts alone is quickest. */
type Block = {
  locale: Locale;
  /** In which it was last found unchanged. */
  thread: Thread;
  messages: Thread;
  texts: readonly (SearchText | null)[];
  lowerCase: readonly string[];
};

/** By the first message of each. */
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
  const block = { locale: getLocale(), thread, messages, texts, lowerCase: texts.map((text) => text?.lowerCase ?? '') };
  indexed.set(thread[start]!, block);
  return block;
}

export type IndexHit = { did: Did; message: ChatMessage; timestamp: number; category: SearchCategory };

export type IndexSearch = {
  category: SearchCategory;
  /** Older messages are left out. */
  since: number;
  limit: number;
  now: number;
};

/** Ids are times; small ones come from very old records. */
export const searchTimestamp = ({ id }: Pick<ChatMessage, 'id'>, now = Date.now()): number => (id > 1e12 ? id : now);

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
    const counts = Object.fromEntries(SEARCH_CATEGORIES.map((name) => [name, 0])) as Record<SearchCategory, number>;
    const [asTyped, scattered] = [newestHits(limit), newestHits(limit)];

    const places = Object.entries(conversations).flatMap(([key, thread]) => {
      const did = normalizeDid(key);
      if (did.includes(':agent:')) return [];
      return Array.from({ length: Math.ceil(thread.length / BLOCK_LENGTH) }, (_, i) => {
        const start = i * BLOCK_LENGTH;
        return { did, thread, start, newest: thread[Math.min(start + BLOCK_LENGTH, thread.length) - 1]!.id };
      });
    });
    const waiting = places.sort((a, b) => b.newest - a.newest).values();

    return {
      step(): boolean {
        const { value: place } = waiting.next();
        if (!place) return false;
        const { messages, texts, lowerCase } = readBlock(place.thread, place.start, locale);
        for (let i = lowerCase.length - 1; i >= 0; i--) {
          const isAsTyped = lowerCase[i]!.includes(whole);
          if (!isAsTyped && (words.length < 2 || !holdsWords(lowerCase[i]!, words))) continue;
          const text = texts[i];
          if (!text) continue;
          const message = messages[i]!;
          const timestamp = searchTimestamp(message, now);
          if (timestamp < since) continue;
          counts.all++;
          if (text.category !== 'all') counts[text.category]++;
          if (category !== 'all' && category !== text.category) continue;
          const hits = isAsTyped ? asTyped : scattered;
          if (hits.isOpenTo(timestamp)) hits.add({ did: place.did, message, timestamp, category: text.category });
        }
        return true;
      },
      /** What the steps have found. `counts` are those of every category, also beyond the limit. */
      found: () => ({ hits: [...asTyped.sort(), ...scattered.sort()].slice(0, limit), counts: { ...counts } }),
    };
  },
};
