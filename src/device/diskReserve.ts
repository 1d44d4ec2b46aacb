/**
 * Keeps a megabyte of random bytes in the database, as a reserve for the time when the disk is full. On a full disk, browsers refuse every
 * write, even one that makes a record smaller, but they still delete records. So when the first write is refused, this reserve is deleted.
 * That leaves enough space to start the app and let the user clean up.
 */
import { openAppDb } from './idb';
import type { KvKey } from './persistedNames';
import { createTabChannel, tellTabs } from './tabChannel';

const DISK_RESERVE_RECORD_KEY: KvKey = 'halvex_ballast_v1';
/**
 * The database key of a second megabyte, which is stored together with the reserve and deleted right afterwards. It makes sure that the
 * disk still has free space beside the reserve. If the disk has no room for both, neither is stored.
 */
const FREE_DISK_SPACE_TEST_RECORD_KEY = `${DISK_RESERVE_RECORD_KEY}:spare`;
const BROWSER_DISK_RESERVE_BYTES = 1_048_576;
const DISK_FULL_CHANNEL_BETWEEN_BROWSER_TABS = 'halvex-ballast-v1';

/** The reserve on the disk has to consist of random bytes. Browsers compress what they store, so other bytes would take less space. */
function randomBytes(): Uint8Array {
  const most = 65_536;
  const bytes = new Uint8Array(BROWSER_DISK_RESERVE_BYTES);
  for (let i = 0; i < BROWSER_DISK_RESERVE_BYTES; i += most) crypto.getRandomValues(bytes.subarray(i, i + most));
  return bytes;
}

async function change(work: (store: IDBObjectStore) => void): Promise<void> {
  const transaction = (await openAppDb()).transaction('kv', 'readwrite');
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
    work(transaction.objectStore('kv'));
  });
}

/**
 * Stores the disk reserve: a record that is deleted to free space when the disk is full. Does nothing if it is stored already. Returns
 * false if the disk has no room for it.
 */
export async function keepDiskReserve(): Promise<boolean> {
  try {
    await change((store) => {
      const count = store.count(DISK_RESERVE_RECORD_KEY);
      count.onsuccess = () => {
        if (count.result) return;
        store.put(randomBytes(), DISK_RESERVE_RECORD_KEY);
        store.put(randomBytes(), FREE_DISK_SPACE_TEST_RECORD_KEY);
      };
    });
    await change((store) => store.delete(FREE_DISK_SPACE_TEST_RECORD_KEY));
    return true;
  } catch {
    return false;
  }
}

/** Deletes the disk reserve. A page or worker calls this when the disk has refused a write, and then tries that write once more. */
export async function freeDiskReserve(): Promise<void> {
  await change((store) =>
    store.delete(IDBKeyRange.bound(DISK_RESERVE_RECORD_KEY, FREE_DISK_SPACE_TEST_RECORD_KEY)),
  ).catch(() => undefined);
  tellTabs(DISK_FULL_CHANNEL_BETWEEN_BROWSER_TABS, null);
}

/** Calls `tell` whenever the disk refuses a write of any tab or worker. Returns a function to unsubscribe. */
export const onDiskFull = (tell: () => void): (() => void) =>
  createTabChannel(DISK_FULL_CHANNEL_BETWEEN_BROWSER_TABS).join(tell);
