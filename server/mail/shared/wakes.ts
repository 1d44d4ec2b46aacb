/** Each letter that wakes its reader does so once, whichever gateway had it in hand. */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Wake } from '../mailbox';

/** Before that, the gateway where the reader is sees to it. */
const UNSEEN_MS = 20_000;
const SWEEP_MS = 5_000;
const MOST_AT_ONCE = 500;

const IS_NOWHERE = `NOT EXISTS (
  SELECT 1 FROM people, gateways WHERE did = mail.recipient AND strpos(places, name) > 0 AND name <> ?)`;

type Deps = {
  postgres: Postgres;
  own: string;
  chores: Chores;
  sockets(): Pick<Sockets, 'isOnline'>;
  now(): number;
  absent(recipient: Did, wake: Wake): Promise<void>;
};

export function createWakes({ postgres, own, chores, sockets, now, absent }: Deps) {
  // Whoever had these in hand has ended, or their reader left at that moment.
  chores.every(SWEEP_MS, async () => {
    const rows = await postgres.query<{ recipient: Did; wake: string }>(
      `WITH unseen AS (
         SELECT recipient, n, wake FROM mail WHERE wake IS NOT NULL AND accepted_at <= ? AND ${IS_NOWHERE}
         LIMIT ${MOST_AT_ONCE} FOR UPDATE SKIP LOCKED
       )
       UPDATE mail SET wake = NULL FROM unseen WHERE mail.recipient = unseen.recipient AND mail.n = unseen.n
       RETURNING unseen.recipient, unseen.wake`,
      now() - UNSEEN_MS,
      '',
    );
    await Promise.all(rows.map(({ recipient, wake }) => absent(recipient, JSON.parse(wake))));
  });

  /** False when somebody else sees to it, or the letter has been read. */
  return async (recipient: Did, n: number): Promise<boolean> => {
    const rows = await postgres.query(
      `UPDATE mail SET wake = NULL
       WHERE recipient = ? AND n = ? AND wake IS NOT NULL AND (? = 1 OR ${IS_NOWHERE}) RETURNING n`,
      recipient,
      n,
      // Who is here and does not take it may be elsewhere, too.
      Number(sockets().isOnline(recipient)),
      own,
    );
    return rows.length > 0;
  };
}
