import type { Did, Time } from '../foundation/records';
import type { InboundDelivery } from '../gateway/wire';

/**
 * A received message or signal, with its sender and the time at which the gateway accepted it. Its age is counted from that time, because
 * it may have waited in the mailbox.
 */
export type Arrival = {
  readonly delivery: InboundDelivery;
  /** The sender's normalised DID. */
  readonly senderDid: Did;
  /** The conversation to which the message or signal belongs: the one with the sender, or a group. */
  readonly threadDid: Did;
  /** True if another device of the same account sent this message or signal. */
  readonly fromMe: boolean;
  readonly relayedAt: Time;
};
