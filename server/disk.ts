/** What the disk has left, and what may still use it. On a full one not even a delivered letter could be removed. */
import { statfsSync } from 'node:fs';
import type { Allowances } from './allowances';
import type { Settings } from './settings';
import type { Sqlite } from './store/sqlite/sqliteStore';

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

/** That of a database elsewhere. When it is full, the database refuses what comes, and people send it again. */
export const unseenDisk: Disk = { hasRoomFor: () => true, freeBytes: () => undefined };

type Deps = {
  dataDir: string;
  settings: Settings;
  sqlite: Pick<Sqlite, 'spareBytes'>;
  allowances: Pick<Allowances, 'heaviest'>;
  say(line: string): void;
};

export function createDisk({ dataDir, settings, sqlite, allowances, say }: Deps): Disk {
  let lookedAt = 0;
  let freeBytes = 0;
  /** How many of the troubles the log has named. */
  let named = 0;

  const has = (what: keyof typeof left, bytes: number) => bytes >= settings.reservedBytes * left[what];
  const hasRoomFor = (what: keyof typeof left, free = freeBytes) =>
    has(what, free) || (what === 'mail' && has('live', free) && has('mail', free + sqlite.spareBytes()));

  function look() {
    lookedAt = performance.now();
    const { bavail, bsize } = statfsSync(dataDir);
    freeBytes = bavail * bsize;
    const count = (free: number) => troubles.filter(([what]) => !hasRoomFor(what, free)).length;
    const before = named;
    // It takes a tenth more to be better, or letters that come and go would fill the log.
    named = Math.max(count(freeBytes), Math.min(named, count(freeBytes / 1.1)));
    if (named === before) return;
    const trouble = troubles[named - 1];
    say(trouble ? `the disk under ${dataDir} is nearly full: ${trouble[1]}` : 'the disk has room again');
    if (named > before) nameHeaviest().catch(() => {});
  }

  async function nameHeaviest() {
    const most = await allowances.heaviest();
    if (most) say(`the most that one person left here is from ${most.did}: ${Math.ceil(most.bytes / 1024 / 1024)} MB`);
  }

  look();

  return {
    hasRoomFor(what) {
      if (performance.now() - lookedAt > LOOK_EVERY_MS) look();
      return hasRoomFor(what);
    },
    freeBytes: () => freeBytes,
  };
}
