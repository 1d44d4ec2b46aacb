/** What the disk has left, and what may still use it. On a full one not even a delivered letter could be removed. */
import { statfsSync } from 'node:fs';
import type { Settings } from './settings';

/** Of `reservedBytes`, so much has to be left for what comes in. */
const left = {
  files: 1,
  /** For people who are away. */
  mail: 1 / 8,
  /** For people who are there: they take it at once, so it hardly touches the disk. */
  live: 1 / 16,
};
const LOOK_EVERY_MS = 100;

export type Disk = { hasRoomFor(what: keyof typeof left): boolean };

export function createDisk(dataDir: string, settings: Settings, log: (line: string) => void): Disk {
  let lookedAt = 0;
  let freeBytes = 0;
  let isFull = false;

  function look() {
    lookedAt = performance.now();
    const { bavail, bsize } = statfsSync(dataDir);
    freeBytes = bavail * bsize;
    const wasFull = isFull;
    isFull = freeBytes < settings.reservedBytes * left.mail;
    if (isFull && !wasFull) log(`[gateway] the disk under ${dataDir} is full: mail for people who are away is refused`);
    if (!isFull && wasFull) log('[gateway] the disk has room again');
  }

  look();

  return {
    hasRoomFor(what) {
      if (performance.now() - lookedAt > LOOK_EVERY_MS) look();
      return freeBytes >= settings.reservedBytes * left[what];
    },
  };
}
