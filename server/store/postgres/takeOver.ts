/**
 * Moves a single gateway to PostgreSQL: copies everything that it has stored into a new database, in one transaction. The data stays in the
 * folder, with a note that it was moved.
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

/** The tables that can be copied row by row, because they have the same columns in SQLite and PostgreSQL. */
const TABLES_COPIED_UNCHANGED_FROM_SQLITE_TO_POSTGRES = [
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
/** How many bytes and rows one statement copies into PostgreSQL. */
const COPY_ROWS_INTO_POSTGRES_AFTER_COLLECTING_BYTES = 1024 * 1024;
const MAX_ROWS_COPIED_INTO_POSTGRES_PER_STATEMENT = 1_000;

export type TakenOver = { accounts: number; letters: number; files: number; bytes: number };

/** Writes rows into a table, in batches that fit into memory. The fields of each row are named like the columns. */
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
    if (
      size > COPY_ROWS_INTO_POSTGRES_AFTER_COLLECTING_BYTES ||
      waiting.length >= MAX_ROWS_COPIED_INTO_POSTGRES_PER_STATEMENT
    )
      await write();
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
  // The gateway's connections are set so that PostgreSQL cancels a transaction that sends no statement for three seconds. This is turned
  // off here, because reading the data folder from a slow disk may take longer.
  await query('SET LOCAL idle_in_transaction_session_timeout = 0');
  for (const table of TABLES_COPIED_UNCHANGED_FROM_SQLITE_TO_POSTGRES)
    await copyRows(query, table, db.prepare(`SELECT * FROM ${table}`).iterate());
  // For each copied row of `late_pushes`, a trigger has written into `text_changes` how much space it uses. These entries are deleted,
  // because the copied table `text_usage` already contains this space, and it would count twice.
  await query('DELETE FROM text_changes');
  for (const [table, rows] of mailRows(db)) await copyRows(query, table, rows);
  const { files, bytes } = await copyFiles(query, folder);
  // The statements that write files do not wait for the disk. This makes the end of the transaction wait until everything is on the disk.
  await query('SET LOCAL synchronous_commit = on');
  const accounts = await one(query<{ count: number }>('SELECT count(*) AS count FROM bundles'));
  const letters = await one(query<{ count: number }>('SELECT count(*) AS count FROM mail'));
  return { accounts: accounts!.count, letters: letters!.count, files, bytes };
}

type Deps = { folder: string; url: string; report(event: string, error: unknown): void };

export async function takeOver({ folder, url, report }: Deps): Promise<TakenOver> {
  const path = join(folder, 'gateway.db');
  if (!existsSync(path)) throw new Error(`There is nothing to take over: ${path} is missing.`);
  // Opening the SQLite database fails if a gateway is still using it. It also fails if the file has to be checked for damage now, and is
  // damaged.
  const { db, closeInOrder } = openDatabaseFile(path);
  const postgres = await openPostgres({ url, report });
  let isSound = false;
  try {
    // Gateways need the lock "schema" when they start. So none can start with the new PostgreSQL database while the data is being copied
    // into it.
    const taken = await postgres.alone('schema', (query) => copyAll(query, db, folder));
    isSound = true;
    try {
      noteMoved(path);
    } catch (error) {
      report('nothing says in the folder that it was taken over', error);
    }
    return taken;
  } finally {
    // If copying has failed, the SQLite file may be damaged. Then it is closed without the note that it is in order, so the gateway checks
    // the whole file at its next start.
    if (isSound) closeInOrder();
    else db.close();
    await postgres.close();
  }
}
