/**
 * Limits the envelopes that stay at the gateway because this device cannot decrypt them: another device of the user may have the keys,
 * or the keys may still arrive. Each login brings all of them again. Without a limit, a friend or a member of a group could fill the
 * mailbox with envelopes that nobody can decrypt, and the gateway would refuse messages of other people.
 */
import type { Did } from '../../foundation/records';
import { trimLargestShares } from '../../foundation/trimLargestShares';
import type { InboundDelivery } from '../../gateway/wire';
import type { Standing } from '../contacts/standing';

const MAX_BYTES_OF_UNDECRYPTABLE_ENVELOPES_KEPT_AT_GATEWAY = 2_000_000;
/** Smaller envelopes count as this many bytes, because gateways also limit the number of envelopes. */
const MIN_BYTES_COUNTED_PER_UNDECRYPTABLE_ENVELOPE = 1_000;
/**
 * When the undecrypted envelopes exceed the limit, the gateway may delete some of them, until this many bytes are left. That is well below
 * the limit, so that the next clean-up, which is slow, is not needed soon.
 */
const BYTES_OF_UNDECRYPTABLE_ENVELOPES_AFTER_CLEANUP_AT_GATEWAY = 1_800_000;

/**
 * The sender or group of senders whose quota an undecrypted envelope uses up. Each friend has a separate quota. All members of shared
 * groups have one together, all strangers have another one, and all blocked people a third, because anybody can create more accounts.
 */
type Owner = Did | Standing;
type Entry = { owner: Owner; deliveryId: string; size: number; isService: boolean };
const shares = { ownerOf: ({ owner }: Entry) => owner, sizeOf: ({ size }: Entry) => size };

/**
 * `release` is called with the deliveries that the gateway may delete. If a message is lost by that, the device that could have decrypted
 * it notices that it is missing, and asks the writer's app to send it again.
 */
export function createUndecryptedEnvelopes(release: (deliveryIds: string[]) => void) {
  /** The envelopes that this device could not decrypt since the last login. */
  let entries: Entry[] = [];
  let bytes = 0;

  return {
    add(owner: Owner, { delivery_id: deliveryId, envelope }: InboundDelivery): void {
      if (!deliveryId) return;
      const size = Math.max(MIN_BYTES_COUNTED_PER_UNDECRYPTABLE_ENVELOPE, JSON.stringify(envelope).length);
      entries.push({ owner, deliveryId, size, isService: envelope.service === true });
      bytes += size;
      if (bytes <= MAX_BYTES_OF_UNDECRYPTABLE_ENVELOPES_KEPT_AT_GATEWAY) return;
      // Let the gateway delete messages first, and signals last: a lost message is noticed and sent again, but a lost unsending or edit is
      // not.
      const inOrder = entries.toSorted((a, b) => Number(a.isService) - Number(b.isService));
      const kept = new Set(
        trimLargestShares(inOrder, BYTES_OF_UNDECRYPTABLE_ENVELOPES_AFTER_CLEANUP_AT_GATEWAY, shares),
      );
      release(entries.flatMap((entry) => (kept.has(entry) ? [] : entry.deliveryId)));
      entries = [...kept];
      bytes = entries.reduce((sum, entry) => sum + entry.size, 0);
    },

    beginAnew(): void {
      entries = [];
      bytes = 0;
    },
  };
}

export type UndecryptedEnvelopes = ReturnType<typeof createUndecryptedEnvelopes>;

declare module '../../foundation/app' {
  interface Services {
    /** Limits the undecrypted envelopes that were sent to this user alone. For messages to groups, there is a separate limit. */
    undecryptedEnvelopes: UndecryptedEnvelopes;
  }
}
