/**
 * Hands texts to single members: keys, invitations, requests. They travel like messages between two people. Whoever cannot be
 * reached is tried again with growing pauses, and never given up.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { isConnected } from '../../messaging/session';
import type { GroupDeps } from '../createGroups';

/** The keys of people are looked up one by one, and some of those lookups take long. */
const AT_ONCE = 12;
/** Some accounts are gone for good. */
const LONGEST_PAUSE_MS = 600_000;

export function createPostman({ store, services }: Pick<GroupDeps, 'store' | 'services'>) {
  /** Whom the last attempts did not reach. */
  const failures = new Map<Did, { attempts: number; until: number }>();

  const isReady = () => isConnected(store.get(), services.session);
  const pauseFor = (did: Did) => Math.max(0, (failures.get(did)?.until ?? 0) - performance.now());

  async function deliver(did: Did, text: string, group_id?: GroupId): Promise<boolean> {
    const { session } = services;
    if (!session || !isReady()) return false;
    try {
      const wakes = group_id ? { notify: true, group_id } : { notify: false };
      const envelope = { ...(await session.crypto.encrypt(did, text)), ...wakes, service: true as const };
      if (await session.gateway.deliverEnvelope(envelope)) {
        failures.delete(did);
        return true;
      }
    } catch (error) {
      console.warn('[Groups] not handed over yet', did, error);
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

    /** Answers who got it. Those who could not be reached a moment ago are left out. It wakes people for `groupId` alone. */
    async deliverToEach(dids: readonly Did[], text: string, groupId?: GroupId): Promise<Did[]> {
      const waiting = dids.filter((did) => !pauseFor(did));
      const reached: Did[] = [];
      const deliverNext = async () => {
        for (let did = waiting.shift(); did; did = waiting.shift())
          if (await deliver(did, text, groupId)) reached.push(did);
      };
      await Promise.all(Array.from({ length: AT_ONCE }, deliverNext));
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
