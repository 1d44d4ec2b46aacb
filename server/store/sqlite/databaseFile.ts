/** What happens to the database's file before anybody uses it: it is checked, brought to today's tables, and made smaller. */
import { existsSync, readFileSync, rmSync, statfsSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { schema } from './schema';
import { type Database, openDatabase } from './sqlite';

/** Less than this is not worth a copy of the rest. */
const WORTH_GIVING_BACK_BYTES = 64 * 1024 * 1024;
/** Disks forget, too: so often at least the file is looked through, however it was closed. */
const CHECKED_FOR_MS = 30 * 86_400_000;
/** To read so much takes a while, and somebody waits for the gateway. */
const LONG_BYTES = 256 * 1024 * 1024;

/** The one number that a pragma answers. */
export const readNumber = (db: Database, pragma: string): number =>
  Number(Object.values(db.prepare(`PRAGMA ${pragma}`).get() as object)[0]);

/** Lies beside a database that PostgreSQL has taken over. */
const movedFor = (path: string) => `${path}-moved`;

/** What has come since then lies in PostgreSQL: whoever went on here would show people mail of long ago, and lose what is new. */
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

/** Says how the file was left, and when it was last looked through. It lies there only while nobody has the file open. */
const noteFor = (path: string) => `${path}-closed`;
function describe(path: string): string {
  const { size, mtimeMs } = statSync(path);
  return `${size} ${Math.round(mtimeMs)}`;
}

/** When the file was last looked through, if it is as somebody left it who closed it in order. */
function readNote(path: string): number | undefined {
  if (!existsSync(noteFor(path)) || existsSync(`${path}-wal`)) return undefined;
  const [checkedAt, ...left] = readFileSync(noteFor(path), 'utf8').split(' ');
  const isRecent = Math.abs(Date.now() - Number(checkedAt)) < CHECKED_FOR_MS;
  return isRecent && left.join(' ') === describe(path) ? Number(checkedAt) : undefined;
}

export type DatabaseFile = {
  db: Database;
  /** Nothing was lost: the next start need not read all of it. */
  closeInOrder(): void;
};

export function openDatabaseFile(path: string, say: (line: string) => void = () => {}): DatabaseFile {
  // SQLite would begin a new database in it, with a new key and without a word.
  if (existsSync(path) && statSync(path).size === 0)
    throw new Error(`${path} is empty. Put back your last copy of that folder, or delete the file to begin anew.`);
  const known = readNote(path);
  const db = openDatabase(path);
  try {
    // A second gateway on the same data would number its mail like this one: it must not start.
    db.exec('PRAGMA busy_timeout = 1000; PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL');
    rmSync(noteFor(path), { force: true });
    if (known === undefined) {
      if (readNumber(db, 'page_count') * readNumber(db, 'page_size') > LONG_BYTES)
        say('looking through the whole database before anybody can connect');
      check(db);
    }
    const checkedAt = known ?? Date.now();
    // Whatever is deleted is overwritten, too.
    db.exec('PRAGMA secure_delete = ON; PRAGMA cache_size = -16000');
    migrate(db);
    giveBack(db, dirname(path));
    return {
      db,
      closeInOrder() {
        db.close();
        try {
          writeFileSync(noteFor(path), `${checkedAt} ${describe(path)}`);
        } catch {
          // Without room for it, the next start reads all.
        }
      },
    };
  } catch (error) {
    db.close();
    throw error;
  }
}

/** On a damaged file mail would be lost later, one by one. */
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

/** What was deleted leaves room for mail only, until the rest is written anew. */
function giveBack(db: Database, folder: string) {
  const [pageBytes, pages, free] = ['page_size', 'page_count', 'freelist_count'].map((name) =>
    readNumber(db, name),
  ) as [number, number, number];
  const { bavail, bsize } = statfsSync(folder);
  // The copy passes the journal, too.
  const hasRoom = bavail * bsize > 3 * (pages - free) * pageBytes;
  if (free > pages / 2 && free * pageBytes > WORTH_GIVING_BACK_BYTES && hasRoom)
    db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
}
