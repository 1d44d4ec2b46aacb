/**
 * Fetches the key bundles of peers. The gateway is asked for four people at once, three of whom nobody is. That hides the fourth
 * from a glance at its log and no more: the gateway itself sees whose bundle it finds. Whoever is wanted in the same moment, as
 * when a group is founded, is asked for together. When the gateway cannot answer that, each person is asked for alone.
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

const REQUEST_LIMIT_MS = 8_000;
const GATHER_MS = 5;
/** Gateways look for 16 at once. */
const MOST_WANTED = 13;

type LookupResult = { did: unknown; found: unknown; bundle: PrekeyBundle };
type Deps = { httpBase(): string; fetch: typeof fetchWithTimeout; cache: PrefetchedBundleCache; clock: Clock };

export type PrekeyLookup = ReturnType<typeof createPrekeyLookup>;

export function createPrekeyLookup({ httpBase, fetch, cache, clock }: Deps) {
  const underWay = new Map<Did, Promise<string>>();
  /** The request that is about to leave. */
  let next: { dids: Did[]; results: ReturnType<typeof askAmongDecoys> } | undefined;

  /** A bundle is used only when its identity key yields the DID it was asked for. */
  function accept(did: Did, bundle: object | null | undefined): string {
    if (!bundleMatchesDid(did, bundle)) throw new CryptoError('PEER_NO_KEYS');
    const json = JSON.stringify(bundle);
    cache.put(did, json);
    return json;
  }

  /** Asks for this DID alone. */
  async function fetchPeerBundle(did: Did): Promise<string> {
    const url = `${httpBase()}/prekeys/${encodeURIComponent(did)}`;
    const answer = await fetch(url, {}, REQUEST_LIMIT_MS).catch(() => null);
    if (!answer) throw new CryptoError('PREKEY_NETWORK');
    if (answer.status === 404) throw new CryptoError('PEER_NO_KEYS');
    if (!answer.ok) throw new CryptoError(`PREKEY_HTTP:${answer.status}`);
    const text = await answer.text().catch(() => null);
    if (text === null) throw new CryptoError('PREKEY_NETWORK');
    return accept(did, parseFields(text));
  }

  /** Null when the gateway gave no usable answer. */
  async function askAmongDecoys(wanted: readonly Did[]): Promise<Partial<LookupResult>[] | null> {
    const decoys = Array.from({ length: 3 }, () => QUOR_DID_PREFIX + toHex(randomBytes(16)));
    const dids = shuffleDids([...wanted, ...decoys]);
    const answer = await fetch(
      `${httpBase()}/prekeys/lookup`,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ dids } satisfies BodyOf<'POST /prekeys/lookup'>),
      },
      REQUEST_LIMIT_MS,
    ).catch(() => null);
    if (answer?.status === 429) throw new CryptoError('PREKEY_RATE');
    // A gateway that is busy or away gets no request for each of them on top.
    if (!answer && wanted.length > 1) throw new CryptoError('PREKEY_NETWORK');
    const body: UncheckedAnswer<'POST /prekeys/lookup'> | null = answer?.ok
      ? await answer.json().catch(() => null)
      : null;
    return body && (Array.isArray(body.results) ? body.results : []);
  }

  /** Also for whoever else is asked for within a moment. */
  function askSoon(did: Did): ReturnType<typeof askAmongDecoys> {
    if (!next || next.dids.length === MOST_WANTED) {
      const dids: Did[] = [];
      const results = wait(clock, GATHER_MS).then(() => {
        if (next?.dids === dids) next = undefined;
        return askAmongDecoys(dids);
      });
      next = { dids, results };
    }
    next.dids.push(did);
    return next.results;
  }

  async function find(did: Did): Promise<string> {
    const results = await askSoon(did);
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

    /** From the cache, else from the gateway. Several callers at once share one request. */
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
