/** One question to everything that the user has: people, groups and messages. It looks only at what this device holds. */
import { sharedNow } from '../../foundation/clock';
import { didShortCode, normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import type { Contact, Conversations } from '../../foundation/records';
import { FullTextIndex, type IndexHit } from './FullTextIndex';
import type { SearchCategory } from './searchText';

const DAY_MS = 86_400_000;
const RANGE_MS = { all: Number.POSITIVE_INFINITY, today: DAY_MS, week: 7 * DAY_MS, month: 30 * DAY_MS } as const;
export const SEARCH_TIME_RANGES = ['all', 'today', 'week', 'month'] as const;
export type SearchTimeRange = (typeof SEARCH_TIME_RANGES)[number];

export type SearchQuery = {
  query: string;
  category?: SearchCategory;
  timeRange?: SearchTimeRange;
  limit?: number;
};

export type MessageSearchHit = IndexHit & {
  /** None for a conversation that has no entry in the contact list. */
  contact: Contact | undefined;
};

export type GlobalSearchResult = {
  contacts: readonly Contact[];
  /** The best first. */
  messages: readonly MessageSearchHit[];
  /** Of every category, and beyond the limit. */
  totalMessagesMatched: number;
  categoryCounts: Readonly<Record<SearchCategory, number>>;
};

export const GlobalSearch = {
  /** By remark, name, DID or short code. */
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

  /** Without a query, everything of the chosen category and time. */
  search(
    conversations: Conversations,
    contacts: readonly Contact[],
    { query, category = 'all', timeRange = 'all', limit = 80 }: SearchQuery,
  ): GlobalSearchResult {
    const now = sharedNow();
    const since = now - RANGE_MS[timeRange];
    const { hits, counts } = FullTextIndex.searchSync(conversations, query, { category, since, limit, now });
    const byDid = new Map(contacts.map((contact) => [normalizeDid(contact.did), contact]));
    return {
      contacts: GlobalSearch.searchContacts(contacts, query, 10),
      messages: hits.map((hit) => ({ ...hit, contact: byDid.get(hit.did) })),
      totalMessagesMatched: counts.all,
      categoryCounts: counts,
    };
  },
};
