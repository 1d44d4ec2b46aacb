/*
 * Runs the key-value store, the shared connections and the disk reserve against a browser's own
 * IndexedDB. The tests use one database name and one registry of open connections, so each test
 * ends by deleting the database. Connections from `openIdb` close themselves when the database is
 * upgraded or deleted. Where a test needs a request or connection that bypasses this registry, it
 * calls `indexedDB` directly.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { keepDiskReserve, onDiskFull } from './diskReserve';
import {
  closeIdbConnections,
  createStores,
  deleteIdbDatabase,
  onIdbUpgraded,
  openAppDb,
  openIdb,
  sharedIdb,
} from './idb';
import { createKv, kv } from './kv';
import { testKv } from './testing/kvSuite';

// This also closes the registered connections, which makes `openAppDb` forget its own. The next
// test therefore opens a new, empty database.
afterEach(() => deleteIdbDatabase('halvex-app-v1'));

testKv(kv, createKv(sharedIdb('halvex-app-v1', 1, createStores('kv'))));

test('the shared database connection is opened again after this tab closed the connection, or another tab deleted the database', async () => {
  const first = await openAppDb();
  expect(await openAppDb()).toBe(first);
  // Not awaited, so the connection closes before the read begins its transaction. That throws an
  // InvalidStateError, and the second attempt opens a new connection.
  const readWhileClosing = kv.get('halvex_groups_v1');
  closeIdbConnections('halvex-app-v1');
  expect(await readWhileClosing).toBe(null);

  const second = await openAppDb();
  expect(second).not.toBe(first);
  await new Promise((done) => {
    indexedDB.deleteDatabase('halvex-app-v1').onsuccess = done;
  });
  await kv.put('halvex_groups_v1', 1);
  expect(await openAppDb()).not.toBe(second);
});

test('when a newer build of the app upgrades a database, tabs with the older build are told so and can still use the database', async () => {
  const told = vi.fn();
  // A new listener is called at once if this page has already seen an upgrade, so an upgrade in an
  // earlier test would break the check below.
  onTestFinished(onIdbUpgraded(told));
  await kv.put('halvex_groups_v1', 1);
  await deleteIdbDatabase('halvex-app-v1');
  await kv.put('halvex_groups_v1', 2);
  expect(told).not.toHaveBeenCalled();

  const newer = createKv(sharedIdb('halvex-app-v1', 2, createStores('kv', 'more')));
  expect(await newer.get('halvex_groups_v1')).toBe(2);
  expect(told).toHaveBeenCalledOnce();
  // Version 1 is now refused with a VersionError, so `openIdb` opens the database again without a
  // version and gets version 2.
  await kv.put('halvex_groups_v1', 3);
  expect(await newer.get('halvex_groups_v1')).toBe(3);
});

test('after the upgrade of a database has failed, the next attempt to open the database repeats the upgrade', async () => {
  const broken = openIdb('halvex-app-v1', 1, () => {
    throw new Error('no store');
  });
  await expect(broken).rejects.toThrow('no store');
  await kv.put('halvex_groups_v1', 1);
  expect(await kv.get('halvex_groups_v1')).toBe(1);
});

test('while another tab keeps a database open, upgrading the database times out, and deleting the database reports the delay', async () => {
  // This connection is not registered and ignores `versionchange`, so only `holder.close()` can
  // release it.
  const holder = await new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open('halvex-app-v1', 1);
    request.onsuccess = () => resolve(request.result);
  });
  await expect(openIdb('halvex-app-v1', 2, undefined, undefined, 50)).rejects.toThrow(
    'Timed out opening IndexedDB "halvex-app-v1"',
  );
  let deleted: Promise<void> | undefined;
  await new Promise<void>((heldOpen) => {
    deleted = deleteIdbDatabase('halvex-app-v1', heldOpen);
  });
  // The upgrade that timed out is still waiting. It now finishes and closes its late connection,
  // and then the deletion can proceed.
  holder.close();
  await deleted;
});

test('a record that does not fit on a full disk is stored after the disk reserve was deleted, and all tabs hear that the disk is full', async () => {
  await kv.put('halvex_groups_v1', 1);
  expect(await keepDiskReserve()).toBe(true);
  const told = vi.fn();
  onTestFinished(onDiskFull(told));
  const { put } = IDBObjectStore.prototype;
  onTestFinished(() => {
    IDBObjectStore.prototype.put = put;
  });
  let hasRoom = false;
  IDBObjectStore.prototype.put = function (...record) {
    if (!hasRoom) throw new DOMException('', 'QuotaExceededError');
    return put.apply(this, record);
  };
  const { delete: remove } = IDBObjectStore.prototype;
  onTestFinished(() => {
    IDBObjectStore.prototype.delete = remove;
  });
  IDBObjectStore.prototype.delete = function (key) {
    hasRoom = true;
    return remove.call(this, key);
  };
  // The first attempt is aborted, so the repeated change again gets 1 and stores 2, not 3.
  // Deleting the reserve sets `hasRoom` in between.
  await kv.update('halvex_groups_v1', (stored) => Number(stored) + 1);
  expect([await kv.get('halvex_groups_v1'), await kv.get('halvex_ballast_v1')]).toEqual([2, null]);
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce(), 60_000);
});

test("flushing the app's database in the browser takes earlier changes to the disk, adds no record, and does not fail on a full disk", async () => {
  const transaction = vi.spyOn(IDBDatabase.prototype, 'transaction');
  onTestFinished(() => transaction.mockRestore());
  await kv.put('halvex_groups_v1', 1);
  await kv.flush();
  // Check this before `getKeys`, which starts a transaction of its own.
  expect(transaction.mock.calls.at(-1)).toEqual(['kv', 'readwrite', { durability: 'strict' }]);
  expect(await kv.getKeys('' as never)).toEqual(['halvex_groups_v1']);

  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  // `flush` neither retries nor deletes the reserve; it drops the error, and the earlier record
  // stays.
  await kv.flush();
  put.mockRestore();
  expect(await kv.get('halvex_groups_v1')).toBe(1);
});
