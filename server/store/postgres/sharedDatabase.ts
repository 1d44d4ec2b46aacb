/** The PostgreSQL database that several gateways share: its data, its files, and the messages between these gateways. */
import { findBuilds, joinBuildNames } from '../../builds';
import { createRemoteDisk, unmeasuredDisk } from '../../disk';
import { createSharedMailbox } from '../../mail/shared/sharedMailbox';
import type { Database, DatabaseDeps } from '../database';
import { createPostgresFiles } from './postgresFiles';
import { joinSiblings } from './postgresSiblings';
import { openPostgres } from './postgresStore';

const UNFINISHED_UPLOADS_CLEANUP_INTERVAL_MS = 600_000;
const ADD_CHANGES_TO_STORED_BYTES_PER_PERSON_SQL = `
  WITH gone AS (DELETE FROM text_changes RETURNING did, bytes)
  INSERT INTO text_usage AS kept SELECT did, CAST(sum(bytes) AS BIGINT) FROM gone GROUP BY did ORDER BY did
  ON CONFLICT (did) DO UPDATE SET bytes = kept.bytes + excluded.bytes`;

/**
 * Calculates how many bytes of the database are in use. The database does not get smaller when files are deleted, so the free space inside
 * it is subtracted.
 */
const DATABASE_BYTES_IN_USE_SQL = `
  SELECT pg_database_size(current_database()) - greatest(0, pg_total_relation_size('pieces') - kept) AS used
  FROM (SELECT coalesce(CAST(1.05 * sum(size) AS BIGINT), 0) AS kept FROM contents) AS files`;

type Deps = DatabaseDeps & { url: string };

export async function joinSharedDatabase({ url, ...deps }: Deps): Promise<Database> {
  const { settings, chores, clock, now, report } = deps;
  const store = await openPostgres({ url, report }).catch(({ code, message }) => {
    throw new Error(code ? `HALVEX_DATABASE cannot be used: ${message || code}` : message);
  });
  const builds = joinBuildNames(findBuilds(settings.appDir));
  const siblings = await joinSiblings({ url, builds, query: store.query, chores, now, report });
  const files = createPostgresFiles({ store, clock });
  chores.every(UNFINISHED_UPLOADS_CLEANUP_INTERVAL_MS, files.sweep);
  const usedBytes = async () => (await store.query<{ used: number }>(DATABASE_BYTES_IN_USE_SQL))[0]!.used;
  let closed: Promise<void> | undefined;
  return {
    store,
    siblings,
    files,
    clockAheadMs: () => store.clockAheadMs(clock.machineNow),
    addUpRoom: () => store.query(ADD_CHANGES_TO_STORED_BYTES_PER_PERSON_SQL),
    openDisk: (allowances) =>
      settings.databaseDiskBytes
        ? createRemoteDisk({ ...deps, allowances, diskBytes: settings.databaseDiskBytes, usedBytes })
        : unmeasuredDisk,
    openMailbox: (deps) => createSharedMailbox({ ...deps, postgres: store }),
    // Calls `run` immediately: everything that was written is already on the disk, because PostgreSQL answers only after that.
    whenWritten: (run) => run(),
    close() {
      closed ??= siblings.leave().then(store.close);
      return closed;
    },
  };
}
