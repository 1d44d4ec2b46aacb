import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createSharedClock } from './clock';

const T = 1_700_000_000_000;
const HOUR = 3_600_000;
beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ now: T });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Time passes, and the page counts it. */
const pass = (ms: number) => vi.advanceTimersByTime(ms);
/** Somebody sets the clock, or the device sleeps: the page notices nothing. */
const leap = (ms: number) => vi.setSystemTime(Date.now() + ms);

test('a device’s clock is corrected only when it is surely wrong, and the correction outlives the page', () => {
  const clock = createSharedClock();
  const cases: [what: string, waitMs: number, ahead: number, shared: number][] = [
    ['a slow answer', 5_000, -4_000, 0],
    ['an hour slow', 200, HOUR, HOUR + 100],
    ['right, within what can be known', 300, HOUR, HOUR + 100],
    ['set right', 0, 0, 0],
    ['a day fast', 0, -24 * HOUR, -24 * HOUR],
  ];
  for (const [what, waitMs, ahead, shared] of cases) {
    const hear = clock.ask();
    pass(waitMs);
    hear(Date.now() + ahead);
    expect(clock.now() - Date.now(), what).toBe(shared);
  }
  expect(createSharedClock().now()).toBe(Date.now() - 24 * HOUR);
});

test('it goes on whatever happens to the device’s clock, and is known again when the gateway has spoken', async () => {
  const clock = createSharedClock();
  const known: number[] = [];
  clock.onKnown(() => known.push(clock.now() - T));
  expect(clock.isKnown()).toBe(false);
  clock.ask()(T);

  leap(-5 * HOUR);
  pass(1_000);
  expect([clock.now(), clock.isKnown()]).toEqual([T + 1_000, true]);
  clock.ask()(T + 1_000);

  // Perhaps it slept, and what it had asked before is of no use.
  const hear = clock.ask();
  leap(5 * HOUR);
  hear(T + 1_000);
  expect([clock.now(), clock.isKnown()]).toEqual([T + 5 * HOUR + 1_000, false]);
  let isSettled = false;
  const waiting = clock.whenKnown().then(() => {
    isSettled = true;
  });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(isSettled).toBe(false);
  clock.ask()(T + 2_000);
  await waiting;
  expect(known).toEqual([0, 2_000]);

  // Nobody answers.
  leap(5 * HOUR);
  const unanswered = clock.whenKnown();
  await vi.advanceTimersByTimeAsync(3_000);
  await unanswered;
  expect(clock.isKnown()).toBe(false);
});
