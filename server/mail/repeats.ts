/**
 * Recognises what is sent again within a day, also after a restart. An id tells who wrote to whom, so only its fingerprint is kept, which
 * the random id of the envelope protects from being guessed.
 */
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import type { Sqlite } from '../store/sqlite/sqliteStore';
import { createTimetable } from './timetable';

const DAY_MS = 86_400_000;
const MOST_REMEMBERED = 1_000_000;

type Deps = { sqlite: Sqlite; chores: Chores; clock: Pick<Clock, 'now' | 'earliest'> };

export function createRepeats({ sqlite, chores, clock }: Deps) {
  const insert = sqlite.write('INSERT INTO accepted VALUES (?, ?)');
  const forget = sqlite.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  const accepted = createTimetable();
  /** Those since the last commit, which may still fail. */
  let recent = 0;
  let unwritten: string[] = [];

  const rows = sqlite.read<{ at: number; hashes: string }>('SELECT * FROM accepted WHERE at > ? ORDER BY rowid');
  for (const { at, hashes } of rows.all(clock.earliest() - DAY_MS))
    for (const hash of hashes.split(' ')) accepted.add(hash, at);

  chores.every(10_000, () => {
    let forgotten = clock.earliest() - DAY_MS;
    for (let at = accepted.first(); at !== undefined; at = accepted.first()) {
      if (at > forgotten && accepted.size <= MOST_REMEMBERED) break;
      accepted.dropFirst();
      forgotten = Math.max(forgotten, at);
    }
    forget(forgotten);
  });

  return {
    takenAt: accepted.find,
    add(mark: string, takenAt: number) {
      accepted.add(mark, takenAt);
      recent++;
    },
    /** From now on also after a restart. Without that its recipient recognises it. */
    keep: (mark: string) => void unwritten.push(mark),
    /** With the letters themselves. */
    write() {
      if (unwritten.length) insert(clock.now(), unwritten.join(' '));
      unwritten = [];
      sqlite.afterCommit(() => {
        recent = 0;
      });
    },
    /** Whatever came since the last commit comes again. */
    undo() {
      for (; recent && accepted.size; recent--) accepted.dropLast();
      recent = 0;
      unwritten = [];
    },
  };
}
