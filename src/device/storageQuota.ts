/** How much data this app may store in the browser, and whether the browser may delete it. */
import type { DirectoryName } from './persistedNames';

export type StorageEstimate = { usage: number; quota: number; usageRatio: number };

const PROBE_DIRECTORY: DirectoryName = 'media-cache';
const KB = 1_024;
const MB = KB * KB;
const GB = KB * MB;

export const StorageQuota = {
  /** Asks the browser never to delete the app's data by itself. False if it refuses. */
  requestPersistence: async (): Promise<boolean> =>
    (await globalThis.navigator?.storage?.persist?.().catch(() => false)) ?? false,

  /** Whether the browser has promised never to delete the app's data by itself. */
  isPersisted: async (): Promise<boolean> =>
    (await globalThis.navigator?.storage?.persisted?.().catch(() => false)) ?? false,

  async estimate(): Promise<StorageEstimate> {
    const { usage = 0, quota = 0 } = (await globalThis.navigator?.storage?.estimate?.().catch(() => null)) ?? {};
    return { usage, quota, usageRatio: quota ? usage / quota : 0 };
  },

  /**
   * How many bytes would be freed by deleting the account's data. Some browsers do not report the size of the app's own program files
   * separately. There, the result includes those files, although they would not be deleted.
   */
  async clearableBytes(): Promise<number> {
    type Details = { usage?: number; usageDetails?: { indexedDB?: number; fileSystem?: number } };
    const estimate: Details | null = (await globalThis.navigator?.storage?.estimate?.().catch(() => null)) ?? null;
    const { usage = 0, usageDetails } = estimate ?? {};
    return usageDetails ? (usageDetails.indexedDB ?? 0) + (usageDetails.fileSystem ?? 0) : usage;
  },

  /**
   * Whether the browser has room for `bytes` more. To find out, this creates an empty file of that length in the browser's private file
   * system, which fails if there is no room. Only browsers without such files are asked for their quota, because some browsers report the
   * same quota on every device, so that websites cannot recognise people by it.
   */
  async hasRoomFor(bytes: number): Promise<boolean> {
    try {
      const root = await navigator.storage.getDirectory();
      const folder = await root.getDirectoryHandle(PROBE_DIRECTORY, { create: true });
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
