/** Queues of envelopes that wait until the database can store them. Envelopes of one sender to the same person stay in order. */
import type { Did } from '../../../src/foundation/records';
import { createFairQueue } from '../../fairQueue';
import type { Query } from '../../store/store';
import { friendsAmong } from './mailFacts';

type Waiting = { sender: Did; recipients: readonly Did[] };
export type EnvelopeQueue<T extends Waiting> = {
  add(envelope: T): void;
  /** Called before each batch of envelopes is taken from the queue. Finds out which of the new envelopes are from friends. */
  arrange?(): Promise<void>;
  take(): T | undefined;
};

/** A queue in which senders take turns, so that a flood of one sender does not delay the envelopes of others. */
export function createEnvelopeQueue<T extends Waiting>(): EnvelopeQueue<T> {
  const { add, take } = createFairQueue<T>();
  return { add: (envelope) => add(envelope.sender, envelope), take };
}

/** One query looks up for at most this many recipients whether they have the sender of their envelope as a friend. */
const STOP_FILLING_FRIENDSHIP_QUERY_AT_RECIPIENTS = 3_000;

/**
 * A queue in which batches of envelopes from friends and batches from strangers take turns. Accounts cost nothing, so in a common queue,
 * friends could have to wait for any number of strangers. A batch never has both, because storing envelopes of strangers takes longer.
 *
 * A sender may be a friend of only some recipients. Then `divide` makes two envelopes, one for the friends and one for the others, which
 * waits among those of strangers. Otherwise the others could get it before an earlier envelope that still waits there.
 */
export function createFriendsFirstQueue<T extends Waiting>(
  query: Query,
  divide: (envelope: T, readers: Did[][]) => T[],
): EnvelopeQueue<T> {
  const unknown = createEnvelopeQueue<T>();
  const [friends, strangers] = [createFairQueue<T>(), createFairQueue<T>()];
  let asked: T[] = [];
  let current = strangers;
  const pairsOf = ({ sender, recipients }: T) => recipients.map((recipient) => `${sender} ${recipient}`);

  async function sort() {
    for (
      let deliveries = 0;
      deliveries < STOP_FILLING_FRIENDSHIP_QUERY_AT_RECIPIENTS;
      deliveries += asked.at(-1)!.recipients.length
    ) {
      const envelope = unknown.take();
      if (!envelope) break;
      asked.push(envelope);
    }
    if (!asked.length) return;
    const found = await friendsAmong(query, [...new Set(asked.flatMap(pairsOf))]);
    for (const envelope of asked) {
      const { sender, recipients } = envelope;
      const isFriend = (recipient: Did) => found.has(`${sender} ${recipient}`);
      const known = recipients.filter(isFriend);
      const isMixed = known.length > 0 && known.length < recipients.length;
      for (const part of isMixed ? divide(envelope, [known, recipients.filter((did) => !isFriend(did))]) : [envelope])
        (isFriend(part.recipients[0]!) ? friends : strangers).add(sender, part);
    }
    asked = [];
  }

  return {
    add: unknown.add,
    async arrange() {
      await sort();
      const others = current === friends ? strangers : friends;
      if (!others.isEmpty()) current = others;
    },
    take: () => current.take(),
  };
}
