/** Each letter that wakes its reader does so once, whichever gateway had it in hand. */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import type { Clock } from '../../clock';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Wake } from '../mailbox';
import { createLoop, LAZILY, listOf } from './statements';

/** Before that, the gateway where the reader is sees to it. */
const UNSEEN_MS = 20_000;
const SWEEP_MS = 5_000;
const MOST_AT_ONCE = 500;
/** Whoever takes longer to wake somebody has ended. */
const WAKING_MS = 60_000;
/** What is far from now in either direction: a clock that was ahead has noted some, and was set right since. */
const isLongAgo = (column: string) => `(${column} <= ? OR ${column} > ?)`;
const around = (time: number, ms: number) => [time - ms, time + ms] as const;
const NOBODY_DOES = `(waking_since IS NULL OR ${isLongAgo('waking_since')})`;

const IS_NOWHERE = `NOT EXISTS (
  SELECT 1 FROM people, gateways WHERE did = mail.recipient AND strpos(places, name) > 0 AND name <> ?)`;

type Deps = {
  postgres: Postgres;
  own: string;
  chores: Chores;
  clock: Pick<Clock, 'now'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  absent(recipient: Did, n: number, wake: Wake, woken: () => void): Promise<void>;
  report(event: string, error: unknown): void;
};

export function createWakes({ postgres, own, chores, clock, sockets, absent, report }: Deps) {
  const { now } = clock;
  // The gateway that was about to wake somebody has ended, or the reader left at that moment. A gateway that had begun knew that the reader
  // takes nothing, so these are woken even while they are connected: the gateway where they are asks only once.
  chores.every(SWEEP_MS, async () => {
    const rows = await postgres.query<{ recipient: Did; n: number; wake: string }>(
      `WITH unseen AS (
         SELECT recipient, n FROM mail WHERE wake IS NOT NULL AND ${isLongAgo('accepted_at')} AND ${NOBODY_DOES}
           AND (waking_since IS NOT NULL OR ${IS_NOWHERE})
         LIMIT ${MOST_AT_ONCE} FOR UPDATE SKIP LOCKED
       )
       UPDATE mail SET waking_since = ? FROM unseen WHERE mail.recipient = unseen.recipient AND mail.n = unseen.n
       RETURNING mail.recipient, mail.n, wake`,
      ...around(now(), UNSEEN_MS),
      ...around(now(), WAKING_MS),
      '',
      now(),
    );
    await Promise.all(
      rows.map(({ recipient, n, wake }) => absent(recipient, n, JSON.parse(wake), () => woken(recipient, n))),
    );
  });

  let done: { recipient: Did; n: number }[] = [];
  const noteSoon = createLoop(
    async () => {
      const letters = done;
      done = [];
      await postgres.query(
        `UPDATE mail SET wake = NULL FROM unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS woken (did, number), ${LAZILY}
         WHERE recipient = did AND n = number`,
        listOf(letters.map(({ recipient }) => recipient)),
        listOf(letters.map(({ n }) => n)),
      );
    },
    (error) => report('the database could not hear who was woken', error),
  );

  /** False when somebody else sees to it, or the letter has been read. */
  async function claimWake(recipient: Did, n: number): Promise<boolean> {
    const rows = await postgres.query(
      `UPDATE mail SET waking_since = ?
       WHERE recipient = ? AND n = ? AND wake IS NOT NULL AND ${NOBODY_DOES} AND (? = 1 OR ${IS_NOWHERE}) RETURNING n`,
      now(),
      recipient,
      n,
      ...around(now(), WAKING_MS),
      // Who is here and does not take it may be elsewhere, too.
      Number(sockets().isOnline(recipient)),
      own,
    );
    return rows.length > 0;
  }

  /** Nobody has to see to it any more. */
  function woken(recipient: Did, n: number) {
    done.push({ recipient, n });
    void noteSoon();
  }

  return { claimWake, woken };
}
