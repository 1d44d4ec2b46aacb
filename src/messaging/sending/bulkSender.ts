/**
 * Sends a text to many people, encrypted for each of them. If somebody cannot be reached, later calls try again, with longer and longer
 * pauses, and never give up.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { forEachInParallel } from '../../foundation/forEachInParallel';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { isConnected, type Session } from '../session';

/** The longest pause between two attempts to reach one person. It is long, because the person's account may no longer exist. */
const MAX_BULK_SEND_RETRY_DELAY_PER_RECIPIENT_MS = 600_000;

type Gateway = Pick<Session['gateway'], 'isReady' | 'sendEnvelopeAndWait' | 'sendFanoutAndWait'>;
type Deps = {
  store: Store;
  services: { session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: Gateway } | null };
  /** The name of the service that uses this sender, such as "Moments". Warnings in the console begin with it. */
  sender: string;
  /**
   * For how many people a text is encrypted and sent at the same time. One after the other would be slow, because looking up a person's
   * keys can take long.
   */
  maxParallel: number;
};

/** A function that sends an envelope to the gateway, after it has added fields that say what the envelope is for. */
export type GiveToGateway = (gateway: Gateway, envelope: CipherEnvelope) => Promise<Accepted>;

export function createBulkSender({ store, services, sender, maxParallel: atOnce }: Deps) {
  /** People who could not be reached by the last attempts, and when to try again. */
  const failures = new Map<Did, { attempts: number; until: number }>();

  const isReady = () => isConnected(store.get(), services.session);
  const pauseFor = (did: Did) => Math.max(0, (failures.get(did)?.until ?? 0) - performance.now());

  async function sendTo(did: Did, text: string, giveToGateway: GiveToGateway): Promise<boolean> {
    const { session } = services;
    if (!session || !isReady()) return false;
    try {
      if (await giveToGateway(session.gateway, await session.crypto.encrypt(did, text, undefined, undefined, true))) {
        failures.delete(did);
        return true;
      }
    } catch (error) {
      console.warn(`[${sender}] not handed over yet`, did, error);
    }
    // If there is no connection any more, the person may be reachable, so this does not count as a failed attempt.
    if (!isReady()) return false;
    const attempts = (failures.get(did)?.attempts ?? 0) + 1;
    failures.set(did, {
      attempts,
      until: performance.now() + Math.min(MAX_BULK_SEND_RETRY_DELAY_PER_RECIPIENT_MS, 1_000 * 1.8 ** (attempts - 1)),
    });
    return false;
  }

  return {
    isReady,

    /** Sends the text, and returns the people to whom it was sent. Skips people whose pause after a failed attempt is not over yet. */
    async sendToEach(dids: readonly Did[], text: string, giveToGateway: GiveToGateway): Promise<Did[]> {
      const reached: Did[] = [];
      const isDue = (did: Did) => !pauseFor(did);
      await forEachInParallel(atOnce, dids.filter(isDue), async (did) => {
        if (await sendTo(did, text, giveToGateway)) reached.push(did);
      });
      return reached;
    },

    /** Returns in how many milliseconds the next attempt to reach one of these people may begin. */
    pauseFor: (dids: readonly Did[]): number => Math.max(1_000, Math.min(...dids.map(pauseFor))),

    /**
     * Lets `sendToEach` try these people again immediately, because they have sent something or there is a new connection. Returns true
     * if any of them had to wait after a failed attempt.
     */
    tryAgain: (dids: readonly Did[] = [...failures.keys()]): boolean =>
      dids.filter((did) => failures.delete(normalizeDid(did))).length > 0,
  };
}
export type BulkSender = ReturnType<typeof createBulkSender>;
