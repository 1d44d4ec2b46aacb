/** Keeps the gateway's clock right, and what is written in step with it, also past a restart. */
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { Database } from './store/database';
import { one } from './store/store';

const MEASURE_MS = 60_000;
const SAVE_MS = 300_000;
/** Dates of which the latest counts. */
const DATES = {
  vault_copies: ['password_set_at', 'filed_at', 'replaced_at'],
  handles: ['registered_at'],
  subscriptions: ['subscribed_at'],
  presence: ['last_seen'],
};

type Deps = { clock: Clock; database: Pick<Database, 'store' | 'clockAheadMs'>; chores: Chores };

export async function keepTime({ clock, database: { store, clockAheadMs }, chores }: Deps) {
  const { query } = store;
  const measure = async () => clock.correct((await clockAheadMs?.()) ?? 0);

  /** What bears a later date than now was written by a clock that was ahead: whatever comes next would seem older. */
  async function bringBack() {
    for (const [table, columns] of Object.entries(DATES))
      for (const column of columns)
        await query(`UPDATE ${table} SET ${column} = ? WHERE ${column} > ?`, clock.now(), clock.now());
  }

  await measure();
  const known = await one(query<{ value: string }>("SELECT value FROM secrets WHERE name = 'time'"));
  if (known) clock.resume(Number(known.value));

  if (clockAheadMs) chores.every(MEASURE_MS, measure);
  chores.every(1_000, () => (clock.wasSetBack() ? bringBack() : undefined));
  chores.every(SAVE_MS, () =>
    query(
      "INSERT INTO secrets VALUES ('time', ?) ON CONFLICT (name) DO UPDATE SET value = excluded.value",
      String(clock.steady()),
    ),
  );
}
