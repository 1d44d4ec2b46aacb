/** Starts gateways for a test. When the test ends, they are stopped, and their data is deleted. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inject, onTestFinished } from 'vitest';
import type { Did } from '../../src/foundation/records';
import { createClock } from '../clock';
import { type GatewayOptions, startGateway } from '../gateway';
import { createDiskFiles } from '../store/diskFiles';
import type { Files } from '../store/files';
import { createPostgresFiles } from '../store/postgres/postgresFiles';
import { openPostgres } from '../store/postgres/postgresStore';
import type { Query } from '../store/store';
import { createDatabase } from './postgres';

/** For each data folder, the address of its PostgreSQL database. So a gateway that is started again with the same folder finds its data. */
const databases = new Map<string, Promise<string>>();

/** Returns the address of the PostgreSQL database that belongs to this data folder. Undefined if the tests run with SQLite. */
async function databaseFor(dataDir: string | undefined): Promise<string | undefined> {
  const server = inject('postgresUrl');
  if (!server) return undefined;
  const database = (dataDir && databases.get(dataDir)) || createDatabase(server);
  if (dataDir) databases.set(dataDir, database);
  return database;
}

export async function runGateway(options: GatewayOptions = {}) {
  const all = { databaseUrl: await databaseFor(options.dataDir), ...options };
  if (!all.databaseUrl) await import('../../scripts/needSqlite');
  const gateway = await startGateway(all);
  onTestFinished(() => gateway.stop());
  return gateway;
}

/** Starts several gateways with a common database, as if on several machines. */
export async function runSiblings(count: number, options: GatewayOptions = {}) {
  const databaseUrl = await createDatabase(inject('postgresUrl')!);
  return Promise.all(Array.from({ length: count }, () => runGateway({ databaseUrl, ...options })));
}

/**
 * Locks a person's mailbox until the transaction of `query` ends. The gateway's connections are set so that PostgreSQL cancels a
 * transaction that sends no statement for three seconds. This is turned off here, because a test may be slow on a busy machine.
 */
export async function lockMailbox(query: Query, did: Did): Promise<void> {
  await query("SELECT set_config('idle_in_transaction_session_timeout', '0', true)");
  await query('SELECT 1 FROM people WHERE did = ? FOR UPDATE', did);
}

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'halvex-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Opens the stored files and backups of the gateway with this data folder. If the tests run with PostgreSQL, they are in its database. */
export async function openFiles(dataDir = temporaryFolder()): Promise<Files> {
  const url = await databaseFor(dataDir);
  if (!url) return createDiskFiles(dataDir);
  const store = await openPostgres({ url, report: () => {} });
  onTestFinished(store.close);
  return createPostgresFiles({ store, clock: createClock(Date.now) });
}

/**
 * Copies a data folder as it would be after the gateway was killed, and returns the copy. If the tests run with PostgreSQL, both folders
 * belong to the same database.
 */
export function asIfKilled(dataDir: string): string {
  const copy = temporaryFolder();
  const database = databases.get(dataDir);
  if (database) databases.set(copy, database);
  for (;;)
    try {
      cpSync(dataDir, copy, { recursive: true });
      return copy;
    } catch (error) {
      // The gateway has renamed a file while the folder was being copied, so copying begins again.
      if ((error as { code?: string }).code !== 'ENOENT') throw error;
    }
}
