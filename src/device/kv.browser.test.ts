import { afterEach, expect, test } from 'vitest';
import { closeIdbConnections, createStores, deleteIdbDatabase, openAppDb, openIdb, sharedIdb } from './idb';
import { createKv, kv } from './kv';

afterEach(() => deleteIdbDatabase('halvex-app-v1'));

const count = (stored: unknown) => (typeof stored === 'number' ? stored : 0) + 1;

test('fifty changes over two connections at once keep fifty changes', async () => {
  const otherTab = createKv(sharedIdb('halvex-app-v1', 1, createStores('kv')));
  const updates = Array.from({ length: 50 }, (_, i) =>
    (i % 2 ? kv.update : otherTab.update)('halvex_unread_v1', count),
  );
  await Promise.all(updates);
  expect(await kv.get('halvex_unread_v1')).toBe(50);
});

test('a change that throws writes nothing; null deletes, undefined leaves alone', async () => {
  await kv.put('halvex_drafts_v1', { a: 'text' });
  const broken = kv.updateMany(['halvex_drafts_v1'], function* () {
    yield ['halvex_drafts_v1', 'half'];
    throw new Error('bug');
  });
  await expect(broken).rejects.toThrow('bug');
  await kv.update('halvex_drafts_v1', () => undefined);
  expect(await kv.get('halvex_drafts_v1')).toEqual({ a: 'text' });

  await kv.update('halvex_drafts_v1', () => null);
  expect(await kv.get('halvex_drafts_v1')).toBe(null);
});

test('a store with one record per thread is read, split and cleared by its prefix', async () => {
  await kv.put('halvex_history_v1', { a: [1], b: [2] });
  await kv.put('halvex_groups_v1', []);
  await kv.updateMany({ prefix: 'halvex_history_v1' }, (stored) => {
    const threads = Object.entries(stored.get('halvex_history_v1') as Record<string, unknown>);
    return [['halvex_history_v1', null], ...threads.map(([id, list]) => [`halvex_history_v1:${id}`, list] as const)];
  });
  expect([...(await kv.getMany({ prefix: 'halvex_history_v1' }))]).toEqual([
    ['halvex_history_v1:a', [1]],
    ['halvex_history_v1:b', [2]],
  ]);
  await kv.delete({ prefix: 'halvex_history_v1' });
  expect((await kv.getMany(['halvex_history_v1:a', 'halvex_groups_v1'])).size).toBe(1);
});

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

test('an open that is held up fails in time, and a deletion that is held up does not wait', async () => {
  const holder = await new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open('halvex-app-v1', 1);
    request.onsuccess = () => resolve(request.result);
  });
  await expect(openIdb('halvex-app-v1', 2, undefined, undefined, 50)).rejects.toThrow(
    'Timed out opening IndexedDB "halvex-app-v1"',
  );
  await deleteIdbDatabase('halvex-app-v1', 50);
  holder.close();
});
