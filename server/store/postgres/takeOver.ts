/**
 * Copies everything that a single gateway has stored into a new PostgreSQL database, in one transaction. The data folder stays as it is.
 */
import { createReadStream, existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createClock } from '../../clock';
import { noteMoved, openDatabaseFile } from '../sqlite/databaseFile';
import type { Database } from '../sqlite/sqlite';
import { one, type Query, withoutNul } from '../store';
import { createPostgresFiles } from './postgresFiles';
import { openPostgres } from './postgresStore';
import { mailRows } from './takeOverMail';

/** Tables with the same names and columns in both databases. */
const COPIED_TABLES = [
  'secrets',
  'bundles',
  'handles',
  'vault_copies',
  'ended_passwords',
  'account_people',
  'homes',
  'files',
  'subscriptions',
  'group_logs',
  'commits',
  'presence',
  'visible',
  'other_friends',
  'wakes',
  'late_pushes',
  'text_usage',
];
/** Limits for the rows that are copied at once. */
const MAX_BYTES_COPIED_AT_ONCE = 1024 * 1024;
const MAX_ROWS_COPIED_AT_ONCE = 1_000;

export type TakenOver = { accounts: number; letters: number; files: number; bytes: number };

/** Writes rows in batches that fit into memory. Each row has the columns of its table. */
async function copyRows(query: Query, table: string, rows: Iterable<unknown>) {
  let waiting: string[] = [];
  let size = 0;
  async function write() {
    if (!waiting.length) return;
    const columns = Object.keys(JSON.parse(waiting[0]!)).join(', ');
    await query(
      `INSERT INTO ${table} (${columns}) SELECT ${columns} FROM json_populate_recordset(NULL::${table}, ?::json)`,
      `[${waiting.join(',')}]`,
    );
    waiting = [];
    size = 0;
  }
  for (const row of rows) {
    const text = JSON.stringify(row, (_, value) => withoutNul(value));
    waiting.push(text);
    size += text.length;
    if (size > MAX_BYTES_COPIED_AT_ONCE || waiting.length >= MAX_ROWS_COPIED_AT_ONCE) await write();
  }
  await write();
}

async function copyFiles(query: Query, folder: string) {
  const store = { query, alone: <T>(_: string, work: (query: Query) => Promise<T>) => work(query) };
  const files = createPostgresFiles({ store, clock: createClock(Date.now) });
  const total = { files: 0, bytes: 0 };
  for (const kind of ['blobs', 'backups'])
    for (const part of await namesIn(join(folder, kind)))
      for (const name of await namesIn(join(folder, kind, part))) {
        const path = `${kind}/${part}/${name}`;
        async function* read() {
          for await (const chunk of createReadStream(join(folder, path))) {
            total.bytes += chunk.length;
            yield chunk;
          }
        }
        await files.write(read(), () => path);
        total.files++;
      }
  return total;
}
const namesIn = (folder: string): Promise<string[]> =>
  readdir(folder).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });

async function copyAll(query: Query, db: Database, folder: string): Promise<TakenOver> {
  if ((await query('SELECT 1 FROM secrets LIMIT 1')).length)
    throw new Error('This PostgreSQL belongs to a gateway already. Only an empty one can take over a folder.');
  // Turns off the timeout for idle transactions, because reading from a slow disk may take long.
  await query('SET LOCAL idle_in_transaction_session_timeout = 0');
  for (const table of COPIED_TABLES) await copyRows(query, table, db.prepare(`SELECT * FROM ${table}`).iterate());
  // Triggers have noted sizes that `text_usage` already contains, so these notes are deleted.
  await query('DELETE FROM text_changes');
  for (const [table, rows] of mailRows(db)) await copyRows(query, table, rows);
  const { files, bytes } = await copyFiles(query, folder);
  // Files were written without waiting for the disk, so the end of the transaction has to wait for the disk.
  await query('SET LOCAL synchronous_commit = on');
  const accounts = await one(query<{ count: number }>('SELECT count(*) AS count FROM bundles'));
  const letters = await one(query<{ count: number }>('SELECT count(*) AS count FROM mail'));
  return { accounts: accounts!.count, letters: letters!.count, files, bytes };
}

type Deps = { folder: string; url: string; report(event: string, error: unknown): void };

export async function takeOver({ folder, url, report }: Deps): Promise<TakenOver> {
  const path = join(folder, 'gateway.db');
  if (!existsSync(path)) throw new Error(`There is nothing to take over: ${path} is missing.`);
  // Fails if a gateway is using the folder, or if its database is damaged.
  const { db, closeInOrder } = openDatabaseFile(path);
  const postgres = await openPostgres({ url, report });
  let isSound = false;
  try {
    // The lock "schema" keeps gateways from starting with the new database meanwhile.
    const taken = await postgres.alone('schema', (query) => copyAll(query, db, folder));
    isSound = true;
    try {
      noteMoved(path);
    } catch (error) {
      report('nothing says in the folder that it was taken over', error);
    }
    return taken;
  } finally {
    // If copying failed, the file may be damaged. It is not marked as closed in order, so the next start checks all of it.
    if (isSound) closeInOrder();
    else db.close();
    await postgres.close();
  }
}
