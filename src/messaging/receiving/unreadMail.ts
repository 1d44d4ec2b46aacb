/**
 * Mail that stays at the gateway because this device cannot read it yet: another device of the user may have the keys, or the keys may still
 * come. Each login brings all of it again. Without a limit, a friend or a member of a group could fill the mailbox with what nobody can
 * decrypt, and the gateway would refuse what others write.
 */
import type { Did } from '../../foundation/records';
import { withinShare } from '../../foundation/withinShare';
import type { InboundDelivery } from '../../gateway/wire';
import type { Standing } from '../contacts/standing';

const MOST_BYTES = 2_000_000;
/** Gateways limit the number of envelopes in a mailbox, too. */
const LEAST_BYTES = 1_000;
/** So much is left when there was too much: each look at the shares goes through all. */
const LEFT_BYTES = 1_800_000;

/** A sender, or all senders who have one share together because anybody can invent more of them. */
type Owner = Did | Standing;
type Letter = { owner: Owner; deliveryId: string; size: number; isService: boolean };
const shares = { ownerOf: ({ owner }: Letter) => owner, sizeOf: ({ size }: Letter) => size };

/**
 * `release` is told which deliveries the gateway need not keep any longer. Where a text is lost by that, the device that could have read it
 * finds a gap, and asks its writer for the text.
 */
export function createUnreadMail(release: (deliveryIds: string[]) => void) {
  /** Since the login. */
  let letters: Letter[] = [];
  let bytes = 0;

  return {
    add(owner: Owner, { delivery_id: deliveryId, envelope }: InboundDelivery): void {
      if (!deliveryId) return;
      const size = Math.max(LEAST_BYTES, JSON.stringify(envelope).length);
      letters.push({ owner, deliveryId, size, isService: envelope.service === true });
      bytes += size;
      if (bytes <= MOST_BYTES) return;
      // Texts are given up first, because nobody asks for an unsending or edit that was lost.
      const inOrder = letters.toSorted((a, b) => Number(a.isService) - Number(b.isService));
      const kept = new Set(withinShare(inOrder, LEFT_BYTES, shares));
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

export type UnreadMail = ReturnType<typeof createUnreadMail>;

declare module '../../foundation/app' {
  interface Services {
    /** What was sent to the user alone. Groups have a limit of their own. */
    unreadMail: UnreadMail;
  }
}
