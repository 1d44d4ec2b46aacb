import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createSharedClock } from './clock';

const TEST_START_TIME = 1_700_000_000_000;
const HOUR_MS = 3_600_000;
beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ now: TEST_START_TIME });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Lets time pass, both for the device's clock and for the page's own timer. */
const pass = (ms: number) => vi.advanceTimersByTime(ms);
/** Moves the device's clock but not the page's own timer, as when the user sets the clock or the device sleeps. */
const leap = (ms: number) => vi.setSystemTime(Date.now() + ms);

test('the device’s clock is corrected only if it is certainly wrong, and the correction is stored', () => {
  const clock = createSharedClock();
  const cases: [what: string, waitMs: number, ahead: number, shared: number][] = [
    ['a slow answer', 5_000, -4_000, 0],
    ['an hour slow', 200, HOUR_MS, HOUR_MS + 100],
    ['right, within what can be known', 300, HOUR_MS, HOUR_MS + 100],
    ['set right', 0, 0, 0],
  ];
  for (const [what, waitMs, ahead, shared] of cases) {
    const hear = clock.ask();
    pass(waitMs);
    hear({ ts: Date.now() + ahead });
    expect(clock.now() - Date.now(), what).toBe(shared);
  }
  leap(24 * HOUR_MS);
  clock.ask()({ ts: Date.now() - 24 * HOUR_MS });
  expect(createSharedClock().now()).toBe(Date.now() - 24 * HOUR_MS);
});

test("the time that all devices share does not go back with the device's own clock, but jumps ahead with it until the gateway's next answer corrects it", async () => {
  const clock = createSharedClock();
  const known: number[] = [];
  clock.onKnown(() => known.push(clock.now() - TEST_START_TIME));
  expect(clock.isKnown()).toBe(false);
  clock.ask()({ ts: TEST_START_TIME });

  leap(-5 * HOUR_MS);
  pass(1_000);
  expect([clock.now(), clock.isKnown()]).toEqual([TEST_START_TIME + 1_000, true]);
  clock.ask()({ ts: TEST_START_TIME + 1_000 });

  // The device's clock jumps, so the device may have slept. The answer to an earlier request is ignored then.
  const hear = clock.ask();
  leap(5 * HOUR_MS);
  hear({ ts: TEST_START_TIME + 1_000 });
  expect([clock.now(), clock.isKnown()]).toEqual([TEST_START_TIME + 5 * HOUR_MS + 1_000, false]);
  let isSettled = false;
  const waiting = clock.whenKnown().then(() => {
    isSettled = true;
  });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(isSettled).toBe(false);
  clock.ask()({ ts: TEST_START_TIME + 2_000 });
  await waiting;
  expect(known).toEqual([0, 2_000]);

  // From here on, the gateway does not answer.
  leap(5 * HOUR_MS);
  const unanswered = clock.whenKnown();
  await vi.advanceTimersByTimeAsync(3_000);
  await unanswered;
  expect(clock.isKnown()).toBe(false);
});

test('a time that the gateway marks as doubtful is used only if the device has no better one, and is not certain enough to delete messages', () => {
  const DAY = 24 * HOUR_MS;
  type Case = { device: number; sure?: number; leapMs?: number; ts: number; shows: number; isSure: boolean };
  const cases: Record<string, Case> = {
    'a device that has heard nothing before': {
      device: TEST_START_TIME - DAY,
      ts: TEST_START_TIME,
      shows: TEST_START_TIME,
      isSure: false,
    },
    'the gateway was off for a night': {
      device: TEST_START_TIME,
      ts: TEST_START_TIME,
      shows: TEST_START_TIME,
      isSure: false,
    },
    'a page that was open meanwhile': {
      device: TEST_START_TIME,
      sure: TEST_START_TIME,
      ts: TEST_START_TIME,
      shows: TEST_START_TIME,
      isSure: true,
    },
    'the gateway is ahead': {
      device: TEST_START_TIME,
      sure: TEST_START_TIME,
      ts: TEST_START_TIME + 40 * DAY,
      shows: TEST_START_TIME,
      isSure: true,
    },
    'the gateway is behind': {
      device: TEST_START_TIME,
      sure: TEST_START_TIME,
      ts: TEST_START_TIME - DAY,
      shows: TEST_START_TIME,
      isSure: true,
    },
    'both are wrong': {
      device: TEST_START_TIME - 5 * DAY,
      sure: TEST_START_TIME,
      ts: TEST_START_TIME + 40 * DAY,
      shows: TEST_START_TIME,
      isSure: true,
    },
    'both were put forward': {
      device: TEST_START_TIME,
      sure: TEST_START_TIME,
      leapMs: 40 * DAY,
      ts: TEST_START_TIME + 40 * DAY,
      shows: TEST_START_TIME + 40 * DAY,
      isSure: false,
    },
    'the device’s was put forward': {
      device: TEST_START_TIME,
      sure: TEST_START_TIME,
      leapMs: DAY,
      ts: TEST_START_TIME,
      shows: TEST_START_TIME,
      isSure: false,
    },
    'the gateway had been wrong before': {
      device: TEST_START_TIME,
      sure: TEST_START_TIME - DAY,
      ts: TEST_START_TIME,
      shows: TEST_START_TIME,
      isSure: false,
    },
  };
  for (const [what, { device, sure, leapMs = 0, ts, shows, isSure }] of Object.entries(cases)) {
    stubPage();
    vi.setSystemTime(device);
    const clock = createSharedClock();
    if (sure) clock.ask()({ ts: sure });
    leap(leapMs);
    clock.ask()({ ts, isDoubted: true });
    const other = createSharedClock();
    other.ask()(clock.tell());
    for (const tab of [clock, other])
      expect([tab.now(), tab.isSure(), tab.isOver(shows)], what).toEqual([shows, isSure, isSure]);
    clock.ask()({ ts: shows });
    expect([clock.isOver(shows - 1), clock.isOver(shows + 1)], what).toEqual([true, false]);
  }
});

test('while the gateway doubts its time, all tabs delete only what has expired even by the earliest possible time', () => {
  const [clock, other] = [createSharedClock(), createSharedClock()];
  clock.ask()({ ts: TEST_START_TIME, isDoubted: true, earliest: TEST_START_TIME - 20 * HOUR_MS });
  other.ask()(clock.tell());
  for (const tab of [clock, other])
    expect([
      tab.isSure(),
      tab.isOver(TEST_START_TIME - 20 * HOUR_MS),
      tab.isOver(TEST_START_TIME - 19 * HOUR_MS),
    ]).toEqual([false, true, false]);
});
