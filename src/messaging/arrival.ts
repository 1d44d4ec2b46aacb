import type { Did, Time } from '../foundation/records';
import type { InboundDelivery } from '../gateway/wire';

/** Where something came from, and when: ages are judged by the gateway's time, since mail may have waited. */
export type Arrival = {
  readonly delivery: InboundDelivery;
  /** Normalised. */
  readonly senderDid: Did;
  /** Where it belongs: the sender's thread, or that of a group. */
  readonly threadDid: Did;
  /** Another device of this account. */
  readonly fromMe: boolean;
  /** When the gateway accepted it. */
  readonly relayedAt: Time;
};
