/** Stores pushes until a page fetches them. */
import { sharedIdb } from '../device/idb';
import type { PushPayload } from '../device/workerMessages';

const openInboxDb = sharedIdb('halvex-sw-inbox-v1', 1, (db) => {
  if (!db.objectStoreNames.contains('pending')) db.createObjectStore('pending', { keyPath: 'id', autoIncrement: true });
});

async function change(work: (pending: IDBObjectStore) => void): Promise<void> {
  const transaction = (await openInboxDb()).transaction('pending', 'readwrite');
  work(transaction.objectStore('pending'));
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
}

export const inbox = {
  add: (payload: PushPayload): Promise<void> =>
    change((pending) => void pending.add({ receivedAt: Date.now(), payload })),

  /** Returns all stored pushes, with the oldest first, and deletes them. */
  async drain(): Promise<PushPayload[]> {
    let items: PushPayload[] = [];
    await change((pending) => {
      const all = pending.getAll();
      all.onsuccess = () => {
        items = all.result.map(({ payload }) => payload);
        pending.clear();
      };
    });
    return items;
  },
};
export type Inbox = typeof inbox;
