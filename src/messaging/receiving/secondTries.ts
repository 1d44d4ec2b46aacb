/**
 * What could not be taken at first: the disk had no room for a moment, or the device fell asleep in the middle. It is tried again
 * here, with growing pauses. When that fails too, though others can be stored, the letter itself is at fault: it is set aside, and stays
 * at the gateway. Otherwise the connection is opened anew, and the gateway brings whatever was not reported as saved; each time later.
 */
import type { Store } from '../../foundation/app';
import type { Arrival } from '../arrival';
import type { Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { deliveryIdOf } from './deliveryDedup';
import type { MailLanes } from './mailLanes';

/** What the same person sent later waits as long. */
const PAUSES_MS = [300, 700, 1_500, 3_000, 6_000];
const [FIRST_REOPENING_MS, LAST_REOPENING_MS] = [60_000, 3_600_000];

export type SecondTriesDeps = {
  store: Store;
  services: {
    session: { gateway: Pick<Session['gateway'], 'isReady' | 'forceReconnect'> } | null;
    mailLanes: Pick<MailLanes, 'isHard' | 'setAside' | 'worked'>;
    stateSaver: Pick<StateSaver, 'onSaved'>;
  };
};

export function createSecondTries({ store, services }: SecondTriesDeps) {
  /** Those that failed, and whether anything was stored since. */
  const failing = new Map<string, { canStore: boolean }>();
  const givenUp = new Set<string>();
  let reopeningMs = 0;
  let reopening: ReturnType<typeof setTimeout> | undefined;

  function noteFailure(id: string) {
    if (failing.has(id)) return;
    const failure = { canStore: false };
    failing.set(id, failure);
    services.stateSaver.onSaved(() => {
      failure.canStore = true;
    });
  }

  return {
    /** Settles as the last attempt does. `mayPass` tells the failures that a later one could avoid. */
    async patiently<T>(
      { delivery }: Arrival,
      attempt: () => Promise<T>,
      mayPass: (error: unknown) => boolean = () => true,
    ): Promise<T> {
      const { session } = services;
      const id = deliveryIdOf(delivery);
      for (const pauseMs of services.mailLanes.isHard(id) ? [] : PAUSES_MS) {
        try {
          return await attempt();
        } catch (error) {
          // A new leading tab is given it as well.
          if (!mayPass(error) || services.session !== session || !store.get().isCryptoLeader) throw error;
          console.warn('[InboundDispatcher] trying again', error);
          noteFailure(id);
        }
        await new Promise((done) => setTimeout(done, pauseMs));
      }
      return attempt();
    },

    /** True when it is set aside, and to be taken once more from here. Otherwise the gateway brings it. */
    giveUp({ delivery }: Arrival): boolean {
      const id = deliveryIdOf(delivery);
      const isAtFault =
        services.mailLanes.isHard(id) || (failing.get(id)?.canStore === true && !store.get().isDiskFull);
      failing.delete(id);
      if (isAtFault) {
        services.mailLanes.setAside(id);
        return true;
      }
      givenUp.add(id);
      if (reopening) return false;
      reopening = setTimeout(() => {
        reopening = undefined;
        // Otherwise the next login is near.
        if (services.session?.gateway.isReady()) services.session.gateway.forceReconnect();
      }, reopeningMs);
      reopeningMs = Math.min(Math.max(2 * reopeningMs, FIRST_REOPENING_MS), LAST_REOPENING_MS);
      return false;
    },

    settle({ delivery }: Arrival): void {
      const id = deliveryIdOf(delivery);
      failing.delete(id);
      services.mailLanes.worked(id);
      if (givenUp.delete(id) && !givenUp.size) reopeningMs = 0;
    },
  };
}
