/** One question to everything that the user has: people, groups and messages. It looks only at what this device holds. */
import { didShortCode, normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import type { ChatMessage, Contact, Conversations, Did } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { SEARCH_CATEGORIES, type SearchCategory, searchTextOf } from './searchText';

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

export type MessageSearchHit = {
  did: Did;
  /** None for a conversation that has no entry in the contact list. */
  contact: Contact | undefined;
  message: ChatMessage;
  timestamp: number;
  category: SearchCategory;
  snippet: string;
};

export type GlobalSearchResult = {
  contacts: readonly Contact[];
  /** The newest first. */
  messages: readonly MessageSearchHit[];
  /** Of every category, and beyond the limit. */
  totalMessagesMatched: number;
  categoryCounts: Readonly<Record<SearchCategory, number>>;
};

/** Ids are times; small ones come from very old records. */
export const searchTimestamp = ({ id }: Pick<ChatMessage, 'id'>, now = Date.now()): number => (id > 1e12 ? id : now);

export const isWithinTimeRange = (timestamp: number, range: SearchTimeRange, now = Date.now()): boolean =>
  now - timestamp <= RANGE_MS[range];

const isShown = (message: ChatMessage) => !message.isSystem && !messageContent(message).control;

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
    const wanted = query.trim().toLowerCase();
    const now = Date.now();
    const byDid = new Map(contacts.map((contact) => [normalizeDid(contact.did), contact]));
    const counts = Object.fromEntries(SEARCH_CATEGORIES.map((name) => [name, 0])) as Record<SearchCategory, number>;
    const hits: MessageSearchHit[] = [];

    for (const [key, messages] of Object.entries(conversations)) {
      const did = normalizeDid(key);
      if (did.includes(':agent:')) continue;
      // No conversation can bring in more than the limit, so the rest is only counted.
      let room = limit;
      for (let i = messages.length - 1; i >= 0; i--) {
        const message = messages[i]!;
        const timestamp = searchTimestamp(message, now);
        if (!isWithinTimeRange(timestamp, timeRange, now) || !isShown(message)) continue;
        const text = searchTextOf(message);
        if (!text.lowerCase.includes(wanted)) continue;
        counts.all++;
        if (text.category !== 'all') counts[text.category]++;
        if (!room || (category !== 'all' && category !== text.category)) continue;
        room--;
        const { category: kind, snippet } = text;
        hits.push({ did, contact: byDid.get(did), message, timestamp, category: kind, snippet });
      }
    }
    return {
      contacts: GlobalSearch.searchContacts(contacts, query, 10),
      messages: hits.sort((a, b) => b.timestamp - a.timestamp).slice(0, limit),
      totalMessagesMatched: counts.all,
      categoryCounts: counts,
    };
  },
};
