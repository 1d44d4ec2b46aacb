/** Where several gateways keep what belongs to all of them, and hear of each other. */
import type { Chores } from '../../chores';
import { createSharedMailbox, type SharedMailboxDeps } from '../../mail/sharedMailbox';
import { createPostgresFiles } from './postgresFiles';
import { joinSiblings } from './postgresSiblings';
import { openPostgres } from './postgresStore';

const SWEEP_MS = 600_000;

type Deps = { url: string; chores: Chores; now(): number; report(event: string, error: unknown): void };

export async function joinSharedDatabase({ url, chores, now, report }: Deps) {
  const store = await openPostgres({ url, report });
  const siblings = await joinSiblings({ url, query: store.query, chores, now, report });
  const files = createPostgresFiles({ store, now });
  chores.every(SWEEP_MS, files.sweep);
  let left: Promise<void> | undefined;
  return {
    store,
    siblings,
    files,
    openMailbox: (deps: Omit<SharedMailboxDeps, 'postgres'>) => createSharedMailbox({ ...deps, postgres: store }),
    clockAheadMs: await store.clockAheadMs(),
    leave() {
      left ??= siblings.leave().then(store.close);
      return left;
    },
  };
}
