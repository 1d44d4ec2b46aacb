/*
 * Checks when `createShownMedia` starts, shares, repeats and drops the loading of files. Nothing
 * is really loaded: `harness` holds each load open until the test ends it with a blob, a marker or
 * an error. Timers are fake, so an unused file is dropped only when a test moves the clock past
 * the 10 seconds for which it is kept.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MediaDescriptor } from '../foundation/records';
import type { PendingMediaDescriptor } from '../protocol/media';
import { createShownMedia, type LoadedMedia } from './shownMedia';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(URL, 'revokeObjectURL');
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Each call returns a new object, but the same `cid` gives the same key, such as `a k i`, and
 * therefore the same entry.
 */
const photo = (cid: string): MediaDescriptor => ({
  ...{ type: 'media_v1', cid, mime: 'image/jpeg', size: 1, name: '', key: 'k', iv: 'i' },
});
/**
 * Moves the clock by nothing, but lets waiting promises and microtasks run. Loads start in a
 * microtask, so `begun` is still empty right after `watch`.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

/** In this test, a file is loading until the test calls `end`. */
function harness() {
  const begun: string[] = [];
  const ends = new Map<string, (loaded: LoadedMedia | Error) => void>();
  const shown = createShownMedia({
    load: (media, isWanted) =>
      new Promise((resolve, reject) => {
        const name = media.type === 'media_v1' ? media.cid : `own ${media.id}`;
        // An exclamation mark means that the user has asked for the file, so `large!` is a load
        // after a tap.
        begun.push(isWanted ? `${name}!` : name);
        ends.set(name, (loaded) => (loaded instanceof Error ? reject(loaded) : resolve(loaded)));
      }),
  });
  const end = async (name: string, loaded: LoadedMedia | Error = new Blob([name])) => {
    // Throws if no load of this name has begun. After a second attempt, this ends the newer one.
    ends.get(name)!(loaded);
    await settled();
  };
  return { begun, end, shown, statusOf: (cid: string) => shown.viewOf(photo(cid)).status };
}

test('a photo that is shown in several places is loaded once, and its object URL is revoked shortly after the last of these places was closed', async () => {
  const { shown, begun, end } = harness();
  const tell = vi.fn();
  // Each place needs a function of its own, because the viewers are a `Set`, which would count the
  // same function once.
  const leave = [1, 2].map((place) => shown.watch(photo('a'), () => tell(place)));
  await settled();
  await end('a');
  const view = shown.viewOf(photo('a'));
  expect([begun, view.status, tell.mock.calls.length]).toEqual([['a'], 'ready', 2]);

  leave[0]!();
  await vi.advanceTimersByTimeAsync(60_000);
  leave[1]!();
  // The user leaves the chat, and returns before the photo was removed from memory.
  await vi.advanceTimersByTimeAsync(5_000);
  const leaveAgain = shown.watch(photo('a'), tell);
  await vi.advanceTimersByTimeAsync(60_000);
  // The same view object, and so the same URL: watching again after 5 seconds stopped the timer.
  expect(shown.viewOf(photo('a'))).toBe(view);
  expect(URL.revokeObjectURL).not.toHaveBeenCalled();
  leaveAgain();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(URL.revokeObjectURL).toHaveBeenCalledWith((view as { url: string }).url);
  expect(shown.viewOf(photo('a')).status).toBe('waiting');
});

test('at most four photos are loaded at the same time, the newest first, and none that the user has scrolled away from', async () => {
  const { shown, begun, end } = harness();
  const leave = ['1', '2', '3', '4', '5', '6', '7'].map((cid) => shown.watch(photo(cid), () => {}));
  await settled();
  expect(begun).toEqual(['7', '6', '5', '4']);
  // Files 3, 2 and 1 are still queued, and `leave[2]` belongs to 3, which is dropped. The two
  // loads that end then make room for 2 and 1.
  leave[2]!();
  await end('7');
  await end('4');
  expect(begun.slice(4)).toEqual(['2', '1']);
});

test('a photo that could not be loaded is tried again after the next login, and a large file is only loaded after a tap', async () => {
  const { shown, begun, end, statusOf } = harness();
  for (const cid of ['lost', 'large', 'odd']) shown.watch(photo(cid), () => {});
  await settled();
  await end('lost', new Error('offline'));
  await end('large', 'onRequest');
  await end('odd', 'file');
  expect(['lost', 'large', 'odd'].map(statusOf)).toEqual(['failed', 'onRequest', 'file']);
  shown.retryFailed();
  await settled();
  const view = shown.viewOf(photo('large'));
  if (view.status === 'onRequest') view.load();
  await settled();
  // The first three entries are the first attempts. `retryFailed` repeats only `lost`, while
  // `large` waits for its own `load`.
  expect(begun.slice(3)).toEqual(['lost', 'large!']);
  await end('lost');
  expect(statusOf('lost')).toBe('ready');
});

test('a photo that the user sends is not loaded again after its upload, and videos are not loaded before the user opens them', async () => {
  const { shown, begun, end } = harness();
  const own: PendingMediaDescriptor = {
    ...{ type: 'pending_media_v1', id: 5, mime: 'image/jpeg', size: 1, name: 'a', state: 'queued' },
  };
  const leave = shown.watch(own, () => {});
  await settled();
  await end('own 5');
  shown.hasArrived(own, photo('new'));
  // Both keys lead to one entry, so this is the very same view, with the same object URL.
  expect(shown.viewOf(photo('new'))).toBe(shown.viewOf(own));
  leave();
  // `leave` has started the timer that drops the entry. Watching it under its new key stops that
  // timer.
  shown.watch(photo('new'), () => {});
  shown.watch({ ...photo('film'), mime: 'video/mp4' }, () => {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect([begun, shown.viewOf(photo('new')).status]).toEqual([['own 5'], 'ready']);
});

test('if the copy of a sent photo on the device is gone before the chat could show it, the chat shows the one from the gateway', async () => {
  const { shown, begun, end, statusOf } = harness();
  const own: PendingMediaDescriptor = {
    ...{ type: 'pending_media_v1', id: 5, mime: 'image/jpeg', size: 1, name: 'a', state: 'queued' },
  };
  shown.watch(own, () => {});
  await settled();
  // The upload ends while the copy on the device is still loading. When that load fails, the entry
  // already points to the gateway, so it is queued again instead of being shown as failed.
  shown.hasArrived(own, photo('new'));
  await end('own 5', new Error('gone'));
  await end('new');
  expect([begun, statusOf('new')]).toEqual([['own 5', 'new'], 'ready']);
});
