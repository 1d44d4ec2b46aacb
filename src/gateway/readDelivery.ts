/** Mail as it comes: from the gateway, by push while the app was closed, or over a direct link. */
import { readFields, readText, readTime } from '../foundation/readers';
import type { Time } from '../foundation/records';
import type { InboundDelivery, RelayEnvelope } from './wire';

/**
 * Null for what is no mail at all. An envelope that names no kind or no sender has empty ones: whoever sorts the mail drops it, and tells
 * the gateway so. The other fields are read by those who need them.
 */
export function readDelivery(value: unknown, now: Time = 0): InboundDelivery | null {
  const delivery = readFields(value);
  // The envelope alone will do.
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
