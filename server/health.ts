/** Whether this gateway can keep what it is given: load balancers and whoever watches it ask at "/health". */
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { Disk } from './disk';
import type { Store } from './store/store';

const LOOK_EVERY_MS = 10_000;
/** A restart of the database takes less, and nobody has to hear of it. */
const MOST_TROUBLE_MS = 30_000;

type Deps = { store: Store; disk: Pick<Disk, 'hasRoomFor'>; chores: Chores; clock: Pick<Clock, 'elapsed' | 'now'> };

export function createHealth({ store, disk, chores, clock }: Deps) {
  /** Nothing has been kept since then, though something should have been. */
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

  chores.every(LOOK_EVERY_MS, look);
  return {
    isSound: () => troubledSince === undefined || clock.elapsed() - troubledSince < MOST_TROUBLE_MS,
  };
}

export type Health = ReturnType<typeof createHealth>;
