/**
 * Measures the free space on the disk, and decides which kinds of data the gateway still accepts. Some space always stays free, because on
 * a full disk the gateway could not even delete delivered envelopes.
 */
import { existsSync, type StatsFs, statfsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import type { Settings } from './settings';
import { sqliteProblem } from './store/sqlite/sqlite';
import type { Sqlite } from './store/sqlite/sqliteStore';
import { storedLimits } from './storedLimits';

/** How much space has to be free on the disk before the gateway accepts each kind of data, as a share of the setting `reservedBytes`. */
const requiredShares = {
  files: 1,
  /**
   * How much has to be free before the gateway accepts envelopes to people who are offline. Unused space inside the database file counts as
   * free, too, because new envelopes can use it.
   */
  mail: 1 / 8,
  /**
   * How much has to be free before the gateway accepts envelopes to people who are online. This is less, because most of them are delivered
   * before they are written to the disk. The rest of the free space is kept for the database's journal.
   */
  live: 1 / 16,
};
const FREE_DISK_SPACE_CACHED_FOR_MS = 100;
const DATABASE_SIZE_CHECK_INTERVAL_MS = 60_000;
const DAY_MS = 86_400_000;
/** The warnings that the gateway logs when the disk gets full. Each one is worse than the one before. */
const troubles = [
  ['files', 'new files are refused'],
  ['mail', 'mail for people who are away is refused'],
  ['live', 'all mail is refused'],
] as const;

export type Disk = {
  hasRoomFor(what: keyof typeof requiredShares): boolean;
  /** How many bytes were free on the disk at the last check. Undefined if this gateway cannot measure the disk. */
  freeBytes(): number | undefined;
};

/**
 * Used for the disk of a remote database if the gateway's operator has not set its size: every kind of data is accepted. If the disk is
 * full, the database refuses new data, and apps send it again later.
 */
export const unmeasuredDisk: Disk = { hasRoomFor: () => true, freeBytes: () => undefined };

type WatchDeps = {
  /** The name of this disk in log lines. */
  name: string;
  settings: Settings;
  /** How many bytes are free inside the database file. */
  spareBytes(): number;
  allowances: Pick<Allowances, 'heaviest'>;
  say(line: string): void;
};

/** Decides by the free space on a disk which kinds of data the gateway still accepts, and logs a warning when that changes. */
function watchRoom({ name, settings, spareBytes, allowances, say }: WatchDeps) {
  let freeBytes: number | undefined;
  /** How many of the warnings in `troubles` apply now. */
  let named = 0;
  let saidAt = 0;

  const has = (what: keyof typeof requiredShares, bytes: number) =>
    bytes >= settings.reservedBytes * requiredShares[what];
  const hasRoomFor = (what: keyof typeof requiredShares, free = freeBytes) =>
    free === undefined || has(what, free) || (what === 'mail' && has('live', free) && has('mail', free + spareBytes()));

  async function nameHeaviest() {
    const most = await allowances.heaviest();
    if (most) say(`the most that one person left here is from ${most.did}: ${Math.ceil(most.bytes / 1024 / 1024)} MB`);
  }

  return {
    hasRoomFor: (what: keyof typeof requiredShares) => hasRoomFor(what),
    freeBytes: () => freeBytes,
    update(bytes: number) {
      freeBytes = bytes;
      const count = (free: number) => troubles.filter(([what]) => !hasRoomFor(what, free)).length;
      const before = named;
      // A warning ends only when a tenth more space is free than the limit below which it begins. Otherwise, near the limit, every envelope
      // that is stored or deleted could cause a log line.
      named = Math.max(count(bytes), Math.min(named, count(bytes / 1.1)));
      // While the disk stays nearly full, the same warning is logged again each day.
      if (named === before && !(named && performance.now() - saidAt >= DAY_MS)) return;
      saidAt = performance.now();
      const trouble = troubles[named - 1];
      say(trouble ? `${name} is nearly full (HALVEX_RESERVED_MB): ${trouble[1]}` : 'the disk has room again');
      if (named > before) nameHeaviest().catch(() => {});
    },
  };
}

/**
 * How many bytes of files can still be stored in this folder. Each file needs an inode, so a disk without free inodes has no space, however
 * many bytes are free. Some file systems, such as btrfs, have no limit for inodes and report 0 of them.
 */
export function freeBytesOf(folder: string, stat: (path: string) => DiskStat = statfsSync): number {
  const { bavail, bsize, files, ffree } = stat(folder);
  const bytes = bavail * bsize;
  return files ? Math.min(bytes, ffree * storedLimits.files.bytes) : bytes;
}
type DiskStat = Pick<StatsFs, 'bavail' | 'bsize' | 'files' | 'ffree'>;

/** If this error was caused by a full disk, returns a text that explains this to the person who runs the gateway. Otherwise undefined. */
export function explainFullDisk(error: unknown, folder: string): string | undefined {
  // If the folder does not exist, the gateway could not create it. So check the disk of the folder that should contain it.
  if (!existsSync(folder)) return explainFullDisk(error, dirname(folder));
  const { bavail, bsize, files, ffree } = statfsSync(folder);
  const ending = 'Remove something from this disk, or use a larger one, and start again.';
  // If no inodes are free, SQLite only reports that it cannot open the file, so this is checked first.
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
    room.update(freeBytesOf(dataDir));
  }
  look();
  return {
    hasRoomFor(what) {
      if (performance.now() - lookedAt > FREE_DISK_SPACE_CACHED_FOR_MS) look();
      return room.hasRoomFor(what);
    },
    freeBytes: room.freeBytes,
  };
}

/**
 * Watches the disk of a remote database. The gateway cannot measure it, so the gateway's operator has set its size. `usedBytes` returns how
 * much of it the database uses.
 */
export function createRemoteDisk({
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
  const look = async () => room.update(diskBytes - (await usedBytes()));
  chores.every(DATABASE_SIZE_CHECK_INTERVAL_MS, look);
  look().catch((error) => report('nobody knows how much room the database has', error));
  return room;
}
