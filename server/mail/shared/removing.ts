/**
 * Removes envelopes from the database after readers have confirmed them or after they have expired, many in one query. It does no harm if a
 * crash prevents this: the envelope is sent again, and the recipient's app discards the duplicate.
 */
import type { Did } from '../../../src/foundation/records';
import type { Allowances } from '../../allowances';
import type { Chores } from '../../chores';
import type { Clock } from '../../clock';
import type { Postgres } from '../../store/postgres/postgresStore';
import { DAY_MS } from '../mailbox';
import {
  createLoop,
  type Gone,
  listOf,
  SUBTRACT_DELETED_BYTES_FROM_SENDERS_SQL,
  WITHOUT_DISK_WAIT_SQL,
} from './statements';

const DELAY_BEFORE_REMOVING_CONFIRMED_ENVELOPES_MS = 50;
const MAILBOX_CLEANUP_INTERVAL_MS = 10_000;
const DIDS_CHECKED_PER_CLEANUP_OF_NEVER_CONNECTED_DIDS = 5_000;
/**
 * After this many removed envelopes, the gateway tells PostgreSQL to use their space again (`VACUUM`). By itself, PostgreSQL does so only
 * once a minute, and its files would grow meanwhile.
 */
const REMOVED_ENVELOPES_BEFORE_DATABASE_VACUUM = 2_000;

type Deps = {
  postgres: Postgres;
  allowances: Pick<Allowances, 'use'>;
  chores: Chores;
  clock: Pick<Clock, 'earliest'>;
  report(event: string, error: unknown): void;
  /** Resolves when the running queries for envelopes have ended. Their answers may still contain envelopes that were just removed. */
  readingDone(): Promise<unknown>;
};
/**
 * The number of an envelope in the mailbox, and the text that `envelopeKey` makes from its sender and id. The number alone is not enough:
 * after a failover, the database may have given it to another envelope.
 */
type RemovedEnvelope = readonly [n: number, key: string];

export function createRemoving({ postgres, allowances, chores, clock, report, readingDone }: Deps) {
  const { query } = postgres;
  let waiting = new Map<Did, Map<number, string>>();
  /** Confirmed or expired envelopes that may still be in the database, or in the answer to a running query. They are not sent any more. */
  const removed = new Map<Did, Map<number, string>>();

  function remove(recipient: Did, envelopes: readonly RemovedEnvelope[]) {
    if (!envelopes.length) return;
    for (const all of [waiting, removed]) {
      const theirs = all.get(recipient) ?? new Map();
      all.set(recipient, theirs);
      for (const [n, key] of envelopes) theirs.set(n, key);
    }
    void removeSoon();
  }

  const removeSoon = createLoop(
    async () => {
      await new Promise((resolve) => setTimeout(resolve, DELAY_BEFORE_REMOVING_CONFIRMED_ENVELOPES_MS));
      const batch = waiting;
      waiting = new Map();
      try {
        if (batch.size) await deleteBatch(batch);
      } finally {
        await readingDone();
        for (const [did, envelopes] of batch) {
          const theirs = removed.get(did);
          for (const [n, key] of envelopes) if (theirs?.get(n) === key) theirs.delete(n);
          if (!theirs?.size) removed.delete(did);
        }
      }
    },
    (error) => report('read mail could not be removed', error),
  );

  async function deleteBatch(batch: Map<Did, Map<number, string>>) {
    const rows = [...batch].flatMap(([did, envelopes]) => Array.from(envelopes, ([n, key]) => [did, n, key] as const));
    const gone = await query<Gone>(
      `WITH locked AS MATERIALIZED (
         SELECT did FROM people, ${WITHOUT_DISK_WAIT_SQL} WHERE did = ANY (CAST(? AS text[])) ORDER BY did FOR UPDATE OF people
       ), gone AS (
         DELETE FROM mail
         USING (SELECT count(*) FROM locked) AS held,
           unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS text[])) AS read (did, n, key)
         WHERE mail.recipient = read.did AND mail.n = read.n AND mail.key = read.key
         RETURNING recipient, mail.sender, size, quiet, strange, letter
       ), counted AS (
         UPDATE people SET count = people.count - less.count, bytes = people.bytes - less.bytes,
           quiet = people.quiet - less.quiet, strange = people.strange - less.strange
         FROM (
           SELECT recipient, count(*) AS count, sum(size) AS bytes, sum(quiet) AS quiet, sum(strange) AS strange
           FROM gone GROUP BY recipient
         ) AS less WHERE people.did = less.recipient
       ), ${SUBTRACT_DELETED_BYTES_FROM_SENDERS_SQL}`,
      listOf([...batch.keys()].sort()),
      listOf(rows.map(([did]) => did)),
      listOf(rows.map(([, n]) => n)),
      listOf(rows.map(([, , key]) => key)),
    );
    left += rows.length;
    await giveBack(gone);
  }

  async function giveBack(gone: readonly Gone[]) {
    for (const { sender, bytes } of gone) allowances.use(sender, -bytes, true);
    const shared = [...new Set(gone.flatMap(({ letters }) => letters ?? []))];
    // An envelope to several people is stored once. When its last reader has confirmed it, it is deleted.
    if (shared.length) await deleteWithoutReaders('id = ANY (CAST(? AS bigint[]))', listOf(shared));
  }

  let left = 0;
  chores.every(1_000, async () => {
    if (left < REMOVED_ENVELOPES_BEFORE_DATABASE_VACUUM) return;
    left = 0;
    await query('VACUUM (SKIP_LOCKED, INDEX_CLEANUP off, TRUNCATE off) mail, letters, text_changes');
  });

  async function deleteWithoutReaders(which: string, ...values: (string | number)[]) {
    const rows = await query<{ did: Did; bytes: number }>(
      `WITH gone AS (
         DELETE FROM letters USING ${WITHOUT_DISK_WAIT_SQL}
         WHERE ${which} AND NOT EXISTS (SELECT 1 FROM mail WHERE mail.letter = letters.id) RETURNING sender, size
       )
       INSERT INTO text_changes SELECT sender, -sum(size) FROM gone GROUP BY sender RETURNING did, bytes`,
      ...values,
    );
    for (const { did, bytes } of rows) allowances.use(did, bytes, true);
  }

  let lookedUpTo = 0;
  // Deletes envelopes to several people that have no readers any more. They stay in the database if a gateway ends just after it has
  // removed the last reader.
  chores.every(10_000, async () => {
    const [part] = await query<{ last: number | null }>(
      'SELECT max(id) AS last FROM (SELECT id FROM letters WHERE id > ? ORDER BY id LIMIT 1000) AS part',
      lookedUpTo,
    );
    if (part!.last !== null) await deleteWithoutReaders('id > ? AND id <= ?', lookedUpTo, part!.last);
    lookedUpTo = part!.last ?? 0;
  });
  let lookedAtPeopleUpTo = '';
  /**
   * Deletes the rows of people who have never connected and for whom no envelopes are waiting. When somebody writes to a DID, it gets a
   * row, even if it belongs to nobody. Returns how many rows were deleted.
   */
  async function sweepPeople(): Promise<number> {
    const [part] = await query<{ last: Did | null }>(
      `SELECT max(did) AS last FROM (SELECT did FROM people WHERE did > ? ORDER BY did LIMIT ${DIDS_CHECKED_PER_CLEANUP_OF_NEVER_CONNECTED_DIDS}) AS part`,
      lookedAtPeopleUpTo,
    );
    const from = lookedAtPeopleUpTo;
    lookedAtPeopleUpTo = part!.last ?? '';
    if (part!.last === null) return 0;
    const gone = await query(
      `DELETE FROM people USING ${WITHOUT_DISK_WAIT_SQL} WHERE did > ? AND did <= ? AND count = 0 AND places = ''
       AND NOT EXISTS (SELECT 1 FROM mail WHERE recipient = people.did)
       AND NOT EXISTS (SELECT 1 FROM bundles WHERE bundles.did = people.did) RETURNING 1`,
      from,
      part!.last,
    );
    return gone.length;
  }
  // While there are many rows to delete, `sweepPeople` runs again immediately, because an attacker can write to thousands of invented DIDs
  // in a second.
  chores.every(MAILBOX_CLEANUP_INTERVAL_MS, async () => {
    while ((await sweepPeople()) > DIDS_CHECKED_PER_CLEANUP_OF_NEVER_CONNECTED_DIDS / 10);
  });
  chores.every(600_000, () => query('DELETE FROM accepted WHERE at <= ?', clock.earliest() - DAY_MS));
  let swept = { recipient: '', n: 0 };
  // Looks for expired envelopes in small steps, and begins again at the end. An expired envelope that is still in the database is not sent,
  // because `delivery` skips it.
  chores.every(MAILBOX_CLEANUP_INTERVAL_MS, async () => {
    const rows = await query<{ recipient: Did; n: number; key: string; expires_at: number }>(
      'SELECT recipient, n, key, expires_at FROM mail WHERE (recipient, n) > (?, ?) ORDER BY recipient, n LIMIT 5000',
      swept.recipient,
      swept.n,
    );
    swept = rows.at(-1) ?? { recipient: '', n: 0 };
    const time = clock.earliest();
    for (const { recipient, n, key, expires_at } of rows) if (expires_at <= time) remove(recipient, [[n, key]]);
  });

  return { remove, giveBack, isRemoved: (did: Did, n: number, key: string) => removed.get(did)?.get(n) === key };
}
