/**
 * Recognises envelopes that an app sends again within a day, even if the gateway was restarted meanwhile. An envelope's id would show who
 * wrote to whom, so only a fingerprint is stored. Ids are random, so nobody can guess an id and compare its fingerprint.
 */
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import type { Sqlite } from '../store/sqlite/sqliteStore';
import { createAcceptedEnvelopes } from './acceptedEnvelopes';

const DAY_MS = 86_400_000;
/**
 * How many rows of the table `accepted` one query reads when the gateway starts. In a day, a busy group writes a hundred megabytes of them,
 * which would need too much memory together.
 */
const ROWS_OF_ACCEPTED_ENVELOPES_READ_PER_QUERY = 1_000;

type Deps = { sqlite: Sqlite; chores: Chores; clock: Pick<Clock, 'mailTime' | 'earliest'> };

export function createRepeats({ sqlite, chores, clock }: Deps) {
  const insert = sqlite.write('INSERT INTO accepted VALUES (?, ?, ?)');
  const forget = sqlite.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  const accepted = createAcceptedEnvelopes();
  /**
   * The numbers of the envelopes that were added to `accepted` since the last commit of the database. If the next commit fails, these
   * envelopes are forgotten.
   */
  let recent: number[] = [];
  /**
   * Fingerprints of accepted envelopes that have not been written to the database yet, by the number of the IP network from which the
   * envelopes came.
   */
  let unwritten = new Map<number, string[]>();

  const nextStored = sqlite.read<{ n: number; at: number; source: number; marks: string }>(
    `SELECT rowid AS n, at, source, marks FROM accepted WHERE rowid > ? AND at > ? ORDER BY rowid LIMIT ${ROWS_OF_ACCEPTED_ENVELOPES_READ_PER_QUERY}`,
  );
  for (let last: number | undefined = 0; last !== undefined; ) {
    const rows = nextStored.all(last, clock.earliest() - DAY_MS);
    last = rows.at(-1)?.n;
    // To protect people's privacy, a row does not name the IP network from which its envelopes came. It only has a number, `source`: a
    // random one for a network that floods the gateway, and 0 for all others.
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
     * Has the fingerprint of an envelope written to the database together with the next envelopes, so that this envelope is still
     * recognised after a restart. This is not needed for unimportant signals that the recipient has already confirmed. If one of them is
     * delivered twice, the recipient's app discards the duplicate.
     */
    keep(source: number, mark: string) {
      const marks = unwritten.get(source);
      if (marks) marks.push(mark);
      else unwritten.set(source, [mark]);
    },
    /** Writes the fingerprints of new envelopes to the database. Call this in the transaction that stores these envelopes. */
    write() {
      for (const [source, marks] of unwritten) insert(clock.mailTime(), source, marks.join(' '));
      if (unwritten.size) unwritten = new Map();
      sqlite.afterCommit(() => {
        recent = [];
      });
    },
    /**
     * Call this when a commit of the database has failed. Forgets all envelopes since the last successful commit, because they were not
     * stored, and apps will send them again.
     */
    undo() {
      for (const entry of recent) accepted.undo(entry);
      recent = [];
      unwritten = new Map();
    },
  };
}
