/**
 * A browser whose disk is full takes no record, not even a smaller one in place of a larger one, but still deletes. So a megabyte
 * lies here that goes at the first refusal: with its room the app starts, and the user can clean up.
 */
import { openAppDb } from './idb';
import type { KvKey } from './persistedNames';
import { createTabChannel, tellTabs } from './tabChannel';

const KEY: KvKey = 'halvex_ballast_v1';
/** There must be room for as much again, or it would go with the next record. */
const SPARE_KEY = `${KEY}:spare`;
const BYTES = 1_048_576;
const CHANNEL_NAME = 'halvex-ballast-v1';

/** Browsers compress what they store, and nothing of this. */
function content(): Uint8Array {
  const most = 65_536;
  const bytes = new Uint8Array(BYTES);
  for (let i = 0; i < BYTES; i += most) crypto.getRandomValues(bytes.subarray(i, i + most));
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

/** False where there is no room for it. */
export async function keepBallast(): Promise<boolean> {
  try {
    await change((store) => {
      const count = store.count(KEY);
      count.onsuccess = () => {
        if (count.result) return;
        store.put(content(), KEY);
        store.put(content(), SPARE_KEY);
      };
    });
    await change((store) => store.delete(SPARE_KEY));
    return true;
  } catch {
    return false;
  }
}

/** Whoever was refused, in a page or a worker, calls this and then tries once more. */
export async function dropBallast(): Promise<void> {
  await change((store) => store.delete(IDBKeyRange.bound(KEY, SPARE_KEY))).catch(() => undefined);
  tellTabs(CHANNEL_NAME, null);
}

/** Tells of every refusal, whichever tab or worker met it. Returns the undo. */
export const onDiskFull = (tell: () => void): (() => void) => createTabChannel(CHANNEL_NAME).join(tell);
