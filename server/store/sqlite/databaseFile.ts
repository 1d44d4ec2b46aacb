/** Prepares the SQLite file before it is used: checks it, updates its tables, and makes it smaller. */
import { existsSync, readFileSync, rmSync, statfsSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { schema } from './schema';
import { type Database, openDatabase } from './sqlite';

/** The database file is only made smaller if this frees at least so much space, because the rest has to be copied. */
const MIN_BYTES_FREED_BY_SHRINKING = 64 * 1024 * 1024;
/** The database file is checked at least this often, even if it was always closed in order, because disks can lose data. */
const DATABASE_CHECK_INTERVAL_MS = 30 * 86_400_000;
/** Checking a database file that is larger than this takes a while, so the log says why nobody can connect yet. */
const LARGE_DATABASE_BYTES = 256 * 1024 * 1024;

/** Returns the number that a pragma answers. */
export const readNumber = (db: Database, pragma: string): number =>
  Number(Object.values(db.prepare(`PRAGMA ${pragma}`).get() as object)[0]);

/** The file that marks a database as moved to PostgreSQL. */
const movedFor = (path: string) => `${path}-moved`;

/** Marks a database as moved to PostgreSQL. A gateway that went on using it would deliver old messages again, and lose the new ones. */
export const noteMoved = (path: string): void =>
  writeFileSync(
    movedFor(path),
    'PostgreSQL keeps all of this since then. Delete this file to go on with the folder all the same.\n',
  );

export function refuseMoved(path: string) {
  if (existsSync(movedFor(path)))
    throw new Error(`PostgreSQL has taken this folder over, and HALVEX_DATABASE is missing.
To go on with the folder as it was then, delete ${movedFor(path)}.`);
}

/** The file that says how the database was left, and when it was last checked. It only exists while nobody has the database open. */
const noteFor = (path: string) => `${path}-closed`;
function describe(path: string): string {
  const { size, mtimeMs } = statSync(path);
  return `${size} ${Math.round(mtimeMs)}`;
}

/**
 * Returns when the database was last checked. Undefined if it has to be checked now, because it was not closed in order or has changed
 * since.
 */
function readNote(path: string): number | undefined {
  if (!existsSync(noteFor(path)) || existsSync(`${path}-wal`)) return undefined;
  const [checkedAt, ...left] = readFileSync(noteFor(path), 'utf8').split(' ');
  const isRecent = Math.abs(Date.now() - Number(checkedAt)) < DATABASE_CHECK_INTERVAL_MS;
  return isRecent && left.join(' ') === describe(path) ? Number(checkedAt) : undefined;
}

export type DatabaseFile = {
  db: Database;
  /** Closes the file after a run without errors, so that the next start need not check all of it. */
  closeInOrder(): void;
};

export function openDatabaseFile(path: string, say: (line: string) => void = () => {}): DatabaseFile {
  // SQLite would silently create a new database in an empty file, and the gateway would get a new key.
  if (existsSync(path) && statSync(path).size === 0)
    throw new Error(`${path} is empty. Put back your last copy of that folder, or delete the file to begin anew.`);
  const known = readNote(path);
  const db = openDatabase(path);
  try {
    // The lock keeps a second gateway from starting with the same file, because both would give the same numbers to different envelopes.
    db.exec('PRAGMA busy_timeout = 1000; PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL');
    rmSync(noteFor(path), { force: true });
    if (known === undefined) {
      if (readNumber(db, 'page_count') * readNumber(db, 'page_size') > LARGE_DATABASE_BYTES)
        say('looking through the whole database before anybody can connect');
      check(db);
    }
    const checkedAt = known ?? Date.now();
    // `secure_delete` overwrites everything that is deleted.
    db.exec('PRAGMA secure_delete = ON; PRAGMA cache_size = -16000');
    migrate(db);
    shrink(db, dirname(path));
    return {
      db,
      closeInOrder() {
        db.close();
        try {
          writeFileSync(noteFor(path), `${checkedAt} ${describe(path)}`);
        } catch {
          // If the disk has no space for this note, the next start checks the whole database file.
        }
      },
    };
  } catch (error) {
    db.close();
    throw error;
  }
}

/** A gateway must not start with a damaged file, because it would lose messages one by one. */
function check(db: Database) {
  const [found] = Object.values(db.prepare('PRAGMA quick_check(1)').get() as object);
  if (found !== 'ok') throw Object.assign(new Error(String(found).replace(/^.*\n/, '')), { code: 'SQLITE_CORRUPT' });
}

function migrate(db: Database) {
  const version = readNumber(db, 'user_version');
  if (version > schema.length) throw new Error('The data directory belongs to a newer version of the gateway');
  for (let step = version; step < schema.length; step++)
    db.exec(`BEGIN IMMEDIATE; ${schema[step]}; PRAGMA user_version = ${step + 1}; COMMIT`);
}

/** Makes the file smaller if much of it is empty. Otherwise only new envelopes can use this space, but not uploaded files. */
function shrink(db: Database, folder: string) {
  const [pageBytes, pages, free] = ['page_size', 'page_count', 'freelist_count'].map((name) =>
    readNumber(db, name),
  ) as [number, number, number];
  const { bavail, bsize } = statfsSync(folder);
  // Making the file smaller needs three times the space of its content, because the copy is also written to the journal.
  const hasRoom = bavail * bsize > 3 * (pages - free) * pageBytes;
  if (free > pages / 2 && free * pageBytes > MIN_BYTES_FREED_BY_SHRINKING && hasRoom)
    db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
}
