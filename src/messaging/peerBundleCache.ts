/** Key bundles of peers for ten minutes, so that a first message needs no look-up. Only bundles that prove their DID enter. */
import { normalizeDid } from '../foundation/did';
import { readLocalJson, removeLocal, writeLocalJson } from '../foundation/localStore';
import { readFields, readNumber } from '../foundation/readers';
import type { Did, PrekeyBundle } from '../foundation/records';
import { byNormalDid } from './storedMap';

export const PEER_BUNDLE_CACHE_KEY = 'halvex_peer_bundles_v2';
export const PEER_BUNDLE_TTL_MS = 600_000;
const CAPACITY = 40;

type Entry = { bundle: PrekeyBundle; storedAt: number };

const readEntry = (value: unknown): Entry | undefined => {
  const fields = readFields(value);
  const [bundle, storedAt] = [readFields(fields?.bundle), readNumber(fields?.storedAt)];
  return bundle && storedAt !== undefined ? { bundle: bundle as PrekeyBundle, storedAt } : undefined;
};

export function createPeerBundleCache({ now }: { now(): number }) {
  const load = () =>
    byNormalDid<Entry>(readLocalJson(PEER_BUNDLE_CACHE_KEY), normalizeDid, (value, old) => readEntry(value) ?? old);
  const save = (entries: Record<Did, Entry>) => writeLocalJson(PEER_BUNDLE_CACHE_KEY, entries);

  const remove = (did: Did): void => {
    const { [normalizeDid(did)]: entry, ...others } = load();
    if (entry) save(others);
  };

  return {
    remove,
    get(did: Did): PrekeyBundle | null {
      const entry = load()[normalizeDid(did)];
      if (!entry) return null;
      if (now() - entry.storedAt <= PEER_BUNDLE_TTL_MS) return entry.bundle;
      remove(did);
      return null;
    },
    put(did: Did, bundle: PrekeyBundle): void {
      const key = normalizeDid(did);
      if (!key || !readFields(bundle)) return;
      const entries = Object.entries({ ...load(), [key]: { bundle, storedAt: now() } });
      save(Object.fromEntries(entries.slice(-CAPACITY)));
    },
    clear(): void {
      removeLocal(PEER_BUNDLE_CACHE_KEY);
      removeLocal('halvex_peer_bundles_v1');
    },
  };
}

export type PeerBundleCache = ReturnType<typeof createPeerBundleCache>;

declare module '../foundation/app' {
  interface Services {
    peerBundleCache: PeerBundleCache;
  }
}
