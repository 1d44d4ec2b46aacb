/** The order in which letters are filed that came while others were. Those of one sender stay in theirs. */
import type { Did } from '../../../src/foundation/records';
import { createLanes } from '../../lanes';
import type { Query } from '../../store/store';
import { friendsAmong } from './mailFacts';

type Waiting = { sender: Did; recipients: readonly Did[] };
export type WaitingLetters<T extends Waiting> = {
  add(letter: T): void;
  /** Before the next ones are taken. */
  arrange?(): Promise<void>;
  take(): T | undefined;
};

/** Senders take turns: nobody waits for the flood of another one. */
export function createWaitingLetters<T extends Waiting>(): WaitingLetters<T> {
  const { add, take } = createLanes<T>();
  return { add: (letter) => add(letter.sender, letter), take };
}

/** Deliveries whose sender is looked up at once. */
const MOST_ASKED = 3_000;

/**
 * Accounts cost nothing, so all strangers together have every other turn: no friend waits for them, however many they are. Nor are letters
 * of both filed together, since it is the strangers who take long. `divide` makes one letter several, each for some of its readers: what
 * is for a group must not overtake what a stranger in it was sent before.
 */
export function createFriendsFirst<T extends Waiting>(
  query: Query,
  divide: (letter: T, readers: Did[][]) => T[],
): WaitingLetters<T> {
  const unknown = createWaitingLetters<T>();
  const [friends, strangers] = [createLanes<T>(), createLanes<T>()];
  let asked: T[] = [];
  let current = strangers;
  const pairsOf = ({ sender, recipients }: T) => recipients.map((recipient) => `${sender} ${recipient}`);

  async function sort() {
    for (let deliveries = 0; deliveries < MOST_ASKED; deliveries += asked.at(-1)!.recipients.length) {
      const letter = unknown.take();
      if (!letter) break;
      asked.push(letter);
    }
    if (!asked.length) return;
    const found = await friendsAmong(query, [...new Set(asked.flatMap(pairsOf))]);
    for (const letter of asked) {
      const { sender, recipients } = letter;
      const isFriend = (recipient: Did) => found.has(`${sender} ${recipient}`);
      const known = recipients.filter(isFriend);
      const isMixed = known.length > 0 && known.length < recipients.length;
      for (const part of isMixed ? divide(letter, [known, recipients.filter((did) => !isFriend(did))]) : [letter])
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
