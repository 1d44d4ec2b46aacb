import type { Did } from '../foundation/records';
import type { InboundDelivery } from '../gateway/wire';

/** Where something came from, and when: ages are judged by the gateway's time, since mail may have waited. */
export type Arrival = {
  readonly delivery: InboundDelivery;
  /** Normalised. */
  readonly senderDid: Did;
  /** Another device of this account. */
  readonly fromMe: boolean;
  /** When the gateway accepted it. */
  readonly relayedAt: number;
};
