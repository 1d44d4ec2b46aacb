import type { Kv, KvRecordKey, KvSelection } from '../kv';

/** The key-value store for tests in Node: values are copied in and out and changes are all or nothing, as in a database. */
export function createMemoryKv<K extends string = KvRecordKey>(initial: Partial<Record<K, unknown>> = {}): Kv<K> {
  let records = new Map(Object.entries(initial)) as Map<K, unknown>;

  const select = (selection: KvSelection<K>) => {
    const chosen = [...records].filter(([key]) =>
      'prefix' in selection ? key.startsWith(selection.prefix) : selection.includes(key),
    );
    return new Map(structuredClone(chosen.sort(([a], [b]) => (a < b ? -1 : 1))));
  };
  const updateMany: Kv<K>['updateMany'] = async (selection, change) => {
    const next = new Map(records);
    for (const [key, value] of change(select(selection))) {
      if (value === null) next.delete(key);
      else if (value !== undefined) next.set(key, structuredClone(value));
    }
    records = next;
  };
  return {
    updateMany,
    get: async (key) => select([key]).get(key) ?? null,
    getMany: async (selection) => select(selection),
    put: (key, value) => updateMany([], () => [[key, value]]),
    delete: (selection) => {
      const chosen = typeof selection === 'string' ? [selection] : selection;
      return updateMany(chosen, (stored) => [...stored.keys()].map((key) => [key, null]));
    },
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
