/** Checks whether this gateway can store data. Load balancers and monitoring systems ask for the result at the path "/health". */
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { Disk } from './disk';
import type { Store } from './store/store';

const GATEWAY_HEALTH_SELF_CHECK_INTERVAL_MS = 10_000;
/** The gateway reports itself as unhealthy only if it could not store data for longer than this. A restart of the database is shorter. */
const MAX_STORAGE_OUTAGE_OF_HEALTHY_GATEWAY_MS = 30_000;

type Deps = { store: Store; disk: Pick<Disk, 'hasRoomFor'>; chores: Chores; clock: Pick<Clock, 'elapsed' | 'now'> };

export function createHealth({ store, disk, chores, clock }: Deps) {
  /**
   * Since when the gateway has not been able to store data: when it began the first of the failed attempts. Undefined if the last attempt
   * succeeded.
   */
  let troubledSince: number | undefined;

  async function look() {
    troubledSince ??= clock.elapsed();
    await store.query(
      "INSERT INTO secrets VALUES ('pulse', ?) ON CONFLICT (name) DO UPDATE SET value = excluded.value",
      String(clock.now()),
    );
    await store.committed();
    if (disk.hasRoomFor('mail')) troubledSince = undefined;
  }

  chores.every(GATEWAY_HEALTH_SELF_CHECK_INTERVAL_MS, look);
  return {
    isSound: () =>
      troubledSince === undefined || clock.elapsed() - troubledSince < MAX_STORAGE_OUTAGE_OF_HEALTHY_GATEWAY_MS,
  };
}

export type Health = ReturnType<typeof createHealth>;
