import type { Kv, KvRecordKey, KvSelection } from '../kv';

/**
 * A key-value store in memory, for tests in Node. As in a database, values are copied, and an update is stored completely or not at all.
 */
export function createMemoryKv<K extends string = KvRecordKey>(initial: Partial<Record<K, unknown>> = {}): Kv<K> {
  const records = new Map(Object.entries(initial)) as Map<K, unknown>;

  const select = (selection: KvSelection<K>) => {
    const keys =
      'prefix' in selection
        ? [...records.keys()].filter((key) => key.startsWith(selection.prefix))
        : [...new Set(selection)].filter((key) => records.has(key));
    const chosen = keys.map((key): [K, unknown] => [key, records.get(key)]);
    return new Map(structuredClone(chosen.sort(([a], [b]) => (a < b ? -1 : 1))));
  };
  const updateMany: Kv<K>['updateMany'] = async (keys, change) => {
    // Copy all new values before storing the first one, so that nothing is stored if one of them cannot be copied.
    const changes = [...change(select(keys))].map(([key, value]): [K, unknown] => [key, structuredClone(value)]);
    for (const [key, value] of changes) {
      if (value === null) records.delete(key);
      else if (value !== undefined) records.set(key, value);
    }
  };
  return {
    updateMany,
    get: async (key) => select([key]).get(key) ?? null,
    getMany: async (selection) => select(selection),
    getSmall: async (prefix) => select({ prefix }),
    getKeys: async (prefix) => [...select({ prefix }).keys()],
    put: (key, value) => updateMany([], () => [[key, value]]),
    async delete(selection) {
      for (const key of select(typeof selection === 'string' ? [selection] : selection).keys()) records.delete(key);
    },
    flush: async () => {},
    async update(key, change) {
      let next!: ReturnType<typeof change>;
      await updateMany([key], (stored) => {
        next = change(stored.get(key) ?? null);
        return [[key, next]];
      });
      return next;
    },
  };
}
