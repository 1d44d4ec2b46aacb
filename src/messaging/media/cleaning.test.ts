/** Photos are deleted from a full device only if they can be fetched again. */
import { expect, onTestFinished, test, vi } from 'vitest';
import { storedLimits } from '../../../server/storedLimits';
import { runGateway } from '../../../server/testing/runGateway';
import { connectTestClient, type TestClient } from '../../../server/testing/testClient';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { MediaDescriptor } from '../../foundation/records';
import { serializeMediaDescriptor } from '../../protocol/media';
import { stubVaultPage } from '../../vault/testing/fakeHost';
import { BEA, message, messagingStore } from '../testing/fixtures';
import { createMediaCache, type MediaCache, nameOf } from './mediaCache';
import { createMediaFiles, type MediaFiles } from './mediaFiles';
import { uploadPicture } from './uploadPicture';

const DAY = 86_400_000;
const HOUR_MS = 3_600_000;

/**
 * Encrypts and uploads through a real test connection, with a session reduced to `putBlob`. The
 * answer is simply the next BLOB_STORED message, so uploads of one client must run one after the
 * other.
 */
const upload = (client: TestClient, text: string) =>
  uploadPicture(
    {
      async putBlob(data_b64: string) {
        client.send({ action: 'PutBlob', data: { data_b64 } });
        return (await client.next('BLOB_STORED')).cid;
      },
    } as never,
    { content: new Blob([text], { type: 'image/png' }), mime: 'image/png', name: 'a.png' },
  );

/**
 * Builds a device whose cache and file loader need each other. The cache is created first and
 * reaches `services.mediaFiles` only inside callbacks, so the loader can be added afterwards. No
 * clean-up may run before both exist.
 */
function device(httpBase: string) {
  stubVaultPage();
  onTestFinished(() => void vi.unstubAllGlobals());
  const world = { now: Date.now() };
  const store = messagingStore({ httpBase, storedStateLoaded: true });
  const services = { session: {}, stateSaver: { caughtUp: async () => true } } as unknown as {
    mediaCache: MediaCache;
    mediaFiles: MediaFiles;
  };
  // The device has its own clock, separate from that of the gateway. A test has to move
  // `world.now` and call `gateway.advance` independently.
  const now = () => world.now;
  services.mediaCache = createMediaCache({
    kv: createMemoryKv(),
    files: { find: async () => null, write: async () => false, remove: async () => {} },
    now,
    // Usage is practically zero, so no automatic clean-up deletes anything, and the counts in the
    // tests come from explicit calls alone.
    estimate: async () => ({ usage: 1, quota: 1e12, usageRatio: 0 }),
    mayGo: () => services.mediaFiles.mayGo(),
    ownNames: () => services.mediaFiles.ownNames(),
  });
  services.mediaFiles = createMediaFiles({ store, now, services: services as never });
  return {
    world,
    store,
    ...services,
    // Replaces all conversations with one that shows these photos. Those in `own` become messages
    // of the user, which is what protects them from a normal clean-up.
    show: (photos: readonly MediaDescriptor[], own: readonly MediaDescriptor[] = []) =>
      store.set('conversations', {
        [BEA]: [...photos, ...own].map((photo, i) =>
          message(world.now + i, serializeMediaDescriptor(photo), { isSelf: own.includes(photo) }),
        ),
      }),
    // Reads the cache directly and never the gateway, so a deleted photo gives undefined instead
    // of being fetched again.
    kept: async (...photos: MediaDescriptor[]) =>
      Promise.all(photos.map(async (photo) => (await services.mediaCache.get(photo))?.text())),
  };
}

test('a cached photo is deleted from the device only if the gateway still has it, and the gateway then keeps it for longer', async () => {
  const gateway = await runGateway({ blobQuotaBytes: 2 * storedLimits.files.bytes });
  const [bea, cal] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const [lost, there, unneeded] = [await upload(bea, '1998'), await upload(cal, '1999'), await upload(cal, '2000')];
  const { mediaFiles, mediaCache, world, store, show, kept } = device(gateway.origin);
  show([lost, there]);
  for (const photo of [lost, there, unneeded]) await mediaFiles.contentOf(photo);
  // A new photo is cached before the message that shows it is stored, so photos without a message stay for an hour.
  expect(await mediaCache.clear()).toMatchObject({ count: 2, left: { count: 1 } });
  expect(await kept(unneeded)).toEqual(['2000']);
  for (const photo of [lost, there]) await mediaFiles.contentOf(photo);

  await gateway.advance(89 * DAY);
  // One millisecond more than an hour has passed on the device, so `unneeded`, which no message
  // shows, loses its protection.
  world.now += HOUR_MS + 1;
  // This check is also what keeps `there` alive: it counts as a use on day 89. On day 91 `there`
  // was last used 2 days ago, but `lost` 91 days ago, which is beyond the 90 days that the gateway
  // keeps unused files.
  expect(await (await mediaFiles.mayGo())(nameOf(there), 0)).toBe(true);
  await gateway.advance(2 * DAY);
  for (const client of [bea, bea, cal]) await upload(client, 'news');
  // Before the stored messages are loaded, it is unknown which photos they show, so nothing may be
  // deleted.
  store.set('storedStateLoaded', false);
  expect(await mediaCache.clear()).toMatchObject({ count: 0 });
  store.set('storedStateLoaded', true);
  expect(await mediaCache.clear()).toMatchObject({ count: 2, left: { count: 1 } });
  // Only `lost` is still cached, because the gateway no longer has it and this is the last copy.
  expect(await kept(lost, there, unneeded)).toEqual(['1998', undefined, undefined]);
  expect(await (await mediaFiles.contentOf(there)).text()).toBe('1999');
});

test('photos that the present gateway never had are not deleted from the device', async () => {
  const [first, own] = [await runGateway(), await runGateway()];
  const photo = await upload(await connectTestClient(first.origin), '1998');
  const { mediaFiles, mediaCache, store, show, kept } = device(first.origin);
  show([photo]);
  await mediaFiles.contentOf(photo);
  store.set('httpBase', own.origin);
  // With a gateway chosen in the settings, no other one is asked. The new gateway answers that it
  // does not have the photo, so the cached copy has to stay.
  localStorage.setItem('halvex_custom_gateway_origin_v1', own.origin);
  expect(await mediaCache.clear()).toMatchObject({ count: 0, left: { count: 1 } });
  expect(await kept(photo)).toEqual(['1998']);
});

test('photos that the user has sent are deleted last, and only after the user agrees', async () => {
  const gateway = await runGateway();
  const client = await connectTestClient(gateway.origin);
  const [own, received] = [await upload(client, 'first steps'), await upload(client, 'a cake')];
  const { mediaFiles, mediaCache, show, kept } = device(gateway.origin);
  show([received], [own]);
  for (const photo of [own, received]) await mediaFiles.contentOf(photo);
  expect(await mediaCache.clear()).toMatchObject({ count: 1, left: { count: 1 } });
  expect(await kept(own, received)).toEqual(['first steps', undefined]);
  await mediaFiles.contentOf(received);
  // One byte is enough to select one whole file. `own` was cached first, yet `received` is
  // deleted, because the user's own photos are sorted to the end. The second call finds only `own`
  // and deletes it without asking the gateway.
  expect(await mediaCache.clearUnconfirmed(1)).toMatchObject({ count: 1 });
  expect(await kept(own, received)).toEqual(['first steps', undefined]);
  expect(await mediaCache.clearUnconfirmed(1)).toMatchObject({ count: 1 });
  expect(await kept(own)).toEqual([undefined]);
});
