/** Makes sure that an envelope wakes its reader only once, although several gateways could do it. */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import type { Clock } from '../../clock';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Wake } from '../mailbox';
import { createLoop, listOf, WITHOUT_DISK_WAIT_SQL } from './statements';

/** Until an envelope is this old, only the gateway where its reader is connected wakes the reader. */
const OTHER_GATEWAYS_WAKE_AFTER_MS = 20_000;
const MISSED_WAKES_CHECK_INTERVAL_MS = 5_000;
const MAX_MISSED_WAKES_PER_CHECK = 500;
/** A gateway that takes longer than this to wake somebody has ended. */
const MAX_WAKING_MS = 60_000;
/**
 * SQL for a time that is far from now in either direction. The time can be in the future if a clock was ahead and has been corrected since.
 */
const isLongAgo = (column: string) => `(${column} <= ? OR ${column} > ?)`;
const around = (time: number, ms: number) => [time - ms, time + ms] as const;
const IS_NOT_BEING_WOKEN_SQL = `(waking_since IS NULL OR ${isLongAgo('waking_since')})`;

const IS_NOT_CONNECTED_ELSEWHERE_SQL = `NOT EXISTS (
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
  // Wakes people whom no gateway has woken for an envelope, because the gateway that had to do so has ended, or because they disconnected
  // at that moment. If a gateway had already begun, they are woken even while they are connected: their app was not responding, and the
  // gateway where they are connected tries only once.
  chores.every(MISSED_WAKES_CHECK_INTERVAL_MS, async () => {
    const rows = await postgres.query<{ recipient: Did; n: number; wake: string }>(
      `WITH unseen AS (
         SELECT recipient, n FROM mail WHERE wake IS NOT NULL AND ${isLongAgo('accepted_at')} AND ${IS_NOT_BEING_WOKEN_SQL}
           AND (waking_since IS NOT NULL OR ${IS_NOT_CONNECTED_ELSEWHERE_SQL})
         LIMIT ${MAX_MISSED_WAKES_PER_CHECK} FOR UPDATE SKIP LOCKED
       )
       UPDATE mail SET waking_since = ? FROM unseen WHERE mail.recipient = unseen.recipient AND mail.n = unseen.n
       RETURNING mail.recipient, mail.n, wake`,
      ...around(now(), OTHER_GATEWAYS_WAKE_AFTER_MS),
      ...around(now(), MAX_WAKING_MS),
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
      const envelopes = done;
      done = [];
      await postgres.query(
        `UPDATE mail SET wake = NULL FROM unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS woken (did, number), ${WITHOUT_DISK_WAIT_SQL}
         WHERE recipient = did AND n = number`,
        listOf(envelopes.map(({ recipient }) => recipient)),
        listOf(envelopes.map(({ n }) => n)),
      );
    },
    (error) => report('the database could not hear who was woken', error),
  );

  /** Returns false if another gateway wakes the reader, or if the envelope has been read. */
  async function claimWake(recipient: Did, n: number): Promise<boolean> {
    const rows = await postgres.query(
      `UPDATE mail SET waking_since = ?
       WHERE recipient = ? AND n = ? AND wake IS NOT NULL AND ${IS_NOT_BEING_WOKEN_SQL} AND (? = 1 OR ${IS_NOT_CONNECTED_ELSEWHERE_SQL}) RETURNING n`,
      now(),
      recipient,
      n,
      ...around(now(), MAX_WAKING_MS),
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
