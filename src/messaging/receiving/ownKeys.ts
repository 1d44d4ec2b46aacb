/**
 * The keys with which others begin to write to this account, as the gateway hands them out: those of the device that published
 * last. Before this one puts its own in their place, it looks whose are there.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { Store } from '../../foundation/app';
import { sha256Hex } from '../../foundation/bytes';
import type { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { readFields } from '../../foundation/readers';
import type { PrekeyBundle } from '../../foundation/records';
import type { Session } from '../session';
import { ANYBODY, type Discretion } from './discretion';
import type { OtherDevice } from './otherDevice';

/** One new bundle for all messages that used up prekeys meanwhile. */
const RENEW_DELAY_MS = 1_000;
/** An account that has no keys yet must not wait for a slow line for long. */
const LOOK_LIMIT_MS = 4_000;

const PUBLISHED_KEY: LocalKey = 'halvex_published_keys_v1';
/** One that the gateway never got, or did not confirm, may stand in front of the one that lies there. */
const MOST_REMEMBERED = 8;

/**
 * What this device has published, as hashes. It outlives a sign-out, which deletes the keys themselves: those that still lie at the
 * gateway would pass for another device's, to which all mail that cannot be read would be left.
 */
export type PublishedRecord = { read(): unknown; write(hashes: readonly string[]): void };
const inLocalStorage: PublishedRecord = {
  read: () => readLocalJson(PUBLISHED_KEY),
  write: (hashes) => void writeLocalJson(PUBLISHED_KEY, hashes),
};

type Deps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'publicBundle' | 'ownsBundle'>;
      gateway: Pick<Session['gateway'], 'isReady' | 'publishBundle'>;
    } | null;
    discretion: Pick<Discretion, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'isKnown' | 'isInHand' | 'note'>;
  };
  fetch: typeof fetchWithTimeout;
  publishedRecord?: PublishedRecord;
};

/** "elsewhere": another device has published, and this one leaves it at that. "unknown": ask again later. */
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
    publishedRecord.write([hash, ...(others as string[])].slice(0, MOST_REMEMBERED));
  }

  /** Whose keys are there was seen on this connection. */
  let isSeen = false;
  /** Those that lie there, if this device still has their secrets. They are good for weeks, also after others have used some. */
  let former: PrekeyBundle | undefined;
  let isRenewing = false;
  const followers = new Set<() => void>();

  async function look(): Promise<void> {
    const { session, otherDevice } = services;
    const { httpBase, myIdentity } = store.get();
    const url = `${httpBase}/prekeys/${encodeURIComponent(myIdentity?.did ?? '')}`;
    const answer = await fetch(url, { cache: 'no-store' }, LOOK_LIMIT_MS);
    if (!session || (!answer.ok && answer.status !== 404)) return;
    const bundle = answer.ok ? readFields(await answer.json()) : undefined;
    const isHeld = bundle && (await session.crypto.ownsBundle(bundle as PrekeyBundle).catch(() => undefined));
    // What cannot be read is of no use to anybody, and gives way.
    if (bundle && isHeld === false && !published().includes(hashOf(bundle))) otherDevice.note();
    former = isHeld ? (bundle as PrekeyBundle) : undefined;
    isSeen = services.session === session;
  }

  /** Never fails. */
  async function publish(): Promise<Published> {
    const { session, otherDevice, discretion } = services;
    if (!isSeen) await look().catch((error) => console.warn('[OwnKeys] not looked up', error));
    if (!otherDevice.isInHand() && (otherDevice.isKnown() || !isSeen)) return isSeen ? 'elsewhere' : 'unknown';
    // Anybody can look them up, and would see by new ones that somebody is here.
    const mayChange = discretion.mayAnswer(ANYBODY);
    if (!mayChange && !isSeen) return 'unknown';
    const own = await session?.crypto.publicBundle().catch((error) => console.warn('[OwnKeys] none to publish', error));
    // The next login begins anew.
    if (!own || services.session !== session || !session?.gateway.isReady()) return 'unknown';
    const bundle = (!mayChange && former) || own.bundle;
    if (hashOf(bundle) !== hashOf(own.bundle)) renew();
    remember(bundle);
    session.gateway.publishBundle(bundle);
    former = bundle;
    return 'here';
  }

  function renew(): void {
    if (isRenewing) return;
    isRenewing = true;
    void services.discretion.whenMayAnswer(ANYBODY).then(() =>
      setTimeout(() => {
        isRenewing = false;
        void publish();
      }, RENEW_DELAY_MS),
    );
  }

  return {
    publish,

    loggedIn(): void {
      isSeen = false;
    },

    /** The gateway has them, so that whoever hears from this device can write to it. */
    stored(): void {
      for (const tell of followers) tell();
    },
    /** Tells each time that it has them. Returns the undo. */
    onStored(tell: () => void): () => void {
      followers.add(tell);
      return () => void followers.delete(tell);
    },

    /** Some of them were used. */
    renew,
  };
}

export type OwnKeys = ReturnType<typeof createOwnKeys>;

declare module '../../foundation/app' {
  interface Services {
    ownKeys: OwnKeys;
  }
}
