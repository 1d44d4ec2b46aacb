/**
 * What could not be taken at first: the disk had no room for a moment, or the device fell asleep in the middle. It is tried again
 * here, with growing pauses. When that fails too, the connection is opened anew, and the gateway brings whatever was not reported
 * as saved; each time later, since some of it may never work.
 */
import type { Store } from '../../foundation/app';
import type { Arrival } from '../arrival';
import type { Session } from '../session';
import { deliveryIdOf } from './deliveryDedup';

/** What the same person sent later waits as long. */
const PAUSES_MS = [300, 700, 1_500, 3_000, 6_000];
const [FIRST_REOPENING_MS, LAST_REOPENING_MS] = [60_000, 3_600_000];

export type SecondTriesDeps = {
  store: Store;
  services: {
    session: { gateway: Pick<Session['gateway'], 'isReady' | 'forceReconnect'> } | null;
  };
};

export function createSecondTries({ store, services }: SecondTriesDeps) {
  const givenUp = new Set<string>();
  let reopeningMs = 0;
  let reopening: ReturnType<typeof setTimeout> | undefined;

  return {
    /** Settles as the last attempt does. `mayPass` tells the failures that a later one could avoid. */
    async patiently<T>(attempt: () => Promise<T>, mayPass: (error: unknown) => boolean = () => true): Promise<T> {
      const { session } = services;
      for (const pauseMs of PAUSES_MS) {
        try {
          return await attempt();
        } catch (error) {
          // A new leading tab is given it as well.
          if (!mayPass(error) || services.session !== session || !store.get().isCryptoLeader) throw error;
          console.warn('[InboundDispatcher] trying again', error);
        }
        await new Promise((done) => setTimeout(done, pauseMs));
      }
      return attempt();
    },

    bringAgain({ delivery }: Arrival): void {
      givenUp.add(deliveryIdOf(delivery));
      if (reopening) return;
      reopening = setTimeout(() => {
        reopening = undefined;
        // Otherwise the next login is near.
        if (services.session?.gateway.isReady()) services.session.gateway.forceReconnect();
      }, reopeningMs);
      reopeningMs = Math.min(Math.max(2 * reopeningMs, FIRST_REOPENING_MS), LAST_REOPENING_MS);
    },

    settle({ delivery }: Arrival): void {
      if (givenUp.delete(deliveryIdOf(delivery)) && !givenUp.size) reopeningMs = 0;
    },
  };
}
