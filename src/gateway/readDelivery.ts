/** Reads deliveries from the gateway, from a push that came while the app was closed, or from a direct connection. */
import { readFields, readText, readTime } from '../foundation/readers';
import type { Time } from '../foundation/records';
import type { InboundDelivery, RelayEnvelope } from './wire';

/**
 * Reads a delivery. Null if the value is not a delivery. If the envelope has no type or no sender, these fields are empty; the code that
 * sorts deliveries then drops the delivery and tells the gateway. Other fields are checked where they are used.
 */
export function readDelivery(value: unknown, now: Time = 0): InboundDelivery | null {
  const delivery = readFields(value);
  // Accept a bare envelope, too, without the fields that the gateway adds to a delivery.
  const envelope = readFields(delivery?.envelope) ?? delivery;
  if (!delivery || !envelope) return null;
  const { type, sender_did, recipient_did, id } = envelope;
  const names = { type: readText(type) ?? '', sender_did: readText(sender_did) ?? '', id: readText(id) };
  return {
    envelope: { ...envelope, ...names, recipient_did: readText(recipient_did) } as RelayEnvelope,
    relayed_at: readTime(delivery.relayed_at) ?? now,
    ...(delivery.is_doubted === true && { is_doubted: true }),
    delivery_id: readText(delivery.delivery_id),
  };
}
