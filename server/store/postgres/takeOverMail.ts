/**
 * Converts waiting envelopes when a gateway moves from SQLite to PostgreSQL. There, the envelopes of each person are numbered separately,
 * and the tables are different.
 */
import type { Database } from '../sqlite/sqlite';

/** In PostgreSQL, only an envelope for several people is in the table `letters`. An envelope for one person is in the table `mail`. */
const mail = `
  SELECT recipient, letter AS n, key, sender, accepted_at, mail.expires_at, size, quiet, strange,
    iif(unwoken, json_set(wake, '$.sender', sender), NULL) AS wake,
    iif(readers > 1, n, NULL) AS letter, iif(readers > 1, NULL, envelope) AS envelope
  FROM mail JOIN letters ON n = letter ORDER BY recipient, letter`;
const sharedEnvelopes = `
  SELECT n AS id, sender, length(envelope) AS size, expires_at, envelope FROM letters WHERE readers > 1`;
const people = `
  SELECT recipient AS did, max(letter) AS last, count(*) AS count, sum(size) AS bytes, sum(quiet) AS quiet, sum(strange) AS strange
  FROM mail GROUP BY recipient`;

function* accepted(db: Database) {
  const seen = new Set<string>();
  for (const row of db.prepare('SELECT at, marks FROM accepted').iterate()) {
    const { at, marks } = row as { at: number; marks: string };
    for (const id of marks.split(' ')) {
      if (seen.has(id)) continue;
      seen.add(id);
      yield { id, at, source: 0 };
    }
  }
}

/** The tables of PostgreSQL for envelopes, each with the rows that are copied into it from SQLite. */
export const mailRows = (db: Database): [table: string, rows: Iterable<unknown>][] => [
  ['letters', db.prepare(sharedEnvelopes).iterate()],
  ['mail', db.prepare(mail).iterate()],
  ['people', db.prepare(people).iterate()],
  ['accepted', accepted(db)],
];
