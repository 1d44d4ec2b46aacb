/** A small map by DID that is kept whole in one record: unread counts, drafts, confirmed safety numbers. */
import type { Kv, KvRecordKey } from '../foundation/kv';
import type { Did } from '../foundation/records';
import { inTurn } from './inTurn';
import { applyOwnChanges } from './storedRecords';

type DidMap<V> = Readonly<Record<Did, V>>;

export type StoredMap<V> = {
  load(): Promise<DidMap<V>>;
  /** Writes what this tab changed since it first loaded or last saved. Before that it is nothing. */
  save(map: DidMap<V>): Promise<void>;
  /** Forgets what was loaded: nothing is written any more until the next load. */
  forget(): void;
};

/** `normalize` also checks: it gets whatever an older version stored. */
export function storedMap<V>(kv: Kv, key: KvRecordKey, normalize: (stored: unknown) => DidMap<V>): StoredMap<V> {
  let before: DidMap<V> | null = null;
  const next = inTurn();
  return {
    async load() {
      const loaded = normalize(await kv.get(key));
      before ??= loaded;
      return loaded;
    },
    save: (map) =>
      next(async () => {
        const known = before;
        if (!known) return;
        const mine = normalize(map);
        await kv.update(key, (stored) => applyOwnChanges(known, mine, normalize(stored)));
        before &&= mine;
      }),
    forget() {
      before = null;
    },
  };
}

/** The entries under normalised DIDs. `combine` decides between two keys of one DID; nothing drops the entry. */
export function byNormalDid<V>(
  map: unknown,
  normalizeKey: (key: string) => string,
  combine: (value: unknown, earlier: V | undefined) => V | undefined,
): Record<Did, V> {
  const result: Record<Did, V> = {};
  for (const [key, value] of Object.entries(map && typeof map === 'object' ? map : {})) {
    const did = normalizeKey(key);
    const next = did ? combine(value, result[did]) : undefined;
    if (next !== undefined) result[did] = next;
  }
  return result;
}
