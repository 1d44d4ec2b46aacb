/*
 * Runs the profile photo code in simulated tabs and follows a chosen photo from the waiting entry
 * in the shared storage, through the upload, into the profile. Each tab has its own store,
 * connection switch and toasts, and a fake upload that returns a fixed cid, which shows whose
 * upload ended up in the profile. The tests cover handover between tabs, retry, refusal, a full
 * device and a closed page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import { translate } from '../../foundation/translate';
import { keepQuiet } from '../../gateway/testing/quiet';
import { UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL } from '../../gateway/wire';
import { createOtherTabs } from '../receiving/otherTabs';
import { PROFILE_KEY, ProfileStore } from '../stored/profileStore';
import { messagingStore } from '../testing/fixtures';
import { createProfilePhoto } from './profilePhoto';

keepQuiet();
beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

/**
 * Shared by all tests too, so each must end with no photo waiting, or the next one would find and
 * upload it.
 */
const kv = createMemoryKv();

/** Simulates one browser tab of the user. All tabs share the storage. */
function openTab(putBlob: () => Promise<string>, cacheFile = async () => {}) {
  const store = messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' });
  // Tabs start offline. The gateway reads isOnline at each call, so a test can connect a tab
  // midway.
  const world = { isOnline: false, toasts: [] as string[], told: vi.fn(async () => {}) };
  const profilePhoto = createProfilePhoto({
    store,
    kv,
    services: {
      session: { gateway: { isReady: () => world.isOnline, putBlob } },
      mediaCache: { put: cacheFile, remove: async () => {} },
      profileStore: ProfileStore,
      peerSignals: { broadcastProfile: world.told },
      toast: (text) => void world.toasts.push(text),
    },
    prepare: async (file) => ({ content: file, mime: 'image/jpeg', name: 'avatar.jpg' }),
  });
  return { store, world, profilePhoto };
}
const face = new File(['face'], 'me.jpg');

test('a profile photo that was chosen offline in one tab and uploaded by another does not wait in the first tab any more', async () => {
  let tell = (_event: { key: string }) => {};
  // Keeps the listener instead of registering it, so that the test can deliver a storage event by
  // hand.
  vi.stubGlobal('addEventListener', (_type: string, listener: typeof tell) => {
    tell = listener;
  });
  const [first, second] = [openTab(async () => 'a'), openTab(async () => 'b')];
  const { store, profilePhoto } = first;
  const stop = createOtherTabs({ store, services: { profilePhoto } as never, now: Date.now }).start();
  await profilePhoto.choose(face);
  // choose does not wait for the upload run it starts, so the waiting photo may appear only after
  // it resolves.
  await vi.waitFor(() => expect(store.get().myWaitingPhoto).not.toBeNull(), 60_000);

  second.world.isOnline = true;
  await second.profilePhoto.sendWaiting();
  expect(second.world.told).toHaveBeenCalledOnce();
  // The first tab is still offline. Its next run finds the waiting entry gone and clears
  // myWaitingPhoto, and the cid must be 'b' from the second tab, not its own 'a'.
  tell({ key: PROFILE_KEY });
  await vi.waitFor(
    () => expect(store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: { cid: 'b' } }),
    60_000,
  );
  stop();
});

test('a profile photo whose upload failed is sent later over the same connection', async () => {
  // The first upload, started by choose, takes the failure. The photo stays stored, so the
  // sendWaiting queued behind it gets 'c'.
  const answers = [() => Promise.reject(new Error('time-out')), async () => 'c'];
  const { store, world, profilePhoto } = openTab(() => answers.shift()!());
  world.isOnline = true;
  await profilePhoto.choose(face);
  await profilePhoto.sendWaiting();
  expect(store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: { cid: 'c' } });
  expect(world.told).toHaveBeenCalledOnce();
});

test('if the gateway has no room for a new profile photo, the user is told and keeps the old one', async () => {
  const { store, world, profilePhoto } = openTab(() =>
    Promise.reject(new Error(UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL.ofSender)),
  );
  world.isOnline = true;
  await profilePhoto.choose(face);
  await vi.waitFor(() => expect(world.toasts).toEqual([translate('gatewayErr.ownFilesFull')]), 60_000);
  // A refusal also removes the waiting entry. The loop then reads the storage once more, finds
  // nothing and clears myWaitingPhoto.
  await vi.waitFor(() => expect(store.get().myWaitingPhoto).toBeNull(), 60_000);
  expect(world.told).not.toHaveBeenCalled();
});

test('a profile photo that this device cannot store is not sent, and the user is told why', async () => {
  const { store, world, profilePhoto } = openTab(async () => 'd');
  world.isOnline = true;
  // The upload still succeeds, but storing the profile throws. keep then returns false, so the
  // waiting entry is dropped and nothing is broadcast.
  vi.stubGlobal('localStorage', undefined);
  await profilePhoto.choose(face);
  await vi.waitFor(() => expect(world.toasts).toEqual([translate('common.storageFull')]), 60_000);
  await vi.waitFor(() => expect(store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: null }), 60_000);
  expect(world.told).not.toHaveBeenCalled();
});

test('a new profile photo survives if the page is closed between its upload and the end of its storing', async () => {
  const cacheFile = vi.fn(async () => {});
  const { world, profilePhoto } = openTab(async () => 'e', cacheFile);
  await profilePhoto.choose(face);
  // This offline run has already cached the waiting copy, so the next call of cacheFile can only
  // be for the uploaded photo.
  await profilePhoto.sendWaiting();
  // The page is closed before the uploaded photo is in the cache.
  cacheFile.mockClear().mockReturnValue(new Promise(() => {}));
  world.isOnline = true;
  // Not awaited, because it never ends: the cache promise stays open, and the waiting entry is
  // removed only after that step.
  void profilePhoto.sendWaiting();
  await vi.waitFor(() => expect(cacheFile).toHaveBeenCalled(), 60_000);

  // A fresh tab has an empty store but the same storage, so it finds the photo still waiting and
  // uploads it again as 'f'.
  const next = openTab(async () => 'f');
  next.world.isOnline = true;
  await next.profilePhoto.sendWaiting();
  expect(next.store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: { cid: 'f' } });
});
