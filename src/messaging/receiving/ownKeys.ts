/**
 * The account's public keys at the gateway, with which other people begin sessions. They belong to the device that published last.
 * Before this device replaces them, it checks whose they are.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { Store } from '../../foundation/app';
import { sha256Hex } from '../../foundation/bytes';
import type { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { readFields } from '../../foundation/readers';
import type { PrekeyBundle } from '../../foundation/records';
import type { Session } from '../session';
import type { OtherDevice } from './otherDevice';
import { ANONYMOUS_PERSON, type PresenceGuard } from './presenceGuard';

/** Waits for more messages that use up prekeys, so that one new bundle replaces all of them. */
const KEY_RENEWAL_DELAY_MS = 1_000;
/** Limits the request for the published keys, because a new account has to publish its own soon, even over a slow connection. */
const KEY_LOOKUP_TIMEOUT_MS = 4_000;

const PUBLISHED_BUNDLES_KEY: LocalKey = 'halvex_published_keys_v1';
/** Several bundles are remembered, because the gateway may never have received the latest ones. */
const MAX_REMEMBERED_BUNDLES = 8;

/**
 * Hashes of the bundles that this device has published. They are kept when the user signs out, which deletes the keys themselves.
 * Otherwise the bundle at the gateway would seem to be another device's, and this device would leave it all envelopes that it cannot
 * decrypt.
 */
export type PublishedRecord = { read(): unknown; write(hashes: readonly string[]): void };
const inLocalStorage: PublishedRecord = {
  read: () => readLocalJson(PUBLISHED_BUNDLES_KEY),
  write: (hashes) => void writeLocalJson(PUBLISHED_BUNDLES_KEY, hashes),
};

type Deps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'publicBundle' | 'ownsBundle'>;
      gateway: Pick<Session['gateway'], 'isReady' | 'publishBundle'>;
    } | null;
    presenceGuard: Pick<PresenceGuard, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'isKnown' | 'isInUse' | 'note'>;
  };
  fetch: typeof fetchWithTimeout;
  publishedRecord?: PublishedRecord;
};

/** "elsewhere": another device has published, and its keys stay. "unknown": ask again later. */
export type Published = 'here' | 'elsewhere' | 'unknown';

export function createOwnKeys({ store, services, fetch, publishedRecord = inLocalStorage }: Deps) {
  const published = (): readonly unknown[] => {
    const stored = publishedRecord.read();
    return Array.isArray(stored) ? stored : [];
  };
  const hashOf = (bundle: unknown) => sha256Hex(JSON.stringify(bundle));
  function remember(bundle: PrekeyBundle): void {
    const hash = hashOf(bundle);
    if (published()[0] === hash) return;
    const others = published().filter((one) => typeof one === 'string' && one !== hash);
    publishedRecord.write([hash, ...(others as string[])].slice(0, MAX_REMEMBERED_BUNDLES));
  }

  /** Whether this device has checked on this connection whose keys are at the gateway. */
  let isLookedUp = false;
  /**
   * The bundle at the gateway, if this device has the secret keys for it. It works for weeks, even after others have used some of its
   * prekeys.
   */
  let gatewayBundle: PrekeyBundle | undefined;
  let isRenewing = false;
  const followers = new Set<() => void>();

  async function lookUp(): Promise<void> {
    const { session, otherDevice } = services;
    const { httpBase, myIdentity } = store.get();
    const url = `${httpBase}/prekeys/${encodeURIComponent(myIdentity?.did ?? '')}`;
    const answer = await fetch(url, { cache: 'no-store' }, KEY_LOOKUP_TIMEOUT_MS);
    if (!session || (!answer.ok && answer.status !== 404)) return;
    const bundle = answer.ok ? readFields(await answer.json()) : undefined;
    const isHeld = bundle && (await session.crypto.ownsBundle(bundle as PrekeyBundle).catch(() => undefined));
    // A bundle that cannot be checked is useless to everybody, so this device replaces it.
    if (bundle && isHeld === false && !published().includes(hashOf(bundle))) otherDevice.note();
    gatewayBundle = isHeld ? (bundle as PrekeyBundle) : undefined;
    isLookedUp = services.session === session;
  }

  /** Publishes the keys of this device, unless those of another one have to stay. Never rejects. */
  async function publish(): Promise<Published> {
    const { session, otherDevice, presenceGuard } = services;
    if (!isLookedUp) await lookUp().catch((error) => console.warn('[OwnKeys] not looked up', error));
    if (!otherDevice.isInUse() && (otherDevice.isKnown() || !isLookedUp)) return isLookedUp ? 'elsewhere' : 'unknown';
    // Anybody can look up these keys, and new ones would show that the user is online.
    const mayChange = presenceGuard.mayAnswer(ANONYMOUS_PERSON);
    if (!mayChange && !isLookedUp) return 'unknown';
    const own = await session?.crypto.publicBundle().catch((error) => console.warn('[OwnKeys] none to publish', error));
    // Without a connection, the keys are published after the next login.
    if (!own || services.session !== session || !session?.gateway.isReady()) return 'unknown';
    const bundle = (!mayChange && gatewayBundle) || own.bundle;
    if (hashOf(bundle) !== hashOf(own.bundle)) renew();
    remember(bundle);
    session.gateway.publishBundle(bundle);
    gatewayBundle = bundle;
    return 'here';
  }

  function renew(): void {
    if (isRenewing) return;
    isRenewing = true;
    void services.presenceGuard.whenMayAnswer(ANONYMOUS_PERSON).then(() =>
      setTimeout(() => {
        isRenewing = false;
        void publish();
      }, KEY_RENEWAL_DELAY_MS),
    );
  }

  return {
    publish,

    loggedIn(): void {
      isLookedUp = false;
    },

    /** To be called when the gateway has stored the keys. From then on, people who hear from this device can write to it. */
    stored(): void {
      for (const tell of followers) tell();
    },
    /** Calls `tell` each time the gateway has stored the keys. Returns the undo. */
    onStored(tell: () => void): () => void {
      followers.add(tell);
      return () => void followers.delete(tell);
    },

    /** Publishes new keys, because some prekeys were used up. */
    renew,
  };
}

export type OwnKeys = ReturnType<typeof createOwnKeys>;

declare module '../../foundation/app' {
  interface Services {
    ownKeys: OwnKeys;
  }
}
