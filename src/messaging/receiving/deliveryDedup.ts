/**
 * Remembers the ids of the latest deliveries, so that each delivery is processed once. After a reload, only deliveries whose effect was
 * stored count as processed.
 */
import { unsavedMessageName } from '../../crypto/unsavedMessageName';
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { readFields, readFilledText, readGroupId, readList, readText } from '../../foundation/readers';
import type { InboundDelivery } from '../../gateway/wire';

export const DELIVERY_DEDUP_KEY: LocalKey = 'halvex_delivery_dedup_v2';
export const MAX_REMEMBERED_IDS_OF_RECEIVED_DELIVERIES = 1000;

/** Returns the id that the sender gave the envelope. In a message to a group, the field `sk` contains both the ciphertext and this id. */
export function envelopeIdOf({ envelope }: InboundDelivery): string {
  const fields = readFields(envelope);
  return readText(fields?.id) || readText(readFields(fields?.sk)?.id) || '';
}

/**
 * Identifies an envelope by its sender and its id. The id alone is not enough: senders choose the ids themselves, so somebody could reuse
 * an id that they saw in a group.
 */
export function envelopeKeyOf(delivery: InboundDelivery): string {
  const id = envelopeIdOf(delivery);
  return id && `${delivery.envelope.sender_did} ${id}`;
}

/**
 * The id that the gateway gave a delivery. An envelope that came over a direct connection has no such id, and is identified by its sender
 * and its own id instead. So it cannot be mistaken for a delivery from the gateway.
 */
export const deliveryIdOf = (delivery: InboundDelivery): string =>
  delivery.delivery_id?.trim() || envelopeKeyOf(delivery);

/** The name under which the crypto worker keeps the decrypted text of this delivery until the app has stored it. */
export function keptNameOf(delivery: InboundDelivery): string | undefined {
  const { sender_did, sk, type } = delivery.envelope;
  const id = envelopeIdOf(delivery);
  const group = type === 'GROUP_FANOUT' ? readGroupId(readFields(sk)?.group_id) : null;
  return id ? unsavedMessageName(id, sender_did, group) : undefined;
}

export function createDeliveryDedup() {
  /** The ids of the latest deliveries, oldest first. For each id: whether the delivery's effect is stored. */
  const seen = new Map<string, boolean>();

  function load() {
    if (seen.size) return;
    const ids =
      readList(readLocalJson(DELIVERY_DEDUP_KEY), MAX_REMEMBERED_IDS_OF_RECEIVED_DELIVERIES, (id) =>
        readFilledText(id),
      ) ?? [];
    for (const id of ids) seen.set(id, true);
  }

  return {
    /** Returns true if the delivery has arrived before. If not, remembers it. */
    checkAndRecordDelivery(delivery: InboundDelivery): boolean {
      load();
      const id = deliveryIdOf(delivery);
      if (!id) return false;
      if (seen.has(id)) return true;
      seen.set(id, false);
      if (seen.size > MAX_REMEMBERED_IDS_OF_RECEIVED_DELIVERIES) seen.delete(seen.keys().next().value!);
      return false;
    },

    forgetDelivery: (delivery: InboundDelivery): void => void seen.delete(deliveryIdOf(delivery)),

    /** Marks deliveries as stored, with one write for all of them. */
    keepDeliveries(deliveries: readonly InboundDelivery[]): void {
      for (const id of deliveries.map(deliveryIdOf)) if (seen.has(id)) seen.set(id, true);
      writeLocalJson(
        DELIVERY_DEDUP_KEY,
        [...seen].filter(([, isStored]) => isStored).map(([id]) => id),
      );
    },
  };
}
