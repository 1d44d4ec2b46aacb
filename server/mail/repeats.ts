/**
 * Recognises what is sent again within a day, also after a restart. An id tells who wrote to whom, so only its fingerprint is kept, which
 * the random id of the envelope protects from being guessed.
 */
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import { fingerprint } from '../credentials';
import type { Sqlite } from '../store/sqlite/sqliteStore';
import { createAcceptedLetters, EARLIER } from './acceptedLetters';
import type { AcceptedRows } from './acceptedRows';

const DAY_MS = 86_400_000;
const PRINT = fingerprint('').length;
/** A busy group leaves a hundred megabytes of them in a day. */
const ROWS_AT_ONCE = 1_000;

type Deps = {
  sqlite: Sqlite;
  rows: Pick<AcceptedRows, 'sourceOf' | 'add'>;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest'>;
};
/** A letter by its fingerprint, and what `acceptedRows` has for its network. */
export type AcceptedLetter = { print: string; source: number };

/** The fingerprint of a letter and those of its readers, one behind the other: so each stands in the table `accepted`. */
export function printsIn(letter: string): string[] {
  const prints: string[] = [];
  for (let at = 0; at < letter.length; at += PRINT) prints.push(letter.slice(at, at + PRINT));
  return prints;
}

export function createRepeats({ sqlite, rows, chores, clock }: Deps) {
  const insert = sqlite.write('INSERT INTO accepted VALUES (?, ?, ?)');
  const forget = sqlite.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  const accepted = createAcceptedLetters();
  /** Those since the last commit, which may still fail. */
  let recent: number[] = [];
  /** By the number of their network, see `acceptedRows`. */
  let unwritten = new Map<number, string[]>();

  const nextStored = sqlite.read<{ n: number; at: number; letters: string }>(
    `SELECT rowid AS n, at, letters FROM accepted WHERE rowid > ? AND at > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
  );
  for (let last: number | undefined = 0; last !== undefined; ) {
    const rows = nextStored.all(last, clock.earliest() - DAY_MS);
    last = rows.at(-1)?.n;
    for (const { at, letters } of rows)
      for (const letter of letters.split(' ')) {
        const [print, ...marks] = printsIn(letter);
        accepted.add(EARLIER, print!, marks, at);
      }
  }

  chores.every(1_000, () => {
    const time = clock.earliest() - DAY_MS;
    accepted.dropUntil(time);
    forget(time);
  });

  return {
    takenAt: accepted.find,
    add(network: string, print: string, marks: readonly string[], takenAt: number): AcceptedLetter {
      recent.push(accepted.add(network, print, marks, takenAt));
      rows.add(network, marks.length);
      return { print, source: rows.sourceOf(network) };
    },
    /** From now on also after a restart. Without that its recipient recognises it. */
    keep({ source, print }: AcceptedLetter, marks: readonly string[]) {
      const letter = [print, ...marks].join('');
      const letters = unwritten.get(source);
      if (letters) letters.push(letter);
      else unwritten.set(source, [letter]);
    },
    /** With the letters themselves. */
    write() {
      for (const [source, letters] of unwritten) insert(clock.now(), source, letters.join(' '));
      if (unwritten.size) unwritten = new Map();
      sqlite.afterCommit(() => {
        recent = [];
      });
    },
    /** Whatever came since the last commit comes again. */
    undo() {
      for (const letter of recent) accepted.undo(letter);
      recent = [];
      unwritten = new Map();
    },
  };
}
