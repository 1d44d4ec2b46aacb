import { afterEach, expect, test } from 'vitest';
import { closeIdbConnections, createStores, deleteIdbDatabase, openAppDb, openIdb, sharedIdb } from './idb';
import { createKv, kv } from './kv';
import { testKv } from './testing/kvSuite';

afterEach(() => deleteIdbDatabase('halvex-app-v1'));

testKv(kv, createKv(sharedIdb('halvex-app-v1', 1, createStores('kv'))));

test('the shared connection reopens after it was closed, here or by another tab that deletes the database', async () => {
  const first = await openAppDb();
  expect(await openAppDb()).toBe(first);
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

test('an upgrade that fails keeps no half-made database: the next open tries again', async () => {
  const broken = openIdb('halvex-app-v1', 1, () => {
    throw new Error('no store');
  });
  await expect(broken).rejects.toThrow('no store');
  await kv.put('halvex_groups_v1', 1);
  expect(await kv.get('halvex_groups_v1')).toBe(1);
});

test('an open that is held up fails in time, and a deletion that is held up says so', async () => {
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
  holder.close();
  await deleted;
});
