/**
 * Hands texts to single members: keys, invitations, requests. They travel like messages between two people. Whoever cannot be
 * reached is tried again with growing pauses, and never given up.
 */
import type { Did } from '../../foundation/records';
import { outboxBackoffMs } from '../../messaging/sending/messageOutbox';
import { isConnected } from '../../messaging/session';
import type { GroupDeps } from '../createGroups';

/** The keys of people are looked up one by one, and some of those lookups take long. */
const AT_ONCE = 12;

export function createPostman({ store, services }: Pick<GroupDeps, 'store' | 'services'>) {
  /** Whom the last attempts did not reach. */
  const failures = new Map<Did, { attempts: number; at: number }>();

  const isReady = () => isConnected(store.get(), services.session);

  function pauseFor(did: Did): number {
    const failure = failures.get(did);
    return failure ? Math.max(0, failure.at + outboxBackoffMs(failure.attempts) - performance.now()) : 0;
  }

  async function deliver(did: Did, text: string, notify: boolean): Promise<boolean> {
    const { session } = services;
    if (!session || !isReady()) return false;
    try {
      const envelope = { ...(await session.crypto.encrypt(did, text)), notify, service: true as const };
      if (await session.gateway.deliverEnvelope(envelope)) return failures.delete(did) || true;
    } catch (error) {
      console.warn('[Groups] not handed over yet', did, error);
    }
    if (isReady()) failures.set(did, { attempts: (failures.get(did)?.attempts ?? 0) + 1, at: performance.now() });
    return false;
  }

  return {
    isReady,

    /** Answers who got it. Those who could not be reached a moment ago are left out. */
    async deliverToEach(dids: readonly Did[], text: string, notify = false): Promise<Did[]> {
      const waiting = dids.filter((did) => !pauseFor(did));
      const reached: Did[] = [];
      const deliverNext = async () => {
        for (let did = waiting.shift(); did; did = waiting.shift())
          if (await deliver(did, text, notify)) reached.push(did);
      };
      await Promise.all(Array.from({ length: AT_ONCE }, deliverNext));
      return reached;
    },

    /** Until one of them can be tried again. */
    pauseFor: (dids: readonly Did[]): number => Math.max(1_000, Math.min(...dids.map(pauseFor))),

    /** After a login everybody can be tried. */
    beginAnew: (): void => failures.clear(),
  };
}
export type Postman = ReturnType<typeof createPostman>;
