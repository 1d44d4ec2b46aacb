/** How much the browser lets this app keep, and whether it may clear it. */
export type StorageEstimate = { usage: number; quota: number; usageRatio: number };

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

  formatBytes(bytes: number): string {
    if (bytes < KB) return `${bytes} B`;
    if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`;
    return bytes < GB ? `${(bytes / MB).toFixed(1)} MB` : `${(bytes / GB).toFixed(2)} GB`;
  },
};
