/** Removes what has been read or is too old. It may come once more after a crash, so it can wait for others. */
import type { Did } from '../../../src/foundation/records';
import type { Allowances } from '../../allowances';
import type { Chores } from '../../chores';
import type { Postgres } from '../../store/postgres/postgresStore';
import { DAY_MS, ROOM_PER_READER } from '../mailbox';
import { createLoop, LAZILY, listOf } from './statements';

const PAUSE_MS = 50;
const SWEEP_MS = 10_000;
/** The place of so many letters is offered to new ones. The database itself does so once a minute, and would have to grow meanwhile. */
const FREE_AFTER = 2_000;

type Deps = {
  postgres: Postgres;
  allowances: Pick<Allowances, 'use'>;
  chores: Chores;
  now(): number;
  report(event: string, error: unknown): void;
  /** What is being read now may still hold what has just been removed. */
  readingDone(): Promise<void>;
};

export function createSettling({ postgres, allowances, chores, now, report, readingDone }: Deps) {
  const { query } = postgres;
  let waiting = new Map<Did, Set<number>>();
  /** With those that are just being removed. */
  const settled = new Map<Did, Set<number>>();

  function settle(recipient: Did, numbers: readonly number[]) {
    if (!numbers.length) return;
    for (const letters of [waiting, settled]) {
      const theirs = letters.get(recipient) ?? new Set();
      letters.set(recipient, theirs);
      for (const n of numbers) theirs.add(n);
    }
    void settleSoon();
  }

  const settleSoon = createLoop(
    async () => {
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      const batch = waiting;
      waiting = new Map();
      try {
        if (batch.size) await remove(batch);
      } finally {
        await readingDone();
        for (const [did, letters] of batch) {
          const theirs = settled.get(did);
          for (const n of letters) theirs?.delete(n);
          if (!theirs?.size) settled.delete(did);
        }
      }
    },
    (error) => report('read mail could not be removed', error),
  );

  async function remove(batch: Map<Did, Set<number>>) {
    const rows = [...batch].flatMap(([did, letters]) => Array.from(letters, (n) => [did, n] as const));
    const removed = await query<{ sender: Did; bytes: number; letters: number[] | null }>(
      `WITH locked AS MATERIALIZED (
         SELECT did FROM people, ${LAZILY} WHERE did = ANY (CAST(? AS text[])) ORDER BY did FOR UPDATE OF people
       ), gone AS (
         DELETE FROM mail
         USING (SELECT count(*) FROM locked) AS held, unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS read (did, n)
         WHERE mail.recipient = read.did AND mail.n = read.n
         RETURNING recipient, mail.sender, size, quiet, strange, letter
       ), counted AS (
         UPDATE people SET count = people.count - less.count, bytes = people.bytes - less.bytes,
           quiet = people.quiet - less.quiet, strange = people.strange - less.strange
         FROM (
           SELECT recipient, count(*) AS count, sum(size) AS bytes, sum(quiet) AS quiet, sum(strange) AS strange
           FROM gone GROUP BY recipient
         ) AS less WHERE people.did = less.recipient
       )
       SELECT sender, sum(CASE WHEN letter IS NULL THEN size ELSE 0 END + ${ROOM_PER_READER}) AS bytes,
         json_agg(letter) FILTER (WHERE letter IS NOT NULL) AS letters
       FROM gone GROUP BY sender`,
      listOf([...batch.keys()].sort()),
      listOf(rows.map(([did]) => did)),
      listOf(rows.map(([, n]) => n)),
    );
    for (const { sender, bytes } of removed) allowances.use(sender, -bytes);
    left += rows.length;
    const shared = [...new Set(removed.flatMap(({ letters }) => letters ?? []))];
    // Whoever removes the last reader sees that there is no other.
    if (shared.length) await clearLetters('id = ANY (CAST(? AS bigint[]))', listOf(shared));
  }

  let left = 0;
  chores.every(1_000, async () => {
    if (left < FREE_AFTER) return;
    left = 0;
    await query('VACUUM (SKIP_LOCKED, INDEX_CLEANUP off, TRUNCATE off) mail, letters');
  });

  async function clearLetters(which: string, value: string | number) {
    const rows = await query<{ sender: Did; size: number }>(
      `DELETE FROM letters USING ${LAZILY}
       WHERE ${which} AND NOT EXISTS (SELECT 1 FROM mail WHERE mail.letter = letters.id) RETURNING sender, size`,
      value,
    );
    for (const { sender, size } of rows) allowances.use(sender, -size);
  }

  chores.every(60_000, () => clearLetters('expires_at <= ?', now()));
  chores.every(600_000, () => query('DELETE FROM accepted WHERE at <= ?', now() - DAY_MS));
  let swept = { recipient: '', n: 0 };
  // Round and round in small helpings. Whoever reads a letter that is too old passes it over.
  chores.every(SWEEP_MS, async () => {
    const rows = await query<{ recipient: Did; n: number; expires_at: number }>(
      'SELECT recipient, n, expires_at FROM mail WHERE (recipient, n) > (?, ?) ORDER BY recipient, n LIMIT 5000',
      swept.recipient,
      swept.n,
    );
    swept = rows.at(-1) ?? { recipient: '', n: 0 };
    for (const { recipient, n, expires_at } of rows) if (expires_at <= now()) settle(recipient, [n]);
  });

  return { settle, isSettled: (did: Did, n: number) => settled.get(did)?.has(n) === true };
}
