/**
 * Recognises envelopes that are sent again within a day, also after a restart. An id would show who wrote to whom, so only its fingerprint
 * is stored. The id of an envelope is random, so nobody can guess what belongs to a fingerprint.
 */
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import type { Sqlite } from '../store/sqlite/sqliteStore';
import { createAcceptedEnvelopes } from './acceptedEnvelopes';

const DAY_MS = 86_400_000;
/**
 * How many rows are read at once when the gateway starts. A busy group leaves a hundred megabytes of them in a day, so they are not all
 * read together.
 */
const ACCEPTED_ROWS_PER_READ = 1_000;

type Deps = { sqlite: Sqlite; chores: Chores; clock: Pick<Clock, 'mailTime' | 'earliest'> };

export function createRepeats({ sqlite, chores, clock }: Deps) {
  const insert = sqlite.write('INSERT INTO accepted VALUES (?, ?, ?)');
  const forget = sqlite.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  const accepted = createAcceptedEnvelopes();
  /** Entries since the last commit of the database. They are forgotten if the next commit fails. */
  let recent: number[] = [];
  /** Fingerprints that are not written to the database yet, by the number of their sender's network, see `acceptedRows`. */
  let unwritten = new Map<number, string[]>();

  const nextStored = sqlite.read<{ n: number; at: number; source: number; marks: string }>(
    `SELECT rowid AS n, at, source, marks FROM accepted WHERE rowid > ? AND at > ? ORDER BY rowid LIMIT ${ACCEPTED_ROWS_PER_READ}`,
  );
  for (let last: number | undefined = 0; last !== undefined; ) {
    const rows = nextStored.all(last, clock.earliest() - DAY_MS);
    last = rows.at(-1)?.n;
    // The rows do not say from which network an envelope came, but each network that floods the gateway has a number.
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
    /**
     * Also stores the fingerprint, so that the envelope is recognised after a restart. Without that, the recipient's app discards the
     * duplicate.
     */
    keep(source: number, mark: string) {
      const marks = unwritten.get(source);
      if (marks) marks.push(mark);
      else unwritten.set(source, [mark]);
    },
    /** Runs in the transaction that stores the envelopes. */
    write() {
      for (const [source, marks] of unwritten) insert(clock.mailTime(), source, marks.join(' '));
      if (unwritten.size) unwritten = new Map();
      sqlite.afterCommit(() => {
        recent = [];
      });
    },
    /**
     * The commit of the database failed. Forgets everything since the last successful one, because apps will send these envelopes again.
     */
    undo() {
      for (const entry of recent) accepted.undo(entry);
      recent = [];
      unwritten = new Map();
    },
  };
}
