import { startTransition, useEffect, useState } from 'react';
import { useStore } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import { GlobalSearch, type GlobalSearchResult, type SearchQuery } from './GlobalSearch';

/**
 * Searches while the user types. Returns the latest result, which belongs to the former query until the new one has results. Each new
 * `asked` object starts a new search, so pass the same object until the query changes.
 */
export function useGlobalSearch(asked: SearchQuery): GlobalSearchResult | undefined {
  const store = useStore();
  const [result, setResult] = useState<GlobalSearchResult>();

  useEffect(() => {
    const ended = new AbortController();
    const show = (found: GlobalSearchResult) => startTransition(() => setResult(found));
    let isBusy = false;

    /**
     * Starts a search unless one is running. If new messages arrive meanwhile, the search is not restarted, because it might never end. It
     * runs once more afterwards.
     */
    async function search(onPart?: typeof show) {
      if (isBusy) return;
      isBusy = true;
      const { conversations, contacts } = store.get();
      const whole = await GlobalSearch.search(conversations, contacts, asked, { signal: ended.signal, onPart });
      isBusy = false;
      if (!whole) return;
      show(whole);
      const now = store.get();
      if (now.conversations !== conversations || now.contacts !== contacts) void search();
    }
    void search(show);
    const stop = (['conversations', 'contacts'] as const).map((name) =>
      watch(
        store,
        (state) => state[name],
        () => void search(),
      ),
    );
    return () => {
      ended.abort();
      for (const undo of stop) undo();
    };
  }, [store, asked]);

  return result;
}
