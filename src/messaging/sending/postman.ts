/**
 * Hands texts to many people, each encrypted for one of them, like a message. Whoever cannot be reached is tried again with growing
 * pauses, and never given up.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { fewAtOnce } from '../../foundation/fewAtOnce';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { isConnected, type Session } from '../session';

/** Some accounts are gone for good. */
const LONGEST_PAUSE_MS = 600_000;

type Gateway = Pick<Session['gateway'], 'isReady' | 'deliverEnvelope' | 'deliverFanout'>;
type Deps = {
  store: Store;
  services: { session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: Gateway } | null };
  /** Whose post it is, for the log. */
  sender: string;
  /** The keys of people are looked up one by one, some of those lookups take long, and other messages wait meanwhile. */
  atOnce: number;
};

/** Gives the envelope the fields that say what it is. */
export type HandOver = (gateway: Gateway, envelope: CipherEnvelope) => Promise<Accepted>;

export function createPostman({ store, services, sender, atOnce }: Deps) {
  /** Whom the last attempts did not reach. */
  const failures = new Map<Did, { attempts: number; until: number }>();

  const isReady = () => isConnected(store.get(), services.session);
  const pauseFor = (did: Did) => Math.max(0, (failures.get(did)?.until ?? 0) - performance.now());

  async function deliver(did: Did, text: string, handOver: HandOver): Promise<boolean> {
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
    // A lost connection is no fault of theirs.
    if (!isReady()) return false;
    const attempts = (failures.get(did)?.attempts ?? 0) + 1;
    failures.set(did, {
      attempts,
      until: performance.now() + Math.min(LONGEST_PAUSE_MS, 1_000 * 1.8 ** (attempts - 1)),
    });
    return false;
  }

  return {
    isReady,

    /** Answers who got it. Those who could not be reached a moment ago are left out. */
    async deliverToEach(dids: readonly Did[], text: string, handOver: HandOver): Promise<Did[]> {
      const reached: Did[] = [];
      const isDue = (did: Did) => !pauseFor(did);
      await fewAtOnce(atOnce, dids.filter(isDue), async (did) => {
        if (await deliver(did, text, handOver)) reached.push(did);
      });
      return reached;
    },

    /** Until one of them can be tried again. */
    pauseFor: (dids: readonly Did[]): number => Math.max(1_000, Math.min(...dids.map(pauseFor))),

    /** There is news for them, or from them, or a new connection. True when somebody had to wait. */
    tryAgain: (dids: readonly Did[] = [...failures.keys()]): boolean =>
      dids.filter((did) => failures.delete(normalizeDid(did))).length > 0,
  };
}
export type Postman = ReturnType<typeof createPostman>;
