/** The latest searches from which the user opened a result. */
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { readList, readTrimmed } from '../../foundation/readers';

export const SEARCH_HISTORY_KEY: LocalKey = 'halvex_search_history_v1';
export const SEARCH_HISTORY_MAX = 12;

/**
 * Ignores case and outer spaces of the query, so "Tea" and " tea " count as one entry.
 */
const without = (history: readonly string[], query: string) =>
  history.filter((entry) => entry.toLowerCase() !== query.trim().toLowerCase());

export const SearchHistory = {
  getHistory: (): readonly string[] =>
    readList(readLocalJson(SEARCH_HISTORY_KEY), SEARCH_HISTORY_MAX, (entry) => readTrimmed(entry)) ?? [],

  addQuery(query: string): void {
    if (!query.trim()) return;
    // Taking out the former entry first moves a repeated search to the front instead of listing it
    // twice: with "tea, Bee" stored, adding " bee " gives "bee, tea". The cut after 12 entries
    // then drops the oldest.
    const history = [query.trim(), ...without(SearchHistory.getHistory(), query)];
    writeLocalJson(SEARCH_HISTORY_KEY, history.slice(0, SEARCH_HISTORY_MAX));
  },

  removeQuery: (query: string): void =>
    void writeLocalJson(SEARCH_HISTORY_KEY, without(SearchHistory.getHistory(), query)),

  clear: (): void => removeLocal(SEARCH_HISTORY_KEY),
};
