/** Queues of envelopes that wait to be stored. Envelopes of one sender keep their order. */
import type { Did } from '../../../src/foundation/records';
import { createFairQueue } from '../../fairQueue';
import type { Query } from '../../store/store';
import { friendsAmong } from './mailFacts';

type Waiting = { sender: Did; recipients: readonly Did[] };
export type EnvelopeQueue<T extends Waiting> = {
  add(envelope: T): void;
  /** Runs before the next envelopes are taken. */
  arrange?(): Promise<void>;
  take(): T | undefined;
};

/** Senders take turns, so that nobody waits for the flood of another one. */
export function createEnvelopeQueue<T extends Waiting>(): EnvelopeQueue<T> {
  const { add, take } = createFairQueue<T>();
  return { add: (envelope) => add(envelope.sender, envelope), take };
}

/** For how many deliveries the gateway looks up in one query whether the sender is a friend. */
const MAX_DELIVERIES_PER_LOOKUP = 3_000;

/**
 * Friends and strangers take turns. Accounts cost nothing, so otherwise friends could wait for any number of strangers. The two are never
 * stored together, because envelopes of strangers take longer.
 *
 * `divide` makes several envelopes of one, each for some of its recipients. This is needed if the sender is a friend of only some
 * recipients: the others must not get this envelope before an earlier one that still waits among those of strangers.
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
    for (let deliveries = 0; deliveries < MAX_DELIVERIES_PER_LOOKUP; deliveries += asked.at(-1)!.recipients.length) {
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
