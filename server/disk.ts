/** What the disk has left, and what may still use it. On a full one not even a delivered letter could be removed. */
import { existsSync, type StatsFs, statfsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import type { Settings } from './settings';
import { sqliteProblem } from './store/sqlite/sqlite';
import type { Sqlite } from './store/sqlite/sqliteStore';
import { storedLimits } from './storedLimits';

/** What comes in is taken while this share of `reservedBytes` is left. */
const left = {
  files: 1,
  /** Mail for people who are away. Room inside the database counts, too: mail that was fetched leaves it there. */
  mail: 1 / 8,
  /**
   * Mail for people who are there: they take it at once, so it hardly touches the disk. The database's journal needs
   * it, too.
   */
  live: 1 / 16,
};
const LOOK_EVERY_MS = 100;
const MEASURE_MS = 60_000;
const DAY_MS = 86_400_000;
/** From bad to worse. */
const troubles = [
  ['files', 'new files are refused'],
  ['mail', 'mail for people who are away is refused'],
  ['live', 'all mail is refused'],
] as const;

export type Disk = {
  hasRoomFor(what: keyof typeof left): boolean;
  /** As of the last look. Undefined where nobody here can look. */
  freeBytes(): number | undefined;
};

/**
 * That of a database elsewhere, while nobody has said how large it is. When it is full, the database refuses what comes, and people
 * send it again.
 */
export const unseenDisk: Disk = { hasRoomFor: () => true, freeBytes: () => undefined };

type WatchDeps = {
  /** As the log names it. */
  name: string;
  settings: Settings;
  /** Room inside the database. */
  spareBytes(): number;
  allowances: Pick<Allowances, 'heaviest'>;
  say(line: string): void;
};

/** Says who may still use what is left, and the host reads when that changes. */
function watchRoom({ name, settings, spareBytes, allowances, say }: WatchDeps) {
  let freeBytes: number | undefined;
  /** How many of the troubles the log has named. */
  let named = 0;
  let saidAt = 0;

  const has = (what: keyof typeof left, bytes: number) => bytes >= settings.reservedBytes * left[what];
  const hasRoomFor = (what: keyof typeof left, free = freeBytes) =>
    free === undefined || has(what, free) || (what === 'mail' && has('live', free) && has('mail', free + spareBytes()));

  async function nameHeaviest() {
    const most = await allowances.heaviest();
    if (most) say(`the most that one person left here is from ${most.did}: ${Math.ceil(most.bytes / 1024 / 1024)} MB`);
  }

  return {
    hasRoomFor: (what: keyof typeof left) => hasRoomFor(what),
    freeBytes: () => freeBytes,
    see(bytes: number) {
      freeBytes = bytes;
      const count = (free: number) => troubles.filter(([what]) => !hasRoomFor(what, free)).length;
      const before = named;
      // It takes a tenth more to be better, or letters that come and go would fill the log.
      named = Math.max(count(bytes), Math.min(named, count(bytes / 1.1)));
      // It is said once more each day that it lasts.
      if (named === before && !(named && performance.now() - saidAt >= DAY_MS)) return;
      saidAt = performance.now();
      const trouble = troubles[named - 1];
      say(trouble ? `${name} is nearly full (HALVEX_RESERVED_MB): ${trouble[1]}` : 'the disk has room again');
      if (named > before) nameHeaviest().catch(() => {});
    },
  };
}

/**
 * What files can still use there. A disk without free inodes takes no file, however many bytes it has left. Some file
 * systems, such as btrfs, have no limit for inodes and report none.
 */
export function freeBytesOf(folder: string, stat: (path: string) => DiskStat = statfsSync): number {
  const { bavail, bsize, files, ffree } = stat(folder);
  const bytes = bavail * bsize;
  return files ? Math.min(bytes, ffree * storedLimits.files.bytes) : bytes;
}
type DiskStat = Pick<StatsFs, 'bavail' | 'bsize' | 'files' | 'ffree'>;

/** Why nothing can be written there, in the words of a host. Undefined when the disk is not the reason, as far as it can tell. */
export function explainFullDisk(error: unknown, folder: string): string | undefined {
  // It may be what could not be made.
  if (!existsSync(folder)) return explainFullDisk(error, dirname(folder));
  const { bavail, bsize, files, ffree } = statfsSync(folder);
  const ending = 'Remove something from this disk, or use a larger one, and start again.';
  // SQLite only says that it cannot open the file.
  if (files && !ffree) return `The disk under ${folder} has no inodes left: there are too many files on it. ${ending}`;
  if ((error as { code?: string }).code !== 'ENOSPC' && sqliteProblem(error) !== 'FULL') return undefined;
  return `The disk under ${folder} is full: ${Math.floor((bavail * bsize) / 1024)} kB are left. ${ending}`;
}

type Deps = Pick<WatchDeps, 'settings' | 'allowances' | 'say'>;

export function createDisk({
  dataDir,
  sqlite,
  ...deps
}: Deps & { dataDir: string; sqlite: Pick<Sqlite, 'spareBytes'> }): Disk {
  const room = watchRoom({ ...deps, name: `the disk under ${dataDir}`, spareBytes: sqlite.spareBytes });
  let lookedAt = 0;
  function look() {
    lookedAt = performance.now();
    room.see(freeBytesOf(dataDir));
  }
  look();
  return {
    hasRoomFor(what) {
      if (performance.now() - lookedAt > LOOK_EVERY_MS) look();
      return room.hasRoomFor(what);
    },
    freeBytes: room.freeBytes,
  };
}

/** That of a database elsewhere, whose size the host has named. `usedBytes`: what lies on it. */
export function createNamedDisk({
  diskBytes,
  usedBytes,
  chores,
  report,
  ...deps
}: Deps & {
  diskBytes: number;
  usedBytes(): Promise<number>;
  chores: Chores;
  report(event: string, error: unknown): void;
}): Disk {
  const room = watchRoom({ ...deps, name: 'the disk of the database', spareBytes: () => 0 });
  const look = async () => room.see(diskBytes - (await usedBytes()));
  chores.every(MEASURE_MS, look);
  look().catch((error) => report('nobody knows how much room the database has', error));
  return room;
}
