/**
 * From a delivery's arrival to the moment at which nobody has to keep it any longer. The gateway and the crypto worker do so
 * until its effect is stored here; what failed is forgotten, and taken again when the gateway sends it with the next login.
 */
import type { InboundDelivery } from '../../gateway/wire';
import { perFrame } from '../perFrame';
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
  /** Being dealt with, each with the repeats that came meanwhile. */
  const underWay = new Map<string, InboundDelivery[]>();
  const keyOf = (delivery: InboundDelivery) => envelopeKeyOf(delivery) || deliveryIdOf(delivery);

  function take(delivery: InboundDelivery): InboundDelivery[] {
    const all = underWay.get(keyOf(delivery)) ?? [delivery];
    underWay.delete(keyOf(delivery));
    return all;
  }

  const confirm = perFrame<InboundDelivery>((stored) => {
    dedup.keepDeliveries(stored);
    const { session } = services;
    session?.gateway.confirmSaved(stored.flatMap(({ delivery_id }) => delivery_id ?? []));
    session?.crypto.confirmSaved(stored.flatMap((delivery) => keptNameOf(delivery) ?? [])).catch(() => undefined);
  });

  return {
    /** False for a repeat, and for a call signal that comes too late. */
    admit(delivery: InboundDelivery): boolean {
      const isNew =
        !dedup.checkAndRecordDelivery(delivery) &&
        guard.checkEnvelope(delivery.envelope, delivery.delivery_id).accepted;
      const first = underWay.get(keyOf(delivery));
      if (isNew) underWay.set(keyOf(delivery), [delivery]);
      else if (first) first.push(delivery);
      else confirm.add(delivery);
      return isNew;
    },

    /** Their effect stands in the state, or they have none. */
    settle(deliveries: readonly InboundDelivery[]): void {
      services.stateSaver.onSaved(() => {
        for (const delivery of deliveries) for (const copy of take(delivery)) confirm.add(copy);
      });
    },

    forget(delivery: InboundDelivery): void {
      for (const copy of take(delivery)) {
        dedup.forgetDelivery(copy);
        guard.forgetEnvelope(copy.envelope, copy.delivery_id);
      }
    },
  };
}
