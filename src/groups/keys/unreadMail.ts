/**
 * Mail of groups that stays at the gateway until it takes effect here, because the user may lose this device before that. Each login brings
 * all of it again. Without a limit, a member could fill the mailbox with what nobody can decrypt, and keep out what others write.
 */
import type { Did } from '../../foundation/records';
import type { Arrival } from '../../messaging/arrival';

const MOST_BYTES = 2_000_000;
/** Gateways limit the number of envelopes in a mailbox, too. */
const LEAST_BYTES = 1_000;

type Letters = { size: number; all: { deliveryId: string; size: number }[] };

/**
 * `release` is told which delivery the gateway need not keep any longer. Where a text is lost by that, the next device finds a gap, and asks
 * its writer for it.
 */
export function createUnreadMail(release: (deliveryId: string) => void) {
  /** Since the login. */
  const bySender = new Map<Did, Letters>();
  let total = 0;

  /** The sender who has the most there loses their oldest envelope. */
  function dropOne() {
    const [most] = [...bySender.values()].sort((a, b) => b.size - a.size);
    const { deliveryId, size } = most!.all.shift()!;
    most!.size -= size;
    total -= size;
    release(deliveryId);
  }

  return {
    add({ senderDid, delivery }: Pick<Arrival, 'senderDid' | 'delivery'>): void {
      const deliveryId = delivery.delivery_id;
      if (!deliveryId) return;
      const size = Math.max(LEAST_BYTES, JSON.stringify(delivery.envelope).length);
      const theirs = bySender.get(senderDid) ?? { size: 0, all: [] };
      bySender.set(senderDid, theirs);
      theirs.all.push({ deliveryId, size });
      theirs.size += size;
      total += size;
      while (total > MOST_BYTES) dropOne();
    },
    beginAnew(): void {
      bySender.clear();
      total = 0;
    },
  };
}
