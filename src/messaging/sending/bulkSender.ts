/** Sends a text to many people, encrypted for each of them. People who cannot be reached are retried with backoff, and never given up. */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { forEachInParallel } from '../../foundation/forEachInParallel';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { isConnected, type Session } from '../session';

/** The longest pause between retries for one person, whose account may no longer exist. */
const MAX_RETRY_DELAY_MS = 600_000;

type Gateway = Pick<Session['gateway'], 'isReady' | 'deliverEnvelope' | 'deliverFanout'>;
type Deps = {
  store: Store;
  services: { session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: Gateway } | null };
  /** The name of the calling service, for the log. */
  sender: string;
  /** For how many people a text is encrypted and sent in parallel. Looking up keys can take long, and other messages wait meanwhile. */
  maxParallel: number;
};

/** Adds the fields that say what the envelope is for, and gives it to the gateway. */
export type GiveToGateway = (gateway: Gateway, envelope: CipherEnvelope) => Promise<Accepted>;

export function createBulkSender({ store, services, sender, maxParallel: atOnce }: Deps) {
  /** People who could not be reached by the last attempts, and when to try again. */
  const failures = new Map<Did, { attempts: number; until: number }>();

  const isReady = () => isConnected(store.get(), services.session);
  const pauseFor = (did: Did) => Math.max(0, (failures.get(did)?.until ?? 0) - performance.now());

  async function deliver(did: Did, text: string, handOver: GiveToGateway): Promise<boolean> {
    const { session } = services;
    if (!session || !isReady()) return false;
    try {
      if (await handOver(session.gateway, await session.crypto.encrypt(did, text, undefined, undefined, true))) {
        failures.delete(did);
        return true;
      }
    } catch (error) {
      console.warn(`[${sender}] not handed over yet`, did, error);
    }
    // A lost connection does not count as a failed attempt.
    if (!isReady()) return false;
    const attempts = (failures.get(did)?.attempts ?? 0) + 1;
    failures.set(did, {
      attempts,
      until: performance.now() + Math.min(MAX_RETRY_DELAY_MS, 1_000 * 1.8 ** (attempts - 1)),
    });
    return false;
  }

  return {
    isReady,

    /** Returns the people who got the text. Skips people whose last attempt has just failed. */
    async deliverToEach(dids: readonly Did[], text: string, handOver: GiveToGateway): Promise<Did[]> {
      const reached: Did[] = [];
      const isDue = (did: Did) => !pauseFor(did);
      await forEachInParallel(atOnce, dids.filter(isDue), async (did) => {
        if (await deliver(did, text, handOver)) reached.push(did);
      });
      return reached;
    },

    /** The time in ms until one of these people can be tried again. */
    pauseFor: (dids: readonly Did[]): number => Math.max(1_000, Math.min(...dids.map(pauseFor))),

    /** Lets these people be tried again at once, after news of them or a new connection. Returns true if one of them had to wait. */
    tryAgain: (dids: readonly Did[] = [...failures.keys()]): boolean =>
      dids.filter((did) => failures.delete(normalizeDid(did))).length > 0,
  };
}
export type BulkSender = ReturnType<typeof createBulkSender>;
