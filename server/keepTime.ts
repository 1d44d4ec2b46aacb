/** Keeps the gateway's clock right, and knows after a restart what time it was before. */
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { Database } from './store/database';
import { one } from './store/store';

const MEASURE_MS = 60_000;
const SAVE_MS = 300_000;

type Deps = { clock: Clock; database: Pick<Database, 'store' | 'clockAheadMs'>; chores: Chores };

export async function keepTime({ clock, database: { store, clockAheadMs }, chores }: Deps) {
  const { query } = store;
  const measure = async () => clock.correct((await clockAheadMs?.()) ?? 0);
  const save = () =>
    query(
      "INSERT INTO secrets VALUES ('time', ?) ON CONFLICT (name) DO UPDATE SET value = excluded.value",
      clock.save(),
    );

  await measure();
  const known = await one(query<{ value: string }>("SELECT value FROM secrets WHERE name = 'time'"));
  if (known) clock.resume(known.value);
  await save();
  if (clockAheadMs) chores.every(MEASURE_MS, measure);
  chores.every(SAVE_MS, save);
}
