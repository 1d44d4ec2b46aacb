/**
 * Messages from and to one peer. Key bundles are looked up outside the scheduler, so that a slow gateway holds up
 * nobody else's messages; whether there is a session by then is asked again inside it.
 */
import { bundleMatchesDid, normalizeDid, QUOR_DID_PREFIX } from '../foundation/did';
import type { CipherEnvelope, Did, GroupId, PrekeyBundle } from '../foundation/records';
import type { DecryptResult, Payload } from './actions';
import { CryptoError, codeOf } from './CryptoError';
import { type Clock, wait } from './clock';
import type { CryptoEngine } from './core/CryptoEngine';
import { asText } from './engineTasks';
import { keptName } from './keptName';
import type { PrefetchedBundleCache } from './PrefetchedBundleCache';
import type { PrekeyLookup } from './prekeyLookup';
import type { SerialScheduler } from './SerialScheduler';
import { LeadershipLost, type StateStore } from './stateStore';

const LOOKUP_TRIES = 5;
const RETRY_MS = 700;
/** Nobody is asked for sooner who had no keys, each time later. */
const [FIRST_PAUSE_MS, LONGEST_PAUSE_MS] = [1_000, 600_000];
/** No new try begins later: the page gives up after 30 s, and one try can take 16 s. */
const LAST_TRY_MS = 12_000;
/** Under this many one-time prekeys the page publishes a fresh bundle. */
const FEW_PREKEYS = 20;

type Deps = {
  scheduler: SerialScheduler;
  store: StateStore;
  lookup: PrekeyLookup;
  cache: PrefetchedBundleCache;
  clock: Clock;
  leads(): boolean;
  randomIntBelow(max: number): number;
};

export function createPeerMessages({ scheduler, store, lookup, cache, clock, leads, randomIntBelow }: Deps) {
  /** Who had no keys when they were asked for last. Some never will, and stand in the contact list for years. */
  const keyless = new Map<Did, { at: number; pauseMs: number }>();

  async function findBundle(did: Did, looksOnce: boolean): Promise<string> {
    const began = clock.now();
    const known = keyless.get(did);
    if (known && Math.abs(began - known.at) < known.pauseMs) throw new CryptoError('PEER_NO_KEYS');
    let failure: unknown;
    for (let tries = known ? 1 : LOOKUP_TRIES; tries && clock.now() - began <= LAST_TRY_MS; tries--) {
      try {
        const bundle = await lookup.lookupPeerBundle(did);
        keyless.delete(did);
        return bundle;
      } catch (error) {
        failure = error;
        // One answer is enough; without any, it is asked again.
        if (looksOnce && hasNoKeys(error)) break;
        await wait(clock, RETRY_MS);
      }
    }
    // One look-up proves little: a message to them still gets all of its tries.
    if (looksOnce && !known) throw failure;
    if (hasNoKeys(failure))
      keyless.set(did, {
        at: clock.now(),
        pauseMs: Math.min(2 * (known?.pauseMs ?? FIRST_PAUSE_MS), LONGEST_PAUSE_MS),
      });
    throw failure;
  }

  /** Past the cache, from the gateway. */
  function freshBundle(did: Did): Promise<string> {
    cache.evict(did);
    return lookup.fetchPeerBundle(did).catch(() => lookup.lookupPeerBundle(did));
  }

  /** Null when there is no session and no bundle to begin one with. A session that the core refuses is dropped. */
  const seal = (did: Did, plaintext: string, bundle: string, id: string) =>
    scheduler.schedule(
      ({ engine }) => {
        const hadSession = engine.has_session(did);
        if (!hadSession && !bundle) return null;
        try {
          return {
            envelope: JSON.parse(engine.encrypt(did, hadSession ? '' : bundle, plaintext, id)) as CipherEnvelope,
          };
        } catch (failure) {
          if (hadSession) engine.drop_session(did);
          return { failure };
        }
      },
      { leads: true },
    );

  /** Another person's bundle is of no use. */
  function noteBundle(did: Did, bundle: PrekeyBundle | undefined): void {
    if (bundleMatchesDid(did, bundle)) cache.put(did, JSON.stringify(bundle));
  }

  async function encrypt({
    peerDid,
    plaintext,
    peerBundle,
    id,
    looksOnce,
  }: Payload<'ENCRYPT'>): Promise<CipherEnvelope> {
    const did = didOf(peerDid);
    const text = asText(plaintext);
    noteBundle(did, peerBundle);
    const sealWith = (bundle: string) => seal(did, text, bundle, asText(id));
    const first = (await sealWith(cache.get(did) ?? '')) ?? (await findBundle(did, looksOnce === true).then(sealWith));
    if (first?.envelope) {
      cache.evict(did);
      return first.envelope;
    }
    // An outdated bundle or a broken session: once more, with the keys that the peer has published now.
    const second = await freshBundle(did)
      .then(sealWith)
      .catch((error) => {
        if (error instanceof LeadershipLost) throw error;
        return null;
      });
    cache.evict(did);
    if (second?.envelope) return second.envelope;
    throw codeOf(first?.failure) === 'no session' ? new CryptoError('NO_SESSION') : first?.failure;
  }

  /** With a failure goes how long it took: much may be computed before anything in a message is proven. */
  function noteCost<T>(open: () => T): T {
    const startedAt = clock.now();
    try {
      return open();
    } catch (error) {
      if (error instanceof CryptoError) error.tookMs = clock.now() - startedAt;
      throw error;
    }
  }

  /**
   * The text stays stored until the page has saved it, so a repeat of its envelope gives it again. Only there: the gateway
   * could otherwise show in a group what was written to the user alone.
   */
  async function openOnce<T>(
    id: string,
    { sender, group }: { sender: Did; group: GroupId | null },
    rank: number | undefined,
    open: (engine: CryptoEngine) => T,
  ): Promise<T> {
    const name = keptName(id, sender, group);
    try {
      return await scheduler.schedule(
        ({ engine }, { unsaved }) => {
          const result = noteCost(() => open(engine));
          unsaved.set(name, JSON.stringify({ sender, group, result }));
          return result;
        },
        { leads: true, patience: 1 + (Number(rank) || 0), from: sender },
      );
    } catch (error) {
      if (error instanceof LeadershipLost) throw error;
      const kept = await store.findUnsaved(name);
      const opened = kept ? (JSON.parse(kept) as { sender: Did; group: GroupId | null; result: T }) : null;
      if (opened?.sender !== sender || opened.group !== group) throw error;
      return opened.result;
    }
  }

  async function findIdentityKey(did: Did): Promise<string> {
    const json =
      cache.get(did) ?? (await lookup.fetchPeerBundle(did).catch(() => lookup.lookupPeerBundle(did).catch(() => null)));
    return json ? asText((JSON.parse(json) as PrekeyBundle).identity_key) : '';
  }

  return {
    encrypt,

    async setPeerBundle({ peerDid, bundle }: Payload<'SET_PEER_BUNDLE'>): Promise<true> {
      const did = didOf(peerDid);
      noteBundle(did, bundle);
      const key = asText(bundle?.identity_key);
      if (key) await scheduler.schedule(({ engine }) => engine.note_peer_identity(did, key), { leads: true });
      return true;
    },

    decrypt: ({ envelope, rank }: Payload<'DECRYPT'>): Promise<DecryptResult> =>
      openOnce(asText(envelope?.id), { sender: asText(envelope?.sender_did), group: null }, rank, (engine) => {
        const startedAt = clock.now();
        const text = engine.decrypt(JSON.stringify(envelope));
        const tookMs = clock.now() - startedAt;
        const isFew = engine.opk_count() < FEW_PREKEYS;
        engine.ensure_prekeys();
        const msgType = asText(envelope.type) || 'MESSAGE';
        const isSessionReset = msgType === 'SESSION_RESET';
        return {
          text,
          msgType,
          senderDid: envelope.sender_did,
          tookMs,
          isSessionReset,
          shouldRepublishBundle: isFew || isSessionReset || msgType === 'PREKEY_MESSAGE',
        };
      }),

    groupDecrypt: ({ ciphertext, rank }: Payload<'GROUP_DECRYPT'>): Promise<string> =>
      openOnce(
        asText(ciphertext?.id),
        { sender: asText(ciphertext?.sender_did), group: asText(ciphertext?.group_id) },
        rank,
        (engine) => engine.group_decrypt(JSON.stringify(ciphertext)),
      ),

    async resetSession({ peerDid, reason }: Payload<'RESET_SESSION'>): Promise<CipherEnvelope> {
      const did = didOf(peerDid);
      const bundle = await freshBundle(did);
      return scheduler.schedule(
        ({ engine }) =>
          JSON.parse(engine.reset_session(did, bundle, asText(reason) || 'BROKEN_STATE')) as CipherEnvelope,
        { leads: true },
      );
    },

    async safetyNumber({ peerDid, peerIdentityKey, peerBundle }: Payload<'SAFETY_NUMBER'>): Promise<string> {
      const did = didOf(peerDid);
      const numberWith = (key: string) =>
        scheduler.schedule(
          ({ engine }) => {
            if (key) engine.note_peer_identity(did, key);
            return engine.safety_number(did, key);
          },
          { leads: true },
        );
      // A key proves its DID, so one that is known already gives the same digits, without a network too.
      return numberWith(asText(peerIdentityKey) || asText(peerBundle?.identity_key)).catch(async (error) => {
        if (error instanceof LeadershipLost) throw error;
        return numberWith(await findIdentityKey(did));
      });
    },

    /** Slowly, so that the gateway cannot tell the contact list from a burst. */
    async prefetchBundles({ dids }: Payload<'PREFETCH_BUNDLES'>): Promise<{ fetched: number }> {
      let fetched = 0;
      await cache.load();
      for (const did of (Array.isArray(dids) ? dids : []).map(didOf)) {
        if (!leads()) break;
        if (!did.startsWith(QUOR_DID_PREFIX) || cache.get(did)) continue;
        if (await scheduler.schedule(({ engine }) => engine.has_session(did))) continue;
        await lookup.lookupPeerBundle(did).then(
          () => fetched++,
          () => {},
        );
        await wait(clock, 400 + randomIntBelow(1_400));
      }
      return { fetched };
    },
  };
}

const hasNoKeys = (error: unknown) => error instanceof CryptoError && error.message === 'PEER_NO_KEYS';
const didOf = (value: unknown): Did => normalizeDid(asText(value));
