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
  ];
  for (const [what, waitMs, ahead, shared] of cases) {
    const hear = clock.ask();
    pass(waitMs);
    hear({ ts: Date.now() + ahead });
    expect(clock.now() - Date.now(), what).toBe(shared);
  }
  leap(24 * HOUR);
  clock.ask()({ ts: Date.now() - 24 * HOUR });
  expect(createSharedClock().now()).toBe(Date.now() - 24 * HOUR);
});

test('it goes on whatever happens to the device’s clock, and is known again when the gateway has spoken', async () => {
  const clock = createSharedClock();
  const known: number[] = [];
  clock.onKnown(() => known.push(clock.now() - T));
  expect(clock.isKnown()).toBe(false);
  clock.ask()({ ts: T });

  leap(-5 * HOUR);
  pass(1_000);
  expect([clock.now(), clock.isKnown()]).toEqual([T + 1_000, true]);
  clock.ask()({ ts: T + 1_000 });

  // Perhaps it slept, and what it had asked before is of no use.
  const hear = clock.ask();
  leap(5 * HOUR);
  hear({ ts: T + 1_000 });
  expect([clock.now(), clock.isKnown()]).toEqual([T + 5 * HOUR + 1_000, false]);
  let isSettled = false;
  const waiting = clock.whenKnown().then(() => {
    isSettled = true;
  });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(isSettled).toBe(false);
  clock.ask()({ ts: T + 2_000 });
  await waiting;
  expect(known).toEqual([0, 2_000]);

  // Nobody answers.
  leap(5 * HOUR);
  const unanswered = clock.whenKnown();
  await vi.advanceTimersByTimeAsync(3_000);
  await unanswered;
  expect(clock.isKnown()).toBe(false);
});

test('a time that the gateway doubts counts only where the device agrees, and nothing is deleted by it', () => {
  const DAY = 24 * HOUR;
  type Case = { device: number; sure?: number; leapMs?: number; ts: number; shows: number; isSure: boolean };
  const cases: Record<string, Case> = {
    'a device that has heard nothing before': { device: T - DAY, ts: T, shows: T, isSure: false },
    'the gateway was off for a night': { device: T, ts: T, shows: T, isSure: false },
    'a page that was open meanwhile': { device: T, sure: T, ts: T, shows: T, isSure: true },
    'the gateway is ahead': { device: T, sure: T, ts: T + 40 * DAY, shows: T, isSure: true },
    'the gateway is behind': { device: T, sure: T, ts: T - DAY, shows: T, isSure: true },
    'both are wrong': { device: T - 5 * DAY, sure: T, ts: T + 40 * DAY, shows: T, isSure: true },
    'both were put forward': {
      device: T,
      sure: T,
      leapMs: 40 * DAY,
      ts: T + 40 * DAY,
      shows: T + 40 * DAY,
      isSure: false,
    },
    'the device’s was put forward': { device: T, sure: T, leapMs: DAY, ts: T, shows: T, isSure: false },
    'the gateway had been wrong before': { device: T, sure: T - DAY, ts: T, shows: T, isSure: false },
  };
  for (const [what, { device, sure, leapMs = 0, ts, shows, isSure }] of Object.entries(cases)) {
    stubPage();
    vi.setSystemTime(device);
    const clock = createSharedClock();
    if (sure) clock.ask()({ ts: sure });
    leap(leapMs);
    clock.ask()({ ts, isDoubted: true });
    // One that is opened now.
    const other = createSharedClock();
    other.ask()(clock.tell());
    for (const tab of [clock, other])
      expect([tab.now(), tab.isSure(), tab.isOver(shows)], what).toEqual([shows, isSure, isSure]);
    clock.ask()({ ts: shows });
    expect([clock.isOver(shows - 1), clock.isOver(shows + 1)], what).toEqual([true, false]);
  }
});

test('what is over by the earliest time that a gateway in doubt can name is deleted, in all tabs', () => {
  const [clock, other] = [createSharedClock(), createSharedClock()];
  clock.ask()({ ts: T, isDoubted: true, earliest: T - 20 * HOUR });
  other.ask()(clock.tell());
  for (const tab of [clock, other])
    expect([tab.isSure(), tab.isOver(T - 20 * HOUR), tab.isOver(T - 19 * HOUR)]).toEqual([false, true, false]);
});
