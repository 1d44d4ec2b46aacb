import type { LocalRecords } from '../storedFeed';

/**
 * Simulates the local storage of several tabs: each tab sees its own changes immediately and those of other tabs later, and the last write
 * wins.
 */
export function createSharedRecords(mostCharacters = Number.POSITIVE_INFINITY) {
  const views: Map<string, string>[] = [];
  const listeners: (() => void)[][] = [];
  let onTheirWay: { from: number; key: string; value: string | null }[] = [];

  const put = (view: Map<string, string>, key: string, value: string | null) =>
    value === null ? view.delete(key) : view.set(key, value);

  return {
    openTab(): LocalRecords {
      const index = views.push(new Map(views[0])) - 1;
      listeners.push([]);
      return {
        read: (key) => views[index]!.get(key) ?? null,
        write(key, value) {
          if (value.length > mostCharacters) return false;
          views[index]!.set(key, value);
          onTheirWay.push({ from: index, key, value });
          return true;
        },
        follow(tell) {
          listeners[index]!.push(tell);
          return () => {};
        },
      };
    },

    /** Simulates signing out in another tab. */
    clear(): void {
      for (const key of views[0]!.keys()) onTheirWay.push({ from: -1, key, value: null });
    },

    /** Shows each tab what the other tabs have written. */
    settle(): void {
      while (onTheirWay.length) {
        const writes = onTheirWay;
        onTheirWay = [];
        for (const { from, key, value } of writes) {
          views.forEach((view, index) => {
            // A tab that has written the same record meanwhile keeps its own version at first.
            const isOlder = writes.some((one) => one.from === index && one.key === key && one.value !== value);
            if (index !== from && !isOlder) put(view, key, value);
          });
        }
        // In the end, all tabs have the version that was written last.
        for (const { key, value } of writes) for (const view of views) put(view, key, value);
        for (const tell of listeners.flat()) tell();
      }
    },
  };
}
