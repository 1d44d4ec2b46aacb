/** One question to everything that the user has: people, groups and messages. It looks only at what this device holds. */
import { sharedNow } from '../../foundation/clock';
import { didShortCode, normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import type { Contact, Conversations } from '../../foundation/records';
import { FullTextIndex, type IndexHit } from './FullTextIndex';
import { type SearchCategory, searchSnippetText } from './searchText';

const DAY_MS = 86_400_000;
const RANGE_MS = { all: Number.POSITIVE_INFINITY, today: DAY_MS, week: 7 * DAY_MS, month: 30 * DAY_MS } as const;
export const SEARCH_TIME_RANGES = ['all', 'today', 'week', 'month'] as const;
/** Searching goes on for so long before the page may draw and take a key. */
const SLICE_MS = 8;
const TOLD_EVERY_MS = 150;
export type SearchTimeRange = (typeof SEARCH_TIME_RANGES)[number];

export type SearchQuery = {
  query: string;
  category?: SearchCategory;
  timeRange?: SearchTimeRange;
  limit?: number;
};

export type MessageSearchHit = IndexHit & {
  snippet: string;
  /** None for a conversation that has no entry in the contact list. */
  contact: Contact | undefined;
};

export type GlobalSearchResult = {
  /** What was asked. */
  query: SearchQuery;
  /** False while there may be more. */
  isWhole: boolean;
  contacts: readonly Contact[];
  /** The best first. */
  messages: readonly MessageSearchHit[];
  /** Counts the hits of every category, also beyond the limit. */
  totalMessagesMatched: number;
  categoryCounts: Readonly<Record<SearchCategory, number>>;
};

export const GlobalSearch = {
  /** Finds people by remark, name, DID or short code. */
  searchContacts(contacts: readonly Contact[], query: string, limit = 20): Contact[] {
    const wanted = query.trim().toLowerCase();
    if (!wanted) return [];
    const hits: Contact[] = [];
    for (const contact of contacts) {
      if (hits.length === limit) break;
      const { did, name, remark } = contact;
      const texts = [remark, name, contactDisplayName(contact), did, didShortCode(did)];
      if (texts.some((text) => text?.toLowerCase().includes(wanted))) hits.push(contact);
    }
    return hits;
  },

  /**
   * Without a query, everything of the chosen category and time. The page goes on meanwhile. `onPart` hears now and then what was
   * found so far. Answers nothing once it is aborted.
   */
  async search(
    conversations: Conversations,
    contacts: readonly Contact[],
    asked: SearchQuery,
    { signal, onPart }: { signal?: AbortSignal; onPart?(result: GlobalSearchResult): void } = {},
  ): Promise<GlobalSearchResult | undefined> {
    const { query, category = 'all', timeRange = 'all', limit = 80 } = asked;
    const now = sharedNow();
    const since = now - RANGE_MS[timeRange];
    const search = FullTextIndex.search(conversations, query, { category, since, limit, now });
    const byDid = new Map(contacts.map((contact) => [normalizeDid(contact.did), contact]));
    const people = GlobalSearch.searchContacts(contacts, query, 10);
    const result = (isWhole: boolean): GlobalSearchResult => {
      const { hits, counts } = search.found();
      return {
        query: asked,
        isWhole,
        contacts: people,
        messages: hits.map((hit) => ({ ...hit, snippet: searchSnippetText(hit.message), contact: byDid.get(hit.did) })),
        totalMessagesMatched: counts.all,
        categoryCounts: counts,
      };
    };

    let sliceBegan = performance.now();
    let toldAt = sliceBegan;
    while (search.step()) {
      const time = performance.now();
      if (time - sliceBegan < SLICE_MS) continue;
      if (onPart && time - toldAt > TOLD_EVERY_MS) {
        toldAt = time;
        onPart(result(false));
      }
      await new Promise((goOn) => setTimeout(goOn));
      if (signal?.aborted) return undefined;
      sliceBegan = performance.now();
    }
    return result(true);
  },
};
