/** Key bundles of peers, kept for half an hour so that a first message need not wait for the gateway. */
import { normalizeDid } from '../foundation/did';
import { parseFields, readFields, readText, readTime } from '../foundation/readers';
import type { Did } from '../foundation/records';
import type { Clock } from './clock';
import type { CryptoKv } from './stateStore';

const FRESH_MS = 1_800_000;
/** Prefetching adds one bundle after the other; each write holds them all. */
const SAVE_AFTER_MS = 2_000;

type Entry = { json: string; at: number };

export type PrefetchedBundleCache = ReturnType<typeof createPrefetchedBundleCache>;

export function createPrefetchedBundleCache({ kv, clock }: { kv: CryptoKv; clock: Clock }) {
  let loading: Promise<void> | null = null;
  const entries = new Map<Did, Entry>();
  let cancelSave: (() => void) | null = null;

  const isFresh = ({ at }: Entry) => Math.abs(clock.now() - at) < FRESH_MS;

  function changed() {
    cancelSave ??= clock.after(SAVE_AFTER_MS, () => {
      cancelSave = null;
      const fresh = Object.fromEntries([...entries].filter(([, entry]) => isFresh(entry)));
      // A failure costs one request later.
      kv.put('prefetched_bundles', JSON.stringify(fresh)).catch(() => {});
    });
  }

  return {
    /** Reads what is stored, once. */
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

    /** The stored bundles go together with the account that they were fetched for. */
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
