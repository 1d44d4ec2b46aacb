/**
 * Mail of groups that stays at the gateway until it takes effect here, because the user may lose this device before that. Each login brings
 * all of it again. Without a limit, a member could fill the mailbox with what nobody can decrypt, and keep out what others write.
 */
import type { Did } from '../../foundation/records';
import { withinShare } from '../../foundation/withinShare';
import type { Arrival } from '../../messaging/arrival';

const MOST_BYTES = 2_000_000;
/** Gateways limit the number of envelopes in a mailbox, too. */
const LEAST_BYTES = 1_000;
/** So much is left when there was too much: each look at the shares goes through all. */
const LEFT_BYTES = 1_800_000;

type Letter = { senderDid: Did; deliveryId: string; size: number };
const shares = { ownerOf: ({ senderDid }: Letter) => senderDid, sizeOf: ({ size }: Letter) => size };

/**
 * `release` is told which deliveries the gateway need not keep any longer. Where a text is lost by that, the next device finds a gap, and asks
 * its writer for it.
 */
export function createUnreadMail(release: (deliveryIds: string[]) => void) {
  /** Since the login. */
  let letters: Letter[] = [];
  let bytes = 0;

  return {
    add({ senderDid, delivery }: Pick<Arrival, 'senderDid' | 'delivery'>): void {
      const { delivery_id: deliveryId, envelope } = delivery;
      if (!deliveryId) return;
      const size = Math.max(LEAST_BYTES, JSON.stringify(envelope).length);
      letters.push({ senderDid, deliveryId, size });
      bytes += size;
      if (bytes <= MOST_BYTES) return;
      const kept = new Set(withinShare(letters, LEFT_BYTES, shares));
      release(letters.flatMap((letter) => (kept.has(letter) ? [] : letter.deliveryId)));
      letters = [...kept];
      bytes = letters.reduce((sum, letter) => sum + letter.size, 0);
    },

    beginAnew(): void {
      letters = [];
      bytes = 0;
    },
  };
}
