import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import { translate } from '../../foundation/translate';
import { keepQuiet } from '../../gateway/testing/quiet';
import { NO_ROOM } from '../../gateway/wire';
import { createOtherTabs } from '../receiving/otherTabs';
import { PROFILE_KEY, ProfileStore } from '../stored/profileStore';
import { messagingStore } from '../testing/fixtures';
import { createProfilePhoto } from './profilePhoto';

keepQuiet();
beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

const kv = createMemoryKv();

/** One tab of the user. All share what is stored. */
function openTab(putBlob: () => Promise<string>) {
  const store = messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' });
  const world = { isOnline: false, toasts: [] as string[], told: vi.fn(async () => {}) };
  const profilePhoto = createProfilePhoto({
    store,
    kv,
    services: {
      session: { gateway: { isReady: () => world.isOnline, putBlob } },
      mediaCache: { put: async () => {}, remove: async () => {} },
      profileStore: ProfileStore,
      peerSignals: { broadcastProfile: world.told },
      toast: (text) => void world.toasts.push(text),
    },
    prepare: async (file) => ({ content: file, mime: 'image/jpeg', name: 'avatar.jpg' }),
  });
  return { store, world, profilePhoto };
}
const face = new File(['face'], 'me.jpg');

test('a photo chosen in a tab without a connection, and sent by another one, no longer waits in the first', async () => {
  let tell = (_event: { key: string }) => {};
  vi.stubGlobal('addEventListener', (_type: string, listener: typeof tell) => {
    tell = listener;
  });
  const [first, second] = [openTab(async () => 'a'), openTab(async () => 'b')];
  const { store, profilePhoto } = first;
  const stop = createOtherTabs({ store, services: { profilePhoto } as never, now: Date.now }).start();
  await profilePhoto.choose(face);
  await vi.waitFor(() => expect(store.get().myWaitingPhoto).not.toBeNull(), 60_000);

  second.world.isOnline = true;
  await second.profilePhoto.sendWaiting();
  expect(second.world.told).toHaveBeenCalledOnce();
  tell({ key: PROFILE_KEY });
  await vi.waitFor(
    () => expect(store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: { cid: 'b' } }),
    60_000,
  );
  stop();
});

test('a photo that a gateway did not take at first is sent later on the same connection', async () => {
  const answers = [() => Promise.reject(new Error('time-out')), async () => 'c'];
  const { store, world, profilePhoto } = openTab(() => answers.shift()!());
  world.isOnline = true;
  await profilePhoto.choose(face);
  await profilePhoto.sendWaiting();
  expect(store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: { cid: 'c' } });
  expect(world.told).toHaveBeenCalledOnce();
});

test('a photo for which there is no room says so, and the one from before comes back', async () => {
  const { store, world, profilePhoto } = openTab(() => Promise.reject(new Error(NO_ROOM.ofSender)));
  world.isOnline = true;
  await profilePhoto.choose(face);
  await vi.waitFor(() => expect(world.toasts).toEqual([translate('gatewayErr.ownFilesFull')]), 60_000);
  await vi.waitFor(() => expect(store.get().myWaitingPhoto).toBeNull(), 60_000);
  expect(world.told).not.toHaveBeenCalled();
});

test('a photo that this device cannot keep is shown to nobody, and the user reads why', async () => {
  const { store, world, profilePhoto } = openTab(async () => 'd');
  world.isOnline = true;
  vi.stubGlobal('localStorage', undefined);
  await profilePhoto.choose(face);
  await vi.waitFor(() => expect(world.toasts).toEqual([translate('common.storageFull')]), 60_000);
  await vi.waitFor(() => expect(store.get()).toMatchObject({ myWaitingPhoto: null, myAvatarPhoto: null }), 60_000);
  expect(world.told).not.toHaveBeenCalled();
});
