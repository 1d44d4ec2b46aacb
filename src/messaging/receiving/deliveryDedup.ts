/** The ids of the last deliveries, so that each is dealt with once. Only those whose effect is stored outlive the page. */
import { keptName } from '../../crypto/keptName';
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { readFields, readFilledText, readGroupId, readList, readText } from '../../foundation/readers';
import type { InboundDelivery } from '../../gateway/wire';

export const DELIVERY_DEDUP_KEY: LocalKey = 'halvex_delivery_dedup_v2';
export const DELIVERY_DEDUP_CAPACITY = 1000;

/** That of a group's message lies with its ciphertext. */
export function envelopeIdOf({ envelope }: InboundDelivery): string {
  const fields = readFields(envelope);
  return readText(fields?.id) || readText(readFields(fields?.sk)?.id) || '';
}

/** Senders choose the ids, and everybody in a group sees those of the others: none counts without who brought it. */
export function envelopeKeyOf(delivery: InboundDelivery): string {
  const id = envelopeIdOf(delivery);
  return id && `${delivery.envelope.sender_did} ${id}`;
}

/** The gateway's own name for it. What came by another way has none, and may not pass for something that the gateway brings. */
export const deliveryIdOf = (delivery: InboundDelivery): string =>
  delivery.delivery_id?.trim() || envelopeKeyOf(delivery);

/** By which the crypto worker keeps its text. */
export function keptNameOf(delivery: InboundDelivery): string | undefined {
  const { sender_did, sk, type } = delivery.envelope;
  const id = envelopeIdOf(delivery);
  const group = type === 'GROUP_FANOUT' ? readGroupId(readFields(sk)?.group_id) : null;
  return id ? keptName(id, sender_did, group) : undefined;
}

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
