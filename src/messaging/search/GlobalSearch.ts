/** Searches people, groups and messages on this device. */
import { sharedNow } from '../../foundation/clock';
import { didShortCode, normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import type { Contact, Conversations } from '../../foundation/records';
import { FullTextIndex, type IndexHit } from './FullTextIndex';
import { type SearchCategory, searchSnippetText } from './searchText';

const DAY_MS = 86_400_000;
const SEARCH_TIME_RANGE_MS = {
  all: Number.POSITIVE_INFINITY,
  today: DAY_MS,
  week: 7 * DAY_MS,
  month: 30 * DAY_MS,
} as const;
/** `today` stands for the last 24 hours. */
export const SEARCH_TIME_RANGES = ['all', 'today', 'week', 'month'] as const;
/** How long a search runs before it pauses, so that the page can draw and react to keys. */
const MAX_SEARCH_TIME_WITHOUT_PAUSE_MS = 8;
const INTERMEDIATE_SEARCH_RESULTS_INTERVAL_MS = 150;
export type SearchTimeRange = (typeof SEARCH_TIME_RANGES)[number];

export type SearchQuery = {
  query: string;
  category?: SearchCategory;
  timeRange?: SearchTimeRange;
  limit?: number;
};

export type MessageSearchHit = IndexHit & {
  snippet: string;
  contact: Contact | undefined;
};

export type GlobalSearchResult = {
  /** What the user searched for to get this result. */
  query: SearchQuery;
  /** Whether the search has ended. Until then, more hits may follow. */
  isWhole: boolean;
  contacts: readonly Contact[];
  messages: readonly MessageSearchHit[];
  /** The number of all hits in messages, also beyond the limit and in other categories. */
  totalMessagesMatched: number;
  categoryCounts: Readonly<Record<SearchCategory, number>>;
};

export const GlobalSearch = {
  /** Finds people and groups by name, DID, short code, or remark (the user's own name for them). */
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
   * Searches in short steps, so that the page stays responsive. An empty query finds everything of the chosen category and time. `onPart`
   * gets intermediate results. Resolves with undefined if the search was aborted.
   */
  async search(
    conversations: Conversations,
    contacts: readonly Contact[],
    asked: SearchQuery,
    { signal, onPart }: { signal?: AbortSignal; onPart?(result: GlobalSearchResult): void } = {},
  ): Promise<GlobalSearchResult | undefined> {
    const { query, category = 'all', timeRange = 'all', limit = 80 } = asked;
    const now = sharedNow();
    const since = now - SEARCH_TIME_RANGE_MS[timeRange];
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
      if (time - sliceBegan < MAX_SEARCH_TIME_WITHOUT_PAUSE_MS) continue;
      if (onPart && time - toldAt > INTERMEDIATE_SEARCH_RESULTS_INTERVAL_MS) {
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
