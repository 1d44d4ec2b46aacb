/** Makes sure that an envelope causes only one push notification to its reader, although each of several gateways could send it. */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import type { Clock } from '../../clock';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Wake } from '../mailbox';
import { createLoop, listOf, WITHOUT_DISK_WAIT_SQL } from './statements';

/**
 * If no push notification was sent for an envelope within this time, any gateway may send it. Before that, only the gateway that has
 * accepted the envelope does so, or the one to which the reader is connected.
 */
const DELAY_BEFORE_OTHER_GATEWAYS_SEND_PUSH_MS = 20_000;
const MISSED_PUSHES_CHECK_INTERVAL_MS = 5_000;
const MAX_MISSED_PUSHES_SENT_PER_CHECK = 500;
/** Sending a push notification takes less time than this. A gateway that needs longer must have stopped, so another one may send it. */
const OTHER_GATEWAY_MAY_RESEND_UNFINISHED_PUSH_AFTER_MS = 60_000;
/**
 * SQL that checks whether a time is long ago. A time far in the future counts, too: it was written by a clock that was ahead and has been
 * corrected since.
 */
const isLongAgo = (column: string) => `(${column} <= ? OR ${column} > ?)`;
const around = (time: number, ms: number) => [time - ms, time + ms] as const;
const NO_GATEWAY_IS_SENDING_PUSH_FOR_ENVELOPE_SQL = `(waking_since IS NULL OR ${isLongAgo('waking_since')})`;

/** True if the recipient of an envelope is not connected to another gateway. */
const IS_NOT_CONNECTED_TO_OTHER_GATEWAY_SQL = `NOT EXISTS (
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
  // Sends the push notifications that no gateway has sent. This happens if the gateway that should have done it has ended, or if a person
  // disconnected at that moment. A connected person gets one only if another gateway had already begun to send it: this means that the
  // person's app does not respond.
  chores.every(MISSED_PUSHES_CHECK_INTERVAL_MS, async () => {
    const rows = await postgres.query<{ recipient: Did; n: number; wake: string }>(
      `WITH unseen AS (
         SELECT recipient, n FROM mail WHERE wake IS NOT NULL AND ${isLongAgo('accepted_at')} AND ${NO_GATEWAY_IS_SENDING_PUSH_FOR_ENVELOPE_SQL}
           AND (waking_since IS NOT NULL OR ${IS_NOT_CONNECTED_TO_OTHER_GATEWAY_SQL})
         LIMIT ${MAX_MISSED_PUSHES_SENT_PER_CHECK} FOR UPDATE SKIP LOCKED
       )
       UPDATE mail SET waking_since = ? FROM unseen WHERE mail.recipient = unseen.recipient AND mail.n = unseen.n
       RETURNING mail.recipient, mail.n, wake`,
      ...around(now(), DELAY_BEFORE_OTHER_GATEWAYS_SEND_PUSH_MS),
      ...around(now(), OTHER_GATEWAY_MAY_RESEND_UNFINISHED_PUSH_AFTER_MS),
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

  /**
   * Returns true if this gateway has to send the reader a push notification for this envelope. False if another gateway is sending it, or
   * if the envelope was already read.
   */
  async function claimWake(recipient: Did, n: number): Promise<boolean> {
    const rows = await postgres.query(
      `UPDATE mail SET waking_since = ?
       WHERE recipient = ? AND n = ? AND wake IS NOT NULL AND ${NO_GATEWAY_IS_SENDING_PUSH_FOR_ENVELOPE_SQL} AND (? = 1 OR ${IS_NOT_CONNECTED_TO_OTHER_GATEWAY_SQL}) RETURNING n`,
      now(),
      recipient,
      n,
      ...around(now(), OTHER_GATEWAY_MAY_RESEND_UNFINISHED_PUSH_AFTER_MS),
      // A reader who is connected to this gateway gets a push notification, because their app has not responded. If a reader is connected
      // only to another gateway, that gateway decides.
      Number(sockets().isOnline(recipient)),
      own,
    );
    return rows.length > 0;
  }

  /** Notes in the database that the reader needs no further push notification for this envelope. */
  function woken(recipient: Did, n: number) {
    done.push({ recipient, n });
    void noteSoon();
  }

  return { claimWake, woken };
}
