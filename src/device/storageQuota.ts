/** How much the browser lets this app keep, and whether it may clear it. */
import type { DirectoryName } from './persistedNames';

export type StorageEstimate = { usage: number; quota: number; usageRatio: number };

const PROBED: DirectoryName = 'media-cache';
const KB = 1_024;
const MB = KB * KB;
const GB = KB * MB;

export const StorageQuota = {
  /** Asks the browser never to clear the app's data by itself. */
  requestPersistence: async (): Promise<boolean> =>
    (await globalThis.navigator?.storage?.persist?.().catch(() => false)) ?? false,

  /** Asks nobody. */
  isPersisted: async (): Promise<boolean> =>
    (await globalThis.navigator?.storage?.persisted?.().catch(() => false)) ?? false,

  async estimate(): Promise<StorageEstimate> {
    const { usage = 0, quota = 0 } = (await globalThis.navigator?.storage?.estimate?.().catch(() => null)) ?? {};
    return { usage, quota, usageRatio: quota ? usage / quota : 0 };
  },

  /** What goes with an account, without the app's own files. Browsers that do not tell them apart name all together. */
  async clearable(): Promise<number> {
    type Details = { usage?: number; usageDetails?: { indexedDB?: number; fileSystem?: number } };
    const estimate: Details | null = (await globalThis.navigator?.storage?.estimate?.().catch(() => null)) ?? null;
    const { usage = 0, usageDetails } = estimate ?? {};
    return usageDetails ? (usageDetails.indexedDB ?? 0) + (usageDetails.fileSystem ?? 0) : usage;
  },

  /**
   * Whether so much more can be kept. Some browsers name the same room on every device, so as not to tell people apart by it; but
   * a file that is made that long, and never written, is refused where there is no room. The others are believed.
   */
  async hasRoomFor(bytes: number): Promise<boolean> {
    try {
      const root = await navigator.storage.getDirectory();
      const folder = await root.getDirectoryHandle(PROBED, { create: true });
      const writer = await (await folder.getFileHandle('room', { create: true })).createWritable();
      try {
        await writer.truncate(bytes);
      } finally {
        await writer.abort().catch(() => undefined);
        await folder.removeEntry('room').catch(() => undefined);
      }
      return true;
    } catch (error) {
      if ((error as Error | null)?.name === 'QuotaExceededError') return false;
      const { usage, quota } = await StorageQuota.estimate();
      return !quota || quota - usage >= bytes;
    }
  },

  formatBytes(bytes: number): string {
    if (bytes < KB) return `${bytes} B`;
    if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`;
    return bytes < GB ? `${(bytes / MB).toFixed(1)} MB` : `${(bytes / GB).toFixed(2)} GB`;
  },
};
