/** Starts gateways for a test. They are stopped and their data is deleted when it ends. */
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

/** The database that belongs to each data folder, so that a gateway that is started again finds its data. */
const databases = new Map<string, Promise<string>>();

/** Returns the PostgreSQL database for this data folder, or undefined if the tests run with SQLite. */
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

/** Starts several gateways with one database, as a host runs them on several machines. */
export async function runSiblings(count: number, options: GatewayOptions = {}) {
  const databaseUrl = await createDatabase(inject('postgresUrl')!);
  return Promise.all(Array.from({ length: count }, () => runGateway({ databaseUrl, ...options })));
}

/**
 * Locks a mailbox for as long as the transaction lasts. The timeout for idle transactions is off, because the test may be slow on a busy
 * machine.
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

/** Opens the files and backups of a gateway, in this folder or in the database that belongs to it. */
export async function openFiles(dataDir = temporaryFolder()): Promise<Files> {
  const url = await databaseFor(dataDir);
  if (!url) return createDiskFiles(dataDir);
  const store = await openPostgres({ url, report: () => {} });
  onTestFinished(store.close);
  return createPostgresFiles({ store, clock: createClock(Date.now) });
}

/** Copies a data folder as a killed process would leave it. The PostgreSQL database that belongs to it stays in use. */
export function asIfKilled(dataDir: string): string {
  const copy = temporaryFolder();
  const database = databases.get(dataDir);
  if (database) databases.set(copy, database);
  for (;;)
    try {
      cpSync(dataDir, copy, { recursive: true });
      return copy;
    } catch (error) {
      // A file was renamed while it was copied, so this tries again.
      if ((error as { code?: string }).code !== 'ENOENT') throw error;
    }
}
