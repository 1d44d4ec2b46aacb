/** Makes sure that an envelope wakes its reader only once, although several gateways could do it. */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import type { Clock } from '../../clock';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Wake } from '../mailbox';
import { createLoop, LAZILY, listOf } from './statements';

/** Until an envelope is this old, only the gateway where its reader is connected wakes them. */
const UNSEEN_MS = 20_000;
const SWEEP_MS = 5_000;
const MOST_AT_ONCE = 500;
/** A gateway that takes longer to wake somebody has ended. */
const WAKING_MS = 60_000;
/** SQL for a time that is far from now in either direction. It can be in the future if a clock was ahead and has been corrected since. */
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
  // Wakes people whom no gateway wakes any more, because it ended before it did so, or because they disconnected at that moment. If a
  // gateway had already begun, they are woken even while they are connected: their app was not responding, and the gateway where they are
  // connected asks only once.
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

  /** Returns false if another gateway wakes the reader, or if the envelope has been read. */
  async function claimWake(recipient: Did, n: number): Promise<boolean> {
    const rows = await postgres.query(
      `UPDATE mail SET waking_since = ?
       WHERE recipient = ? AND n = ? AND wake IS NOT NULL AND ${NOBODY_DOES} AND (? = 1 OR ${IS_NOWHERE}) RETURNING n`,
      now(),
      recipient,
      n,
      ...around(now(), WAKING_MS),
      // A person whose app here does not respond is woken even if they are also connected elsewhere.
      Number(sockets().isOnline(recipient)),
      own,
    );
    return rows.length > 0;
  }

  /** Notes that nobody has to be woken for this envelope any more. */
  function woken(recipient: Did, n: number) {
    done.push({ recipient, n });
    void noteSoon();
  }

  return { claimWake, woken };
}
