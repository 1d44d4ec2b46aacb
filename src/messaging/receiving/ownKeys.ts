/**
 * Publishes the account's public keys at the gateway. Other people begin sessions with them. The gateway only has the keys of the device
 * that published last. Before this device replaces them, it checks whether they belong to another device.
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
import { PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER, type PresenceGuard } from './presenceGuard';

/**
 * When a prekey was used up, new keys are published after this time. By then, more prekeys may have been used up, so one new bundle is
 * enough for all.
 */
const REPLACE_USED_PREKEYS_AFTER_MS = 1_000;
/**
 * Limits how long this device asks whose keys are at the gateway. A new account has to publish its own soon, even over a slow connection.
 */
const CHECK_OWN_PUBLIC_KEYS_AT_GATEWAY_TIMEOUT_MS = 4_000;

const PUBLISHED_BUNDLES_KEY: LocalKey = 'halvex_published_keys_v1';
/**
 * How many of its published key bundles this device remembers, to recognise them at the gateway. One is not enough, because the gateway may
 * never have received the latest ones.
 */
const MAX_REMEMBERED_OWN_PUBLISHED_KEY_BUNDLES = 8;

/**
 * Stores the hashes of the key bundles that this device has published. The hashes are kept when the user signs out, although the keys are
 * deleted. Without the hashes, this device would later take its own old bundle at the gateway for that of another device, and would keep at
 * the gateway, for that device, every envelope that it cannot decrypt.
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

/**
 * Whose public keys the gateway has. "here": those of this device. "elsewhere": those of another device, which stay. "unknown": not known
 * yet, so try again later.
 */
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
    publishedRecord.write([hash, ...(others as string[])].slice(0, MAX_REMEMBERED_OWN_PUBLISHED_KEY_BUNDLES));
  }

  /** Whether this device has asked since the last login whose public keys are at the gateway. */
  let isLookedUp = false;
  /**
   * The key bundle at the gateway, if it belongs to this device. It can be used for weeks, even after other people have used some of its
   * prekeys.
   */
  let gatewayBundle: PrekeyBundle | undefined;
  let isRenewing = false;
  const followers = new Set<() => void>();

  async function lookUp(): Promise<void> {
    const { session, otherDevice } = services;
    const { httpBase, myIdentity } = store.get();
    const url = `${httpBase}/prekeys/${encodeURIComponent(myIdentity?.did ?? '')}`;
    const answer = await fetch(url, { cache: 'no-store' }, CHECK_OWN_PUBLIC_KEYS_AT_GATEWAY_TIMEOUT_MS);
    if (!session || (!answer.ok && answer.status !== 404)) return;
    const bundle = answer.ok ? readFields(await answer.json()) : undefined;
    const isHeld = bundle && (await session.crypto.ownsBundle(bundle as PrekeyBundle).catch(() => undefined));
    // `isHeld` says whether this device has the private keys of the key bundle at the gateway. It is undefined if the bundle cannot be
    // checked. Such a bundle is useless to everybody, so it is replaced and does not count as another device's.
    if (bundle && isHeld === false && !published().includes(hashOf(bundle))) otherDevice.note();
    gatewayBundle = isHeld ? (bundle as PrekeyBundle) : undefined;
    isLookedUp = services.session === session;
  }

  /** Publishes the public keys of this device, unless those of another one have to stay. Never rejects. */
  async function publish(): Promise<Published> {
    const { session, otherDevice, presenceGuard } = services;
    if (!isLookedUp) await lookUp().catch((error) => console.warn('[OwnKeys] not looked up', error));
    if (!otherDevice.isInUse() && (otherDevice.isKnown() || !isLookedUp)) return isLookedUp ? 'elsewhere' : 'unknown';
    // Anybody can look up these keys. New keys would reveal that the user is online, so if the user hides their presence, new keys may have
    // to wait.
    const mayChange = presenceGuard.mayAnswer(PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER);
    if (!mayChange && !isLookedUp) return 'unknown';
    const own = await session?.crypto.publicBundle().catch((error) => console.warn('[OwnKeys] none to publish', error));
    // If the connection was lost meanwhile, the public keys are published after the next login.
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
    void services.presenceGuard.whenMayAnswer(PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER).then(() =>
      setTimeout(() => {
        isRenewing = false;
        void publish();
      }, REPLACE_USED_PREKEYS_AFTER_MS),
    );
  }

  return {
    publish,

    loggedIn(): void {
      isLookedUp = false;
    },

    /**
     * To be called when the gateway has stored the public keys, so that other people can begin sessions with this device. Tells everybody
     * who subscribed by `onStored`.
     */
    stored(): void {
      for (const tell of followers) tell();
    },
    /** Calls `tell` each time the gateway has stored this device's keys. Returns a function that ends this. */
    onStored(tell: () => void): () => void {
      followers.add(tell);
      return () => void followers.delete(tell);
    },

    /** To be called when prekeys were used up. Publishes new ones a moment later. */
    renew,
  };
}

export type OwnKeys = ReturnType<typeof createOwnKeys>;

declare module '../../foundation/app' {
  interface Services {
    ownKeys: OwnKeys;
  }
}
