/** Caches key bundles of other people for half an hour, so that a first message need not wait for the gateway. */
import { normalizeDid } from '../foundation/did';
import { parseFields, readFields, readText, readTime } from '../foundation/readers';
import type { Did } from '../foundation/records';
import type { Clock } from './clock';
import type { CryptoKv } from './stateStore';

const CACHED_KEY_BUNDLE_LIFETIME_MS = 1_800_000;
/** Storing one key bundle rewrites all cached ones. So the cache waits this long for more changes before it writes. */
const KEY_BUNDLE_CACHE_SAVE_DELAY_MS = 2_000;

type Entry = { json: string; at: number };

export type PrefetchedBundleCache = ReturnType<typeof createPrefetchedBundleCache>;

export function createPrefetchedBundleCache({ kv, clock }: { kv: CryptoKv; clock: Clock }) {
  let loading: Promise<void> | null = null;
  const entries = new Map<Did, Entry>();
  let cancelSave: (() => void) | null = null;

  const isFresh = ({ at }: Entry) => Math.abs(clock.now() - at) < CACHED_KEY_BUNDLE_LIFETIME_MS;

  function changed() {
    cancelSave ??= clock.after(KEY_BUNDLE_CACHE_SAVE_DELAY_MS, () => {
      cancelSave = null;
      const fresh = Object.fromEntries([...entries].filter(([, entry]) => isFresh(entry)));
      // Ignore the error, because key bundles that were not stored can be fetched from the gateway again.
      kv.put('prefetched_bundles', JSON.stringify(fresh)).catch(() => {});
    });
  }

  return {
    /** Loads the stored key bundles, but only once. */
    load(): Promise<void> {
      loading ??= kv.get('prefetched_bundles').then(
        (text) => {
          for (const [did, entry] of readEntries(text)) if (!entries.has(did)) entries.set(did, entry);
        },
        () => {},
      );
      return loading;
    },

    get(did: Did): string | null {
      const entry = entries.get(normalizeDid(did));
      return entry && isFresh(entry) ? entry.json : null;
    },

    put(did: Did, json: string): void {
      entries.set(normalizeDid(did), { json, at: clock.now() });
      changed();
    },

    evict(did: Did): void {
      if (entries.delete(normalizeDid(did))) changed();
    },

    /** Empties the cache of key bundles in memory. The stored key bundles are deleted together with the account. */
    clear(): void {
      entries.clear();
      cancelSave?.();
      cancelSave = null;
    },
  };
}

const readEntries = (stored: unknown): [Did, Entry][] =>
  Object.entries(parseFields(readText(stored) ?? '') ?? {}).flatMap(([did, value]) => {
    const entry = readFields(value);
    const [json, at] = [readText(entry?.json), readTime(entry?.at)];
    return json && at ? [[did, { json, at }]] : [];
  });
