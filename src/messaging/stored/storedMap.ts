/** A small map by DID that is stored as one record, such as drafts or confirmed safety numbers. */
import type { Kv, KvRecordKey } from '../../device/kv';
import { normalizeDid } from '../../foundation/did';
import { createQueue } from '../../foundation/queues';
import type { Did } from '../../foundation/records';
import { applyOwnChanges } from './storedRecords';

type DidMap<V> = Readonly<Record<Did, V>>;

export type StoredMap<V> = {
  load(): Promise<DidMap<V>>;
  /**
   * Stores the entries that this tab has changed since it last loaded or saved the map. Resolves with the whole stored map. Does nothing
   * before the first load.
   */
  save(map: DidMap<V>): Promise<DidMap<V>>;
  /** Called when the user signs out. Nothing is saved until the next load. */
  forget(): void;
};

/** A map by DID that all tabs share. `normalize` gets the stored value and has to check it. */
export function storedMap<V>(kv: Kv, key: KvRecordKey, normalize: (stored: unknown) => DidMap<V>): StoredMap<V> {
  let before: DidMap<V> | null = null;
  const next = createQueue();
  return {
    async load() {
      const loaded = normalize(await kv.get(key));
      before ??= loaded;
      return loaded;
    },
    save: (map) =>
      next(async () => {
        const merge = (stored: unknown) =>
          before ? applyOwnChanges(before, normalize(map), normalize(stored)) : undefined;
        const joined = (await kv.update(key, merge)) ?? map;
        before &&= normalize(joined);
        return joined;
      }),
    forget() {
      before = null;
    },
  };
}

/**
 * Reads a map with normalised DIDs as keys. If several keys are spellings of the same DID, `combine` joins their values. An entry for which
 * it returns undefined is left out.
 */
export function byNormalDid<V>(
  map: unknown,
  combine: (value: unknown, earlier: V | undefined) => V | undefined,
): Record<Did, V> {
  const result: Record<Did, V> = {};
  for (const [key, value] of Object.entries(map && typeof map === 'object' ? map : {})) {
    const did = normalizeDid(key);
    const next = did ? combine(value, result[did]) : undefined;
    if (next !== undefined) result[did] = next;
  }
  return result;
}
