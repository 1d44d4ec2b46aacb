import { expect, test, vi } from 'vitest';
import type { App } from '../foundation/app';
import type { ChatMessage } from '../foundation/records';
import { applyControl } from '../messaging/controlKinds';
import { createMediaFiles } from '../messaging/media/mediaFiles';
import { sweepExpired } from '../messaging/overdue';
import { BEA, CAL, ME, message, messagingStore, person, T } from '../messaging/testing/fixtures';
import { emptyMoments } from '../moments/momentsState';
import { parseMediaDescriptor, serializeMediaDescriptor } from '../protocol/media';
import { parseMomentPost } from '../protocol/moments';
import { cleanUpRemovedMessages } from './cleanUpRemovedMessages';

const photo = (id: number, cid: string, more: Partial<ChatMessage> = {}) =>
  message(
    id,
    serializeMediaDescriptor({ type: 'media_v1', cid, mime: 'image/jpeg', size: 1, name: '', key: 'k', iv: 'i' }),
    more,
  );

test('a photo is deleted from the device with the last message that contains it, however that message is removed', async () => {
  const removed: string[] = [];
  const album = parseMomentPost(
    { id: 'p', authorDid: ME, images: [parseMediaDescriptor(photo(T, 'posted').text)] },
    false,
  )!;
  const store = messagingStore({
    contacts: [person(BEA, 'Bea', { avatarRef: parseMediaDescriptor(photo(T, 'avatar').text)! })],
    moments: { ...emptyMoments, posts: [album] },
    conversations: {
      [BEA]: [
        photo(T, 'brief', { expireAt: T + 9 }),
        photo(T + 1, 'forwarded', { expireAt: T + 9 }),
        photo(T + 2, 'unsent'),
        photo(T + 3, 'moved', { isSelf: true }),
        photo(T + 4, 'deleted'),
        // The user has also posted this photo for all friends, so its file stays when this message is deleted.
        photo(T + 5, 'POSTED'),
        // The same photo is also Bea's profile picture, so its file stays when this message disappears.
        photo(T + 6, 'avatar', { expireAt: T + 9 }),
      ],
      [CAL]: [photo(T + 4, 'forwarded')],
    },
  });
  const mediaCache = {
    remove: async (...media: { cid: string }[]) => void removed.push(...media.map(({ cid }) => cid)),
  };
  /** Loads into this tab what another tab has stored. */
  let read = () => {};
  const stateSaver = {
    async caughtUp() {
      read();
      return true;
    },
  };
  const services = {
    mediaFiles: createMediaFiles({ store, now: () => T, services: { mediaCache, stateSaver } as never }),
    fileTransfers: { forget: () => {} },
    messageOutbox: { forget: async () => {} },
  };
  const stop = cleanUpRemovedMessages({ store, services } as unknown as App);
  const news = async () => {
    await new Promise((done) => setTimeout(done));
    return removed.splice(0);
  };

  // The device's own clock may be wrong. So until the gateway confirms the time, a disappearing message is only hidden, and its file stays.
  sweepExpired(store, T + 10, false);
  expect(await news()).toEqual([]);
  sweepExpired(store, T + 10, true);
  expect(await news()).toEqual(['brief']);

  const source = { threadDid: BEA, isSelf: false, rowId: T + 20 };
  // Cal tries to unsend Bea's message, but only the sender of a message can do that.
  for (const [actorDid, gone] of [
    [CAL, []],
    [BEA, ['unsent']],
  ] as const) {
    applyControl({ kind: 'recall', msgId: T + 2 }, { ...source, actorDid }, { store, services: {} as never });
    expect(await news()).toEqual(gone);
  }
  store.set('conversations', ({ [BEA]: thread, ...others }) => ({ ...others, [BEA]: thread!.slice(0, 1) }));
  expect(await news()).toEqual(['moved', 'deleted']);
  store.set('conversations', {});
  expect(await news()).toEqual(['forwarded']);
  store.set('conversations', { [BEA]: [photo(T, 'sent on')] });
  read = () => store.set('conversations', (all) => ({ ...all, [CAL]: [photo(T, 'sent on')] }));
  store.set('conversations', {});
  expect(await news()).toEqual([]);
  stop();
});

test('a window event says how many disappearing messages have expired, without those that the user deleted', async () => {
  const told = vi.fn();
  vi.stubGlobal('dispatchEvent', (event: CustomEvent) => told(event.type, event.detail));
  const brief = { expireAt: T + 9 };
  const store = messagingStore({
    contacts: [person(BEA, 'Bea', { avatarRef: parseMediaDescriptor(photo(T, 'avatar').text)! })],
    moments: emptyMoments,
    conversations: { [BEA]: [message(T, 'a', brief), photo(T + 1, 'b', brief)], [CAL]: [message(T)] },
  });
  const services = {
    mediaFiles: { forget: async () => 1 },
    fileTransfers: { forget: () => {} },
    messageOutbox: { forget: async () => {} },
  };
  const stop = cleanUpRemovedMessages({ store, services } as unknown as App);
  store.set('conversations', ({ [CAL]: _, ...others }) => others);
  sweepExpired(store, T + 10, true);
  await vi.waitFor(() => expect(told).toHaveBeenCalled(), 60_000);
  expect(told.mock.calls).toEqual([['quorburn:erased', { cleanedCount: 2, erasedMediaCount: 1, affectedDids: [BEA] }]]);
  stop();
  vi.unstubAllGlobals();
});
