/**
 * Recognises what is sent again within a day, also after a restart. An id tells who wrote to whom, so only its fingerprint is kept, which
 * the random id of the envelope protects from being guessed.
 */
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import type { Sqlite } from '../store/sqlite/sqliteStore';
import { createAcceptedLetters } from './acceptedLetters';

const DAY_MS = 86_400_000;
/** A busy group leaves a hundred megabytes of them in a day. */
const ROWS_AT_ONCE = 1_000;

type Deps = { sqlite: Sqlite; chores: Chores; clock: Pick<Clock, 'mailTime' | 'earliest'> };

export function createRepeats({ sqlite, chores, clock }: Deps) {
  const insert = sqlite.write('INSERT INTO accepted VALUES (?, ?, ?)');
  const forget = sqlite.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  const accepted = createAcceptedLetters();
  /** Those since the last commit, which may still fail. */
  let recent: number[] = [];
  /** By `source`, see `acceptedRows`. */
  let unwritten = new Map<number, string[]>();

  const nextStored = sqlite.read<{ n: number; at: number; source: number; marks: string }>(
    `SELECT rowid AS n, at, source, marks FROM accepted WHERE rowid > ? AND at > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
  );
  for (let last: number | undefined = 0; last !== undefined; ) {
    const rows = nextStored.all(last, clock.earliest() - DAY_MS);
    last = rows.at(-1)?.n;
    // Only floods can still be told from the rest.
    for (const { at, source, marks } of rows)
      for (const mark of marks.split(' ')) accepted.add(source ? `flood ${source}` : null, mark, at);
  }

  chores.every(1_000, () => {
    const time = clock.earliest() - DAY_MS;
    accepted.dropUntil(time);
    forget(time);
  });

  return {
    takenAt: accepted.find,
    add: (network: string, mark: string, takenAt: number) => void recent.push(accepted.add(network, mark, takenAt)),
    /** From now on also after a restart. Without that its recipient recognises it. */
    keep(source: number, mark: string) {
      const marks = unwritten.get(source);
      if (marks) marks.push(mark);
      else unwritten.set(source, [mark]);
    },
    /** With the letters themselves. */
    write() {
      for (const [source, marks] of unwritten) insert(clock.mailTime(), source, marks.join(' '));
      if (unwritten.size) unwritten = new Map();
      sqlite.afterCommit(() => {
        recent = [];
      });
    },
    /** Whatever came since the last commit comes again. */
    undo() {
      for (const entry of recent) accepted.undo(entry);
      recent = [];
      unwritten = new Map();
    },
  };
}
