/**
 * Fetches the key bundles of other people from the gateway. A lookup also names three invented people, so that the real
 * one is not obvious to a person who reads the gateway's log. The gateway itself still knows whose bundle it found.
 * Simultaneous lookups share a request, for example when the user creates a group. If the gateway cannot answer that
 * request, each person is looked up alone. `fetchPeerBundle` names only the one person.
 */
import { randomBytes, randomIntBelow, toHex } from '../foundation/bytes';
import { bundleMatchesDid, normalizeDid, QUOR_DID_PREFIX } from '../foundation/did';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf, UncheckedAnswer } from '../foundation/gatewayRequests';
import { parseFields } from '../foundation/readers';
import type { Did, PrekeyBundle } from '../foundation/records';
import { CryptoError } from './CryptoError';
import { type Clock, wait } from './clock';
import type { PrefetchedBundleCache } from './PrefetchedBundleCache';

const PUBLIC_KEY_LOOKUP_TIMEOUT_MS = 8_000;
const PUBLIC_KEY_LOOKUP_BATCH_DELAY_MS = 5;
/** The gateway accepts 16 DIDs per request. Three of them are invented, to hide whose keys the app looks up. */
const MAX_REAL_DIDS_BESIDE_DECOYS_PER_KEY_LOOKUP = 13;

type LookupResult = { did: unknown; found: unknown; bundle: PrekeyBundle };
type Deps = { httpBase(): string; fetch: typeof fetchWithTimeout; cache: PrefetchedBundleCache; clock: Clock };

export type PrekeyLookup = ReturnType<typeof createPrekeyLookup>;

export function createPrekeyLookup({ httpBase, fetch, cache, clock }: Deps) {
  const underWay = new Map<Did, Promise<string>>();
  /** The next request for key bundles. It collects the DIDs of several lookups for a moment before it is sent. */
  let next: { dids: Did[]; results: ReturnType<typeof lookupWithDecoys> } | undefined;

  /** Caches a key bundle after checking that its identity key belongs to the requested DID. */
  function accept(did: Did, bundle: object | null | undefined): string {
    if (!bundleMatchesDid(did, bundle)) throw new CryptoError('PEER_NO_KEYS');
    const json = JSON.stringify(bundle);
    cache.put(did, json);
    return json;
  }

  /** Fetches one person's key bundle with a request for this person alone. */
  async function fetchPeerBundle(did: Did): Promise<string> {
    const url = `${httpBase()}/prekeys/${encodeURIComponent(did)}`;
    const answer = await fetch(url, {}, PUBLIC_KEY_LOOKUP_TIMEOUT_MS).catch(() => null);
    if (!answer) throw new CryptoError('PREKEY_NETWORK');
    if (answer.status === 404) throw new CryptoError('PEER_NO_KEYS');
    if (!answer.ok) throw new CryptoError(`PREKEY_HTTP:${answer.status}`);
    const text = await answer.text().catch(() => null);
    if (text === null) throw new CryptoError('PREKEY_NETWORK');
    return accept(did, parseFields(text));
  }

  /**
   * Looks up the key bundles of several people, together with three invented ones. Null if the gateway gave no usable
   * answer.
   */
  async function lookupWithDecoys(wanted: readonly Did[]): Promise<Partial<LookupResult>[] | null> {
    const decoys = Array.from({ length: 3 }, () => QUOR_DID_PREFIX + toHex(randomBytes(16)));
    const dids = shuffleDids([...wanted, ...decoys]);
    const answer = await fetch(
      `${httpBase()}/prekeys/lookup`,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ dids } satisfies BodyOf<'POST /prekeys/lookup'>),
      },
      PUBLIC_KEY_LOOKUP_TIMEOUT_MS,
    ).catch(() => null);
    if (answer?.status === 429) throw new CryptoError('PREKEY_RATE');
    // If the gateway did not answer the request for several people, do not send it another one for each of them.
    if (!answer && wanted.length > 1) throw new CryptoError('PREKEY_NETWORK');
    const body: UncheckedAnswer<'POST /prekeys/lookup'> | null = answer?.ok
      ? await answer.json().catch(() => null)
      : null;
    return body && (Array.isArray(body.results) ? body.results : []);
  }

  /** Adds the person to the next request, which looks up several people together. */
  function addToNextLookup(did: Did): ReturnType<typeof lookupWithDecoys> {
    if (!next || next.dids.length === MAX_REAL_DIDS_BESIDE_DECOYS_PER_KEY_LOOKUP) {
      const dids: Did[] = [];
      const results = wait(clock, PUBLIC_KEY_LOOKUP_BATCH_DELAY_MS).then(() => {
        if (next?.dids === dids) next = undefined;
        return lookupWithDecoys(dids);
      });
      next = { dids, results };
    }
    next.dids.push(did);
    return next.results;
  }

  async function find(did: Did): Promise<string> {
    const results = await addToNextLookup(did);
    if (!results) return fetchPeerBundle(did);
    const found = results.find(
      (entry) =>
        entry?.found === true &&
        typeof entry.did === 'string' &&
        normalizeDid(entry.did) === did &&
        bundleMatchesDid(did, entry.bundle),
    );
    return accept(did, found?.bundle);
  }

  return {
    fetchPeerBundle,

    /** Gets a key bundle from the cache or the gateway. Simultaneous lookups of one person share a request. */
    async lookupPeerBundle(peerDid: Did): Promise<string> {
      const did = normalizeDid(peerDid);
      await cache.load();
      const cached = cache.get(did);
      if (cached) return cached;
      let lookup = underWay.get(did);
      if (!lookup) {
        lookup = find(did).finally(() => underWay.delete(did));
        underWay.set(did, lookup);
      }
      return lookup;
    },
  };
}

function shuffleDids(dids: Did[]): Did[] {
  for (let i = dids.length - 1; i > 0; i--) {
    const j = randomIntBelow(i + 1);
    [dids[i], dids[j]] = [dids[j]!, dids[i]!];
  }
  return dids;
}
