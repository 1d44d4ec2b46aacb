/** The ids of the last deliveries, so that each is dealt with once. Only those whose effect is stored outlive the page. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { readFields, readFilledText, readList, readText } from '../../foundation/readers';
import type { InboundDelivery } from '../../gateway/wire';

export const DELIVERY_DEDUP_KEY: LocalKey = 'halvex_delivery_dedup_v2';
export const DELIVERY_DEDUP_CAPACITY = 1000;

/** Empty when there is nothing to know it by. */
export const deliveryIdOf = ({ envelope, delivery_id }: InboundDelivery): string =>
  (delivery_id ?? readText(readFields(envelope)?.id) ?? '').trim();

export function createDeliveryDedup() {
  /** Id to whether its effect is stored, oldest first. */
  const seen = new Map<string, boolean>();

  function load() {
    if (seen.size) return;
    const ids = readList(readLocalJson(DELIVERY_DEDUP_KEY), DELIVERY_DEDUP_CAPACITY, (id) => readFilledText(id)) ?? [];
    for (const id of ids) seen.set(id, true);
  }

  return {
    /** True for one that was seen before. */
    checkAndRecordDelivery(delivery: InboundDelivery): boolean {
      load();
      const id = deliveryIdOf(delivery);
      if (!id) return false;
      if (seen.has(id)) return true;
      seen.set(id, false);
      if (seen.size > DELIVERY_DEDUP_CAPACITY) seen.delete(seen.keys().next().value!);
      return false;
    },

    forgetDelivery: (delivery: InboundDelivery): void => void seen.delete(deliveryIdOf(delivery)),

    /** One write for as many as there are. */
    keepDeliveries(deliveries: readonly InboundDelivery[]): void {
      for (const id of deliveries.map(deliveryIdOf)) if (seen.has(id)) seen.set(id, true);
      writeLocalJson(
        DELIVERY_DEDUP_KEY,
        [...seen].filter(([, isStored]) => isStored).map(([id]) => id),
      );
    },
  };
}
