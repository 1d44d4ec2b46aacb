/**
 * Follows each delivery until its effect is stored. Then the gateway and the crypto worker may delete their copies. A failed delivery is
 * forgotten, so that another attempt can process it.
 */
import type { InboundDelivery } from '../../gateway/wire';
import { batchPerScreenFrame } from '../batchPerScreenFrame';
import type { Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { createDeliveryDedup, deliveryIdOf, envelopeKeyOf, keptNameOf } from './deliveryDedup';
import { createReplayGuard } from './replayGuard';

export type DeliveryLedgerDeps = {
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'confirmSaved'>;
      gateway: Pick<Session['gateway'], 'confirmSaved'>;
    } | null;
    stateSaver: Pick<StateSaver, 'onSaved'>;
  };
  now(): number;
};

export function createDeliveryLedger({ services, now }: DeliveryLedgerDeps) {
  const dedup = createDeliveryDedup();
  const guard = createReplayGuard(now);
  /** Deliveries that are being processed, each with the duplicates that arrived meanwhile. */
  const inProgress = new Map<string, InboundDelivery[]>();
  const keyOf = (delivery: InboundDelivery) => envelopeKeyOf(delivery) || deliveryIdOf(delivery);

  function removeInProgress(delivery: InboundDelivery): InboundDelivery[] {
    const all = inProgress.get(keyOf(delivery)) ?? [delivery];
    inProgress.delete(keyOf(delivery));
    return all;
  }

  const toConfirm = batchPerScreenFrame<InboundDelivery>((stored) => {
    dedup.keepDeliveries(stored);
    const { session } = services;
    session?.gateway.confirmSaved(stored.flatMap(({ delivery_id }) => delivery_id ?? []));
    session?.crypto.confirmSaved(stored.flatMap((delivery) => keptNameOf(delivery) ?? [])).catch(() => undefined);
  });

  return {
    /**
     * To be called when a delivery arrives. Returns whether it has to be processed: false for a duplicate, and for a call signal that is
     * too old.
     */
    admit(delivery: InboundDelivery): boolean {
      const isNew =
        !dedup.checkAndRecordDelivery(delivery) &&
        guard.checkEnvelope(delivery.envelope, delivery.delivery_id).accepted;
      const first = inProgress.get(keyOf(delivery));
      if (isNew) inProgress.set(keyOf(delivery), [delivery]);
      else if (first) first.push(delivery);
      else toConfirm.add(delivery);
      return isNew;
    },

    /**
     * To be called when the effects of these deliveries are in the app's state. Once the state is saved, the deliveries are confirmed to
     * the gateway.
     */
    confirmOnceStored(deliveries: readonly InboundDelivery[]): void {
      services.stateSaver.onSaved(() => {
        for (const delivery of deliveries) for (const copy of removeInProgress(delivery)) toConfirm.add(copy);
      });
    },

    forget(delivery: InboundDelivery): void {
      for (const copy of removeInProgress(delivery)) {
        dedup.forgetDelivery(copy);
        guard.forgetEnvelope(copy.envelope, copy.delivery_id);
      }
    },
  };
}
