/** The order in which letters are filed that came while others were. Those of one sender stay in theirs. */
import type { Did } from '../../../src/foundation/records';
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
  const bySender = new Map<Did, T[]>();
  // It also comes to those who were added since, so it has ended only when nobody is left.
  let turns = bySender.entries();
  return {
    add(letter) {
      const theirs = bySender.get(letter.sender);
      if (theirs) theirs.push(letter);
      else bySender.set(letter.sender, [letter]);
    },
    take() {
      let turn = turns.next();
      if (turn.done) {
        turns = bySender.entries();
        turn = turns.next();
      }
      if (turn.done) return undefined;
      const [sender, letters] = turn.value;
      const letter = letters.shift();
      bySender.delete(sender);
      if (letters.length) bySender.set(sender, letters);
      return letter;
    },
  };
}

/** Deliveries whose sender is looked up at once. */
const MOST_ASKED = 3_000;

/** Accounts cost nothing, so all strangers together have every other turn: no friend waits for them, however many they are. */
export function createFriendsFirst<T extends Waiting>(query: Query): WaitingLetters<T> {
  const [unknown, friends, strangers] = [
    createWaitingLetters<T>(),
    createWaitingLetters<T>(),
    createWaitingLetters<T>(),
  ];
  let asked: T[] = [];
  let isStrangersTurn = false;
  const pairsOf = ({ sender, recipients }: T) => recipients.map((recipient) => `${sender} ${recipient}`);
  return {
    add: unknown.add,
    async arrange() {
      for (let deliveries = 0; deliveries < MOST_ASKED; deliveries += asked.at(-1)!.recipients.length) {
        const letter = unknown.take();
        if (!letter) break;
        asked.push(letter);
      }
      if (!asked.length) return;
      const found = await friendsAmong(query, [...new Set(asked.flatMap(pairsOf))]);
      for (const letter of asked) (pairsOf(letter).some((pair) => found.has(pair)) ? friends : strangers).add(letter);
      asked = [];
    },
    take() {
      isStrangersTurn = !isStrangersTurn;
      const [first, second] = isStrangersTurn ? [strangers, friends] : [friends, strangers];
      return first.take() ?? second.take();
    },
  };
}
