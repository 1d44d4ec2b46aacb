import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { Did, GroupRecord } from '../../foundation/records';
import { keepQuiet } from '../../gateway/testing/quiet';
import { encodeReactionControl, encodeRecallControl, parsePeerControl } from '../../protocol/controlMessage';
import { BEA, CAL, GROUP_DID, ME, messagingStore, person } from '../testing/fixtures';
import { createDeliveryQueue } from './deliveryQueue';

keepQuiet();
beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const [DAN, EVE, MAX] = ['d', 'e', 'f'].map((digit) => `did:quor:${digit.repeat(32)}`) as [Did, Did, Did];

/** Bea is a friend, Cal shares a group with the user, Max is blocked, and the others are strangers. */
function openPage() {
  const store = messagingStore({
    contacts: [person(BEA, 'Bea')],
    groups: [{ id: GROUP_DID, members: [ME, CAL, MAX] } as GroupRecord],
    blockedPeers: [{ did: MAX, name: 'Max' }],
  });
  const lanes = createDeliveryQueue({ store, services: { session: null } });
  const ends = new Map<string, () => void>();
  const begun: string[] = [];
  return {
    ...lanes,
    /** Queues deliveries. Each is in progress from its turn until `end` is called with its id. */
    come(from: Did, ...ids: string[]) {
      for (const id of ids)
        void lanes.add(id, from, () => {
          begun.push(id);
          return new Promise((end) => ends.set(id, end));
        });
    },
    async end(...ids: string[]) {
      for (const id of ids) ends.get(id)!();
      await vi.advanceTimersByTimeAsync(0);
    },
    /** The ids of the deliveries whose processing has begun since this function was last called. */
    begun: () => begun.splice(0).join(' '),
  };
}

test('deliveries from friends come first, then those from group members, strangers and blocked people, and within each group the senders take turns', async () => {
  const { come, end, begun } = openPage();
  const many = Array.from({ length: 51 }, (_, i) => `bea${i}`);
  come(BEA, ...many);
  expect(begun()).toBe(many.slice(0, 50).join(' '));
  // While a friend's messages still wait, only one delivery from members of groups, one from strangers and one from blocked people are
  // processed at the same time.
  come(MAX, 'max1', 'max2');
  come(DAN, 'dan1');
  come(EVE, 'eve1', 'eve2');
  come(DAN, 'dan2', 'dan3');
  come(CAL, 'cal1', 'cal2');
  expect(begun()).toBe('max1 dan1 cal1');
  await end('bea0');
  expect(begun()).toBe('bea50');
  await end('dan1');
  expect(begun()).toBe('eve1');
  await end('cal1', 'eve1');
  expect(begun()).toBe('cal2 dan2 dan3 eve2');
  await end('max1');
  expect(begun()).toBe('max2');
});

test('after a stranger’s envelopes took long to decrypt, only this stranger’s next ones wait, for as long as all of them took together', async () => {
  const { come, end, begun, charge } = openPage();
  come(DAN, 'dan1', 'dan2', 'dan3');
  charge(DAN, 200);
  await end('dan1');
  come(EVE, 'eve1');
  expect(begun()).toBe('dan1 eve1');
  await vi.advanceTimersByTimeAsync(200);
  expect(begun()).toBe('dan2');
  charge(DAN, 300);
  await end('dan2');
  await vi.advanceTimersByTimeAsync(499);
  expect(begun()).toBe('');
  await vi.advanceTimersByTimeAsync(1);
  expect(begun()).toBe('dan3');
});

test('in a burst of deliveries, those from strangers wait a moment, because a friend’s may come last', async () => {
  const { come, end, begun } = openPage();
  const pour = (from: number) => come(DAN, ...Array.from({ length: 101 }, (_, i) => `dan${from + i}`));
  pour(0);
  expect(begun()).toBe('dan0');
  await end('dan0');
  come(EVE, 'eve');
  come(BEA, 'bea');
  expect(begun()).toBe('bea');
  await vi.advanceTimersByTimeAsync(199);
  expect(begun()).toBe('');
  await vi.advanceTimersByTimeAsync(1);
  expect(begun()).toBe('dan1 dan2 eve');
  await end('dan1', 'dan2');
  begun();
  await vi.advanceTimersByTimeAsync(5_000);
  pour(200);
  await end('eve');
  come(EVE, 'eve2');
  expect(begun()).toContain('eve2');
});

test('if a friend’s envelopes take long to decrypt, the next one waits only for as long as the one before it took', async () => {
  const { come, end, begun, charge } = openPage();
  for (let i = 0; i < 100; i++) {
    come(BEA, `${i}`);
    expect(begun()).toBe(`${i}`);
    charge(BEA, 30);
    await end(`${i}`);
    await vi.advanceTimersByTimeAsync(30);
  }
});

test('a stuck delivery holds up the next ones for at most five seconds, and a duplicate of a delivery that still waits in the queue is ignored', async () => {
  const { come, begun } = openPage();
  come(DAN, 'dan1', 'dan2');
  come(DAN, 'dan2');
  expect(begun()).toBe('dan1');
  await vi.advanceTimersByTimeAsync(5_000);
  expect(begun()).toBe('dan2');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(begun()).toBe('');
});

test('a delivery that keeps failing is retried last, alone and after longer and longer pauses, also after a reload', async () => {
  const page = openPage();
  page.come(BEA, 'bad');
  page.setAside('bad');
  page.come(BEA, 'bad', 'good');
  await page.end('bad');
  expect(page.begun()).toBe('bad good');
  await vi.advanceTimersByTimeAsync(3_000);
  expect(page.begun()).toBe('');
  await page.end('good');
  expect(page.begun()).toBe('bad');
  page.come(BEA, 'next');
  expect(page.begun()).toBe('');
  page.setAside('bad');
  page.come(BEA, 'bad');
  await page.end('bad');
  expect(page.begun()).toBe('next');
  await page.end('next');
  await vi.advanceTimersByTimeAsync(5_999);
  expect(page.begun()).toBe('');

  const next = openPage();
  next.come(BEA, 'bad', 'good');
  expect(next.begun()).toBe('good');
  await next.end('good');
  await vi.advanceTimersByTimeAsync(3_000);
  expect(next.begun()).toBe('bad');
  next.worked('bad');
  await next.end('bad');
  expect(openPage().isFailing('bad')).toBe(false);
});

test('a delivery with which the page froze twice is processed last, but not if the user had only closed the page', async () => {
  const closed = openPage();
  const leave = closed.start();
  closed.come(DAN, 'bad');
  leave();
  for (let i = 0; i < 2; i++) {
    const page = openPage();
    page.come(DAN, 'bad');
    expect(page.begun()).toBe('bad');
  }
  const page = openPage();
  page.come(DAN, 'bad', 'good');
  page.come(BEA, 'hi');
  // After the page froze, the first deliveries are processed one at a time, because any of them may have been the cause.
  expect(page.begun()).toBe('good');
  await page.end('good');
  expect(page.begun()).toBe('hi');
  await page.end('hi');
  await vi.advanceTimersByTimeAsync(3_000);
  expect(page.begun()).toBe('bad');
});

test('a reaction waits for everything that the author of its message had sent before, and for nothing else', async () => {
  const { come, end, behindAuthor } = openPage();
  const reactionTo = (author: Did) => parsePeerControl(encodeReactionControl(1, '👍', author));
  const arrival = { delivery: { delivery_id: 'like' }, senderDid: BEA, threadDid: BEA } as never;
  come(DAN, 'dan1', 'dan2');
  come(BEA, 'like');
  come(DAN, 'dan3');
  const isRead = vi.fn();
  void behindAuthor(reactionTo(DAN), arrival)!.isRead.then(isRead);
  await end('dan1');
  expect(isRead).not.toHaveBeenCalled();
  await end('dan2');
  expect(isRead).toHaveBeenCalled();
  expect([ME, BEA].map((author) => behindAuthor(reactionTo(author), arrival))).toEqual([undefined, undefined]);
});

test('an unsending waits until a failing message of the same person was processed, because it may be about that message', async () => {
  const { come, end, behindAuthor, setAside } = openPage();
  const word = parsePeerControl(encodeRecallControl(1));
  const arrival = { delivery: { delivery_id: 'recall' }, senderDid: BEA, threadDid: BEA } as never;
  expect(behindAuthor(word, arrival)).toBeUndefined();
  setAside('hard');
  come(BEA, 'recall', 'hard');
  const isRead = vi.fn();
  void behindAuthor(word, arrival)!.isRead.then(isRead);
  await end('recall');
  await vi.advanceTimersByTimeAsync(10_000);
  // Bea's failing message could not be processed this time either, so it is queued again.
  come(BEA, 'hard');
  await end('hard');
  expect(isRead).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  await end('hard');
  expect(isRead).toHaveBeenCalled();
});
