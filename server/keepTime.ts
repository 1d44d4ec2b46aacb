/**
 * Keeps the gateway's clock right: sets it by the clock of a shared database, stores the time for the gateway's next start, and logs when
 * the machine's clock has jumped.
 */
import type { Chores } from './chores';
import { type Clock, MIN_SUSPICIOUS_CLOCK_JUMP_MS } from './clock';
import type { Database } from './store/database';
import { one } from './store/store';

const CLOCK_SYNC_WITH_DATABASE_INTERVAL_MS = 60_000;
const LAST_KNOWN_TIME_SAVE_INTERVAL_MS = 300_000;
const CLOCK_JUMP_CHECK_INTERVAL_MS = 5_000;

type Deps = {
  clock: Clock;
  database: Pick<Database, 'store' | 'clockAheadMs'>;
  chores: Chores;
  say(line: string): void;
};

/**
 * The sign is dropped, because the words before the number tell the direction. For example,
 * 5,400,000 ms give "1.5 hours", and 180,000,000 ms are 50 hours, which are rounded to "2 days".
 */
const hoursOf = (ms: number) => {
  const hours = Math.abs(ms) / 3_600_000;
  return hours < 48 ? `${hours.toFixed(1)} hours` : `${Math.round(hours / 24)} days`;
};

export async function keepTime({ clock, database: { store, clockAheadMs }, chores, say }: Deps) {
  const { query } = store;
  let lastLoggedJumpMs = 0;
  function tellJump() {
    const ms = clock.doubt();
    // Compares with the jump that was logged last, not with zero. So a jump that lasts is logged
    // once, although this check runs every five seconds.
    if (Math.abs(ms - lastLoggedJumpMs) < MIN_SUSPICIOUS_CLOCK_JUMP_MS) return;
    lastLoggedJumpMs = ms;
    if (!ms) return say('the clock can be trusted again');
    const jump = ms > 0 ? 'the gateway was off, or its clock has jumped ahead' : 'the clock has jumped back';
    say(`${jump} by ${hoursOf(ms)}: nothing is deleted by it until it has held for some hours`);
  }
  const measure = async () => clock.correct((await clockAheadMs?.()) ?? 0);
  const save = () =>
    query(
      "INSERT INTO secrets VALUES ('time', ?) ON CONFLICT (name) DO UPDATE SET value = excluded.value",
      clock.save(),
    );

  await measure();
  // The stored time must be read before the first `save` below, because that overwrites the same
  // row.
  const known = await one(query<{ value: string }>("SELECT value FROM secrets WHERE name = 'time'"));
  if (known) clock.resume(known.value);
  await save();
  tellJump();
  chores.every(CLOCK_JUMP_CHECK_INTERVAL_MS, tellJump);
  // Without the clock of a database, `measure` would only correct by 0 again, so the one call
  // above is enough.
  if (clockAheadMs) chores.every(CLOCK_SYNC_WITH_DATABASE_INTERVAL_MS, measure);
  chores.every(LAST_KNOWN_TIME_SAVE_INTERVAL_MS, save);
}
