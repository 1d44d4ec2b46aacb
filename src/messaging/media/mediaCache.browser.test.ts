/*
 * Runs the media cache in a real browser, against its private file system and an in-memory
 * database. The harness lets a test open several caches over the same storage, which stand for
 * restarts or parallel tabs, and change clock, quota and permissions through a shared `world`. The
 * tests cover storing and reading, simultaneous writes, interrupted writes and the clean-ups.
 */
import { afterEach, expect, test } from 'vitest';
import { deleteDirectory, type PrivateFiles, privateFiles } from '../../device/privateFiles';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { createMediaCache, nameOf } from './mediaCache';

// The directory is real and outlives a test, so files left in it would be found by the next one.
afterEach(() => deleteDirectory('media-cache'));

const MB = 1_048_576;
/**
 * Refuses each write, which makes the cache fall back to database records.
 */
const noFiles: PrivateFiles = { find: async () => null, write: async () => false, remove: async () => {} };
const file = (size: number) => new Blob([new Uint8Array(size).fill(7)]);

function harness(files: PrivateFiles = privateFiles('media-cache')) {
  const kv = createMemoryKv();
  // A quota of 0 counts as unknown: the used share is then 0, and no clean-up starts until a test
  // sets other numbers.
  const world = { time: 0, usage: 0, quota: 0, mayGo: async (_name: string) => true, own: new Set<string>() };
  const estimate = async () => ({ ...world, usageRatio: world.quota && world.usage / world.quota });
  const open = () =>
    createMediaCache({
      kv,
      files,
      estimate,
      // Each call returns a later time, so no two files share a time of last access and the order
      // of deletion is certain.
      now: () => ++world.time,
      mayGo: async () => world.mayGo,
      ownNames: () => world.own,
    });
  return { kv, world, open };
}

// 3 MB is more than a record may hold, so the first case passes only if a file was really written.
// 1 MB is exactly the largest size allowed for a record.
test.each([
  ['as a file', undefined, 3 * MB],
  ['as a record in browsers that cannot write files', noFiles, MB],
])(
  'a file that is cached %s is still there after a restart, and can only be read with its key',
  async (_where, files, size) => {
    const { open, kv } = harness(files);
    const photo = { cid: 'c/1', key: 'k' };
    await open().put(photo, file(size));
    const cache = open();
    // The address is trimmed and put in lower case before the name is made, so ' C/1' finds the
    // file stored as 'c/1'.
    const found = await cache.get({ cid: ' C/1', key: 'k' });
    expect([found?.size, await found?.slice(-2).bytes()]).toEqual([size, new Uint8Array([7, 7])]);
    expect(await cache.get({ cid: 'c/1', key: 'other' })).toBe(null);
    expect(await cache.stats()).toEqual({ count: 1, bytes: size });
    await cache.remove(photo);
    // The colon limits the search to records with content. The index is stored under the same text
    // without a colon and remains.
    expect([await cache.get(photo), (await kv.getMany({ prefix: 'halvex_media_cache_v1:' })).size]).toEqual([null, 0]);
  },
);

test('a cached photo can be read completely, although several tabs store it at the same time', async () => {
  const { open } = harness();
  const photo = { cid: 'c', key: 'k' };
  // A failed reading is recorded as its error text, so it shows up in the final comparison instead
  // of being lost.
  const readings: Promise<number | string>[] = [];
  const look = async (cache: ReturnType<typeof open>) => {
    const found = await cache.get(photo);
    // Read the content of the photo a moment after the cache has found it, as a screen would.
    if (found)
      readings.push(
        new Promise((done) => setTimeout(done, 50)).then(() => found.bytes()).then(({ length }) => length, String),
      );
  };
  let isDone = false;
  const onlooker = open();
  const watching = (async () => {
    while (!isDone) await look(onlooker);
  })();
  // Two tabs store the same photo, one of them twice.
  const tabs = [open(), open()];
  await Promise.all(
    [...tabs, tabs[0]!].map(async (tab) => {
      await tab.put(photo, file(MB));
      await look(tab);
    }),
  );
  isDone = true;
  await watching;
  // Makes sure that the comparison below has something to compare: the three looks after `put`
  // should already give three readings.
  expect(readings.length).toBeGreaterThan(2);
  expect(new Set(await Promise.all(readings))).toEqual(new Set([MB]));
});

test('a photo that is deleted while it is being written leaves no file behind, even if the page closes', async () => {
  const files = privateFiles('media-cache');
  const names = async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('media-cache', { create: true });
    const found: string[] = [];
    for await (const name of (folder as unknown as { keys(): AsyncIterable<string> }).keys()) found.push(name);
    return { folder, found };
  };
  void files.write('a', file(8 * MB));
  // Waits until the write has created something in the directory, so that the removal really meets
  // a write in progress.
  await expect.poll(async () => (await names()).found.length).toBeGreaterThan(0);
  await files.remove('a');
  expect((await names()).found).toEqual([]);

  const { folder } = await names();
  const writer = await (await folder.getFileHandle('b', { create: true })).createWritable();
  // The browser does not remove a file while a writer is open on it. The removal therefore starts
  // too early on purpose and has to succeed once the writer is aborted.
  const removed = files.remove('b');
  await new Promise((done) => setTimeout(done, 50));
  await writer.abort();
  await removed;
  expect((await names()).found).toEqual([]);
});

test('a nearly full device deletes as many cached files as necessary, the least recently seen first', async () => {
  const { open, world } = harness();
  const cache = open();
  const names = ['a', 'b', 'c', 'd', 'e'];
  const put = (key: string) => cache.put({ cid: 'c', key }, file(MB));
  for (const key of names.slice(0, 4)) await put(key);
  expect([await cache.hasRoom(), (await cache.stats()).count]).toEqual([true, 4]);
  // The clean-up deletes no photos that the user has sent, however old they are.
  world.own.add(nameOf({ cid: 'c', key: names[0]! }));
  // The app uses 61 % of its quota, and the clean-up leaves 55 %. The browser's estimate does not fall when files are deleted.
  Object.assign(world, { usage: 30.5 * MB, quota: 50 * MB });
  await put('e');
  // `put` has started a clean-up without waiting for it, and this call joins that run. It has to
  // free 30.5 − 27.5 = 3 MB, so b, c and d go. A second run would see the same usage and delete e
  // as well.
  await cache.makeRoomWhenCrowded();
  const isThere = await Promise.all(names.map(async (key) => (await cache.get({ cid: 'c', key })) !== null));
  expect(isThere).toEqual([true, false, false, false, true]);
  // 45 of 50 MB is exactly 90 %, and the used share must be below that limit.
  world.usage = 45 * MB;
  expect(await cache.hasRoom()).toBe(false);
});

test('the user can clear the whole cache or its oldest part, but files without another copy only after agreeing', async () => {
  const { open, world } = harness();
  const cache = open();
  // The prefix `local_` marks a file that was never uploaded. It counts in `stats`, but no
  // clean-up deletes it or reports it as left.
  const only = { cid: 'local_1', key: 'k' };
  await cache.put(only, file(MB));
  for (const cid of ['a', 'b', 'c', 'd']) await cache.put({ cid, key: 'k' }, file(MB));
  const [none, one, two] = [0, 1, 2].map((count) => ({ count, bytes: count * MB }));
  // Storage is not full enough for an automatic clean-up.
  Object.assign(world, { usage: 57 * MB, quota: 100 * MB });
  // At 57 % the automatic limit of 60 % is not reached, but the user is offered what exceeds 55 %:
  // 2 MB, which are a and b.
  expect([await cache.makeRoomWhenCrowded(), await cache.old()]).toEqual([none, two]);
  const lost = nameOf({ cid: 'a', key: 'k' });
  world.mayGo = async (name) => name !== lost;
  // The check refuses a, so b and c are deleted in its place. As the 2 MB are reached, nothing is
  // reported as left.
  expect(await cache.clearOld()).toEqual({ ...two, left: none });
  expect(await cache.clear()).toEqual({ ...one, left: one });
  // A check that fails ends the clean-up without an error for the caller, and a is reported as
  // left.
  world.mayGo = async () => Promise.reject(new Error('offline'));
  expect(await cache.clear()).toEqual({ ...none, left: one });
  expect(await cache.clearUnconfirmed(MB)).toEqual({ ...one, left: none });
  expect([(await cache.get(only))?.size, await cache.stats()]).toEqual([MB, one]);
});

test('a full device that may delete none of its photos does not ask the gateway about all of them again for each new photo', async () => {
  const { open, world } = harness();
  const cache = open();
  let asked = 0;
  world.mayGo = async () => {
    asked++;
    return false;
  };
  Object.assign(world, { usage: 70 * MB, quota: 100 * MB });
  for (const cid of ['a', 'b', 'c']) {
    await cache.put({ cid, key: 'k' }, file(1_000));
    await cache.makeRoomWhenCrowded();
  }
  // The first clean-up asks about a and frees nothing. For the next hour further ones return at
  // once, so b and c cause no questions. After that hour all three are asked about, which makes 1
  // + 3 = 4.
  expect([asked, (await cache.stats()).count]).toEqual([1, 3]);
  world.time += 3_600_000;
  await cache.makeRoomWhenCrowded();
  expect(asked).toBe(4);
});
