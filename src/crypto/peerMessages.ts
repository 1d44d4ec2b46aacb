/**
 * Encrypts and decrypts messages. Key bundles of other people are looked up outside the scheduler, so that a slow
 * gateway delays no other message. A session may begin meanwhile, so the scheduled task checks again whether there is
 * one.
 */
import { bundleMatchesDid, normalizeDid, QUOR_DID_PREFIX } from '../foundation/did';
import type { CipherEnvelope, Did, GroupId, PrekeyBundle } from '../foundation/records';
import type { DecryptResult, Payload } from './actions';
import { CryptoError, codeOf } from './CryptoError';
import { type Clock, wait } from './clock';
import type { CryptoEngine } from './core/CryptoEngine';
import { asText } from './engineTasks';
import type { PrefetchedBundleCache } from './PrefetchedBundleCache';
import type { PrekeyLookup } from './prekeyLookup';
import type { SerialScheduler } from './SerialScheduler';
import { LeadershipLost, type StateStore } from './stateStore';
import { unsavedMessageName } from './unsavedMessageName';

const MAX_PUBLIC_KEY_LOOKUP_ATTEMPTS = 5;
const PUBLIC_KEY_LOOKUP_RETRY_DELAY_MS = 700;
/**
 * After a lookup found no keys of a person, the next lookup for them has to wait: first twice `LOOKUP_BACKOFF_BASE_MS`,
 * and then twice as long each time, up to the maximum.
 */
const [LOOKUP_BACKOFF_BASE_MS, MAX_LOOKUP_BACKOFF_MS] = [1_000, 600_000];
/**
 * The last retry of a key lookup begins at most this long after the first attempt, because the page waits only 30 s and
 * one attempt can take 16 s.
 */
const LAST_PUBLIC_KEY_LOOKUP_RETRY_STARTS_WITHIN_MS = 12_000;
/** With fewer one-time prekeys than this, the page publishes a new key bundle. */
const PUBLISH_KEYS_IF_DEVICE_HAS_FEWER_PREKEYS_THAN = 20;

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
  /**
   * People whose last lookup found no keys, with the pause before the next lookup. Some stay in the contact list for
   * years and never have keys.
   */
  const keyless = new Map<Did, { at: number; pauseMs: number }>();

  async function findBundle(did: Did, looksOnce: boolean): Promise<string> {
    const began = clock.now();
    const known = keyless.get(did);
    if (known && Math.abs(began - known.at) < known.pauseMs) throw new CryptoError('PEER_NO_KEYS');
    let failure: unknown;
    for (
      let tries = known ? 1 : MAX_PUBLIC_KEY_LOOKUP_ATTEMPTS;
      tries && clock.now() - began <= LAST_PUBLIC_KEY_LOOKUP_RETRY_STARTS_WITHIN_MS;
      tries--
    ) {
      try {
        const bundle = await lookup.lookupPeerBundle(did);
        keyless.delete(did);
        return bundle;
      } catch (error) {
        failure = error;
        // With `looksOnce`, the lookup is only repeated if the gateway did not answer, and not if it has no keys of
        // this person.
        if (looksOnce && hasNoKeys(error)) break;
        await wait(clock, PUBLIC_KEY_LOOKUP_RETRY_DELAY_MS);
      }
    }
    // After a lookup with `looksOnce`, do not remember that the person has no keys. Otherwise the next message to them would fail without
    // another lookup.
    if (looksOnce && !known) throw failure;
    if (hasNoKeys(failure))
      keyless.set(did, {
        at: clock.now(),
        pauseMs: Math.min(2 * (known?.pauseMs ?? LOOKUP_BACKOFF_BASE_MS), MAX_LOOKUP_BACKOFF_MS),
      });
    throw failure;
  }

  /** Fetches a key bundle from the gateway without using the cache. */
  function freshBundle(did: Did): Promise<string> {
    cache.evict(did);
    return lookup.fetchPeerBundle(did).catch(() => lookup.lookupPeerBundle(did));
  }

  /**
   * Encrypts a message. Null if there is neither a session nor a key bundle. If encrypting with a session fails, the
   * session is deleted.
   */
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

  /** Caches the key bundle if it really belongs to this person. */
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
    // The key bundle was outdated or the session broken. Try again with the keys that the peer publishes now.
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

  /**
   * Adds to an error how long decrypting took, because a sender whose messages take long has to wait for other senders,
   * even if all these messages are refused.
   */
  function withDurationInErrors<T>(open: () => T): T {
    const startedAt = clock.now();
    try {
      return open();
    } catch (error) {
      if (error instanceof CryptoError) error.tookMs = clock.now() - startedAt;
      throw error;
    }
  }

  /**
   * Decrypts a message and keeps the text until the page has stored it, so that a duplicate delivery gives it again.
   * The sender and group must be the same: otherwise the gateway could show a private message in a group.
   */
  async function openOnce<T>(
    id: string,
    { sender, group }: { sender: Did; group: GroupId | null },
    rank: number | undefined,
    open: (engine: CryptoEngine) => T,
  ): Promise<T> {
    const name = unsavedMessageName(id, sender, group);
    try {
      return await scheduler.schedule(
        ({ engine }, { unsaved }) => {
          const result = withDurationInErrors(() => open(engine));
          unsaved.set(name, JSON.stringify({ sender, group, result }));
          return result;
        },
        { leads: true, priority: 1 + (Number(rank) || 0), from: sender },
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
        const isFew = engine.opk_count() < PUBLISH_KEYS_IF_DEVICE_HAS_FEWER_PREKEYS_THAN;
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
      // A DID has only one identity key, so the safety number can be computed from a known key, also offline. The
      // gateway is asked only if no key is known.
      return numberWith(asText(peerIdentityKey) || asText(peerBundle?.identity_key)).catch(async (error) => {
        if (error instanceof LeadershipLost) throw error;
        return numberWith(await findIdentityKey(did));
      });
    },

    /** Fetches key bundles with random pauses, because a burst of lookups would show the gateway the whole contact list. */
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
