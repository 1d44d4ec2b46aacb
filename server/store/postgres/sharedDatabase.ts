/** Where several gateways keep what belongs to all of them, and hear of each other. */
import { findBuilds, writeNames } from '../../builds';
import { unseenDisk } from '../../disk';
import { createSharedMailbox } from '../../mail/shared/sharedMailbox';
import type { Database, DatabaseDeps } from '../database';
import { createPostgresFiles } from './postgresFiles';
import { joinSiblings } from './postgresSiblings';
import { openPostgres } from './postgresStore';

const SWEEP_MS = 600_000;

type Deps = DatabaseDeps & { url: string };

export async function joinSharedDatabase({ url, settings, chores, now, report }: Deps): Promise<Database> {
  const store = await openPostgres({ url, report }).catch(({ code, message }) => {
    throw new Error(code ? `HALVEX_DATABASE cannot be used: ${message || code}` : message);
  });
  const builds = writeNames(findBuilds(settings.appDir));
  const siblings = await joinSiblings({ url, builds, query: store.query, chores, now, report });
  const files = createPostgresFiles({ store, now });
  chores.every(SWEEP_MS, files.sweep);
  let closed: Promise<void> | undefined;
  return {
    store,
    siblings,
    files,
    clockAheadMs: await store.clockAheadMs(),
    openDisk: () => unseenDisk,
    openMailbox: (deps) => createSharedMailbox({ ...deps, postgres: store }),
    // It answers once that is done.
    whenWritten: (run) => run(),
    close() {
      closed ??= siblings.leave().then(store.close);
      return closed;
    },
  };
}
