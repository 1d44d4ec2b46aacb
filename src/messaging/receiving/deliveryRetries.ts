/**
 * Retries deliveries that could not be processed, for example because the disk was full or the device fell asleep. If a delivery still
 * fails although others can be stored, it must be the cause itself: it is retried later and alone, and stays at the gateway. Otherwise
 * the app reconnects to the gateway, which then sends everything again that was not confirmed. The pause before each such reconnection is
 * longer than the last.
 */
import type { Store } from '../../foundation/app';
import type { Arrival } from '../arrival';
import type { Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { deliveryIdOf } from './deliveryDedup';
import type { DeliveryQueue } from './deliveryQueue';

/** The pauses between the attempts to process a delivery. Later deliveries of the same sender wait meanwhile. */
const PROCESS_INCOMING_DELIVERY_RETRY_DELAYS_MS = [300, 700, 1_500, 3_000, 6_000];
const [MIN_RECONNECT_DELAY_MS, MAX_RECONNECT_DELAY_MS] = [60_000, 3_600_000];

export type DeliveryRetriesDeps = {
  store: Store;
  services: {
    session: { gateway: Pick<Session['gateway'], 'isReady' | 'forceReconnect'> } | null;
    deliveryQueue: Pick<DeliveryQueue, 'isFailing' | 'setAside' | 'worked'>;
    stateSaver: Pick<StateSaver, 'onSaved'>;
  };
};

export function createDeliveryRetries({ store, services }: DeliveryRetriesDeps) {
  /** Deliveries that could not be processed. `canStore`: the disk has accepted a write since, so the disk is not the cause. */
  const failing = new Map<string, { canStore: boolean }>();
  const givenUp = new Set<string>();
  let reconnectDelayMs = 0;
  let reconnectTimer: ReturnType<typeof setTimeout> | undefined;

  function noteFailure(id: string) {
    if (failing.has(id)) return;
    const failure = { canStore: false };
    failing.set(id, failure);
    services.stateSaver.onSaved(() => {
      failure.canStore = true;
    });
  }

  return {
    /**
     * Calls `attempt` until it succeeds, a few times at most. Resolves or rejects like the last attempt. `isTemporary` says whether
     * another attempt could succeed after this error.
     */
    async withRetries<T>(
      { delivery }: Arrival,
      attempt: () => Promise<T>,
      isTemporary: (error: unknown) => boolean = () => true,
    ): Promise<T> {
      const { session } = services;
      const id = deliveryIdOf(delivery);
      for (const pauseMs of services.deliveryQueue.isFailing(id) ? [] : PROCESS_INCOMING_DELIVERY_RETRY_DELAYS_MS) {
        try {
          return await attempt();
        } catch (error) {
          // Stop if another tab has become the leading one, because the gateway sends the delivery to that tab as well.
          if (!isTemporary(error) || services.session !== session || !store.get().isCryptoLeader) throw error;
          console.warn('[InboundDispatcher] trying again', error);
          noteFailure(id);
        }
        await new Promise((done) => setTimeout(done, pauseMs));
      }
      return attempt();
    },

    /**
     * To be called when all attempts to process a delivery have failed. Returns true if the delivery itself is the cause and has to be
     * queued again. Otherwise the app will reconnect, and the gateway sends the delivery again.
     */
    giveUp({ delivery }: Arrival): boolean {
      const id = deliveryIdOf(delivery);
      const isAtFault =
        services.deliveryQueue.isFailing(id) || (failing.get(id)?.canStore === true && !store.get().isDiskFull);
      failing.delete(id);
      if (isAtFault) {
        services.deliveryQueue.setAside(id);
        return true;
      }
      givenUp.add(id);
      if (reconnectTimer) return false;
      reconnectTimer = setTimeout(() => {
        reconnectTimer = undefined;
        // Without a connection, there is nothing to do: the gateway sends the delivery again after the next login.
        if (services.session?.gateway.isReady()) services.session.gateway.forceReconnect();
      }, reconnectDelayMs);
      reconnectDelayMs = Math.min(Math.max(2 * reconnectDelayMs, MIN_RECONNECT_DELAY_MS), MAX_RECONNECT_DELAY_MS);
      return false;
    },

    noteSuccess({ delivery }: Arrival): void {
      const id = deliveryIdOf(delivery);
      failing.delete(id);
      services.deliveryQueue.worked(id);
      if (givenUp.delete(id) && !givenUp.size) reconnectDelayMs = 0;
    },
  };
}
