/** Each letter that wakes its reader does so once, whichever gateway had it in hand. */
import type { Did } from '../../../src/foundation/records';
import type { Chores } from '../../chores';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Wake } from '../mailbox';
import { createLoop, LAZILY, listOf } from './statements';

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
  report(event: string, error: unknown): void;
};

export function createWakes({ postgres, own, chores, sockets, now, absent, report }: Deps) {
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

  let done: { recipient: Did; n: number; resolve(): void }[] = [];
  const noteSoon = createLoop(
    async () => {
      const letters = done;
      done = [];
      await postgres
        .query(
          `UPDATE mail SET wake = NULL FROM unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS woken (did, number), ${LAZILY}
           WHERE recipient = did AND n = number`,
          listOf(letters.map(({ recipient }) => recipient)),
          listOf(letters.map(({ n }) => n)),
        )
        .finally(() => letters.forEach(({ resolve }) => void resolve()));
    },
    (error) => report('the database could not hear who was woken', error),
  );

  /** False when somebody else sees to it, or the letter has been read. */
  async function claimWake(recipient: Did, n: number): Promise<boolean> {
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
  }

  return {
    claimWake,
    /** This gateway has done it. */
    woken: (recipient: Did, n: number) =>
      new Promise<void>((resolve) => {
        done.push({ recipient, n, resolve });
        void noteSoon();
      }),
  };
}
