/**
 * Prepares the SQLite file of a gateway when it starts: checks it for damage, updates its tables, and makes it smaller if much of it is
 * empty.
 */
import { existsSync, readFileSync, rmSync, statfsSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { schema } from './schema';
import { type Database, openDatabase } from './sqlite';

/**
 * The database file is made smaller only if at least this many bytes in it are unused, because all remaining data has to be copied for it.
 */
const MIN_UNUSED_BYTES_TO_SHRINK_DATABASE_FILE = 64 * 1024 * 1024;
/**
 * The whole file is checked for damage at the first start after this time, even if it was always closed without errors, because disks can
 * lose data.
 */
const MAX_DATABASE_CHECK_AGE_AT_GATEWAY_START_MS = 30 * 86_400_000;
/** If the database file is larger than this, checking it for damage takes so long that the gateway logs why nobody can connect yet. */
const LOG_DATABASE_CHECK_ABOVE_SIZE_BYTES = 256 * 1024 * 1024;

/** Reads a number from SQLite, such as the size of its pages (`page_size`). */
export const readNumber = (db: Database, pragma: string): number =>
  Number(Object.values(db.prepare(`PRAGMA ${pragma}`).get() as object)[0]);

/** The name of the file that says that this database was moved to PostgreSQL. */
const movedFor = (path: string) => `${path}-moved`;

/**
 * Notes that this database was moved to PostgreSQL, so that no gateway starts with it by mistake. It would deliver old messages again, and
 * the new ones in PostgreSQL would not arrive.
 */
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

/**
 * The name of a file that is written when the database was closed without errors. It says when the database was last checked for damage.
 * While a gateway uses the database, this file does not exist.
 */
const noteFor = (path: string) => `${path}-closed`;
function describe(path: string): string {
  const { size, mtimeMs } = statSync(path);
  return `${size} ${Math.round(mtimeMs)}`;
}

/**
 * Returns when the database was last checked for damage. Undefined if it has to be checked now: if it was not closed in order, has changed
 * since, or was last checked a month ago.
 */
function readNote(path: string): number | undefined {
  if (!existsSync(noteFor(path)) || existsSync(`${path}-wal`)) return undefined;
  const [checkedAt, ...left] = readFileSync(noteFor(path), 'utf8').split(' ');
  const isRecent = Math.abs(Date.now() - Number(checkedAt)) < MAX_DATABASE_CHECK_AGE_AT_GATEWAY_START_MS;
  return isRecent && left.join(' ') === describe(path) ? Number(checkedAt) : undefined;
}

export type DatabaseFile = {
  db: Database;
  /** Closes the database after a run without errors. Then the gateway's next start need not check the whole file for damage. */
  closeInOrder(): void;
};

export function openDatabaseFile(path: string, say: (line: string) => void = () => {}): DatabaseFile {
  // If the file is empty, something has gone wrong. SQLite would create a new database in it without an error, and the gateway would start
  // with a new key and no data.
  if (existsSync(path) && statSync(path).size === 0)
    throw new Error(`${path} is empty. Put back your last copy of that folder, or delete the file to begin anew.`);
  const known = readNote(path);
  const db = openDatabase(path);
  try {
    // Locks the file, so that a second gateway cannot start with it. Both would give the same numbers to different envelopes.
    db.exec('PRAGMA busy_timeout = 1000; PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL');
    rmSync(noteFor(path), { force: true });
    if (known === undefined) {
      if (readNumber(db, 'page_count') * readNumber(db, 'page_size') > LOG_DATABASE_CHECK_ABOVE_SIZE_BYTES)
        say('looking through the whole database before anybody can connect');
      check(db);
    }
    const checkedAt = known ?? Date.now();
    // `secure_delete` overwrites deleted data with zeros, so that nobody can read delivered messages from the disk.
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
          // The disk has no space for the note that the database was closed in order. So the gateway will check the whole file at its next
          // start.
        }
      },
    };
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Fails if the database is damaged. With a damaged database, a gateway would lose single messages without anybody noticing. */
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

/** Makes the database file smaller if more than half of it is empty. Uploaded files are outside it, and cannot use the empty space. */
function shrink(db: Database, folder: string) {
  const [pageBytes, pages, free] = ['page_size', 'page_count', 'freelist_count'].map((name) =>
    readNumber(db, name),
  ) as [number, number, number];
  const { bavail, bsize } = statfsSync(folder);
  // Making the database file smaller needs free disk space of twice its content, because the content is copied, and then written to the
  // journal as well. The rest is a reserve.
  const hasRoom = bavail * bsize > 3 * (pages - free) * pageBytes;
  if (free > pages / 2 && free * pageBytes > MIN_UNUSED_BYTES_TO_SHRINK_DATABASE_FILE && hasRoom)
    db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
}
