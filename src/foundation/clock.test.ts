import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createSharedClock, type GatewayTime } from './clock';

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
    const ts = Date.now() + ahead;
    hear({ ts, earliest: ts });
    expect(clock.now() - Date.now(), what).toBe(shared);
  }
  leap(24 * HOUR);
  const ts = Date.now() - 24 * HOUR;
  clock.ask()({ ts, earliest: ts });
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

test('nothing is over by a clock that has just jumped, nor by one of which this device does not know', () => {
  const DAY = 24 * HOUR;
  const cases: [what: string, told: GatewayTime, device: number, isSure: boolean, oldest: number][] = [
    ['no doubt', { ts: T, earliest: T }, T + 5 * DAY, true, T],
    ['just put forward', { ts: T + 40 * DAY, earliest: T }, T, true, T],
    ['the same on the gateway’s own machine', { ts: T + 40 * DAY, earliest: T }, T + 40 * DAY, true, T],
    ['just set back', { ts: T - 40 * DAY, earliest: T - 40 * DAY, latest: T }, T, true, T - 40 * DAY],
    ['a gateway that tells of no jumps, and the device agrees', { ts: T }, T + 60_000, true, T],
    ['one that is ahead', { ts: T + 40 * DAY }, T, false, Number.NEGATIVE_INFINITY],
  ];
  for (const [what, told, device, isSure, oldest] of cases) {
    vi.setSystemTime(device);
    const clock = createSharedClock();
    const other = createSharedClock();
    clock.ask()(told);
    other.ask()(clock.tell());
    for (const tab of [clock, other])
      expect([tab.isSure(), tab.isOver(oldest), tab.isOver(oldest + HOUR)], what).toEqual([isSure, isSure, false]);
  }
});

test('a gateway that was off for a night holds up no text, and no jump meanwhile or soon after takes any', () => {
  const [night, weekend] = [T - 8 * HOUR, T - 72 * HOUR];
  const behind = { ts: 0, earliest: 0 };
  const cases: [what: string, told: GatewayTime, device: number, steady: number, isOpen?: true][] = [
    ['off for a night', { ts: T, earliest: night }, T, T],
    ['off for a night, to a device that is ahead', { ts: T, earliest: night }, T + 2 * HOUR, T],
    ['then put forward', { ts: T + 960 * HOUR, earliest: night }, T, T],
    ['then put forward with the device', { ts: T + 960 * HOUR, earliest: night }, T + 960 * HOUR, night],
    ['put forward, to a device that is behind', { ts: T + 8 * HOUR, earliest: T }, T - HOUR, T],
    ['off for a weekend', { ts: T, earliest: weekend }, T, weekend],
    ['off for a weekend, to a page that was open', { ts: T, earliest: weekend }, T, T, true],
    ['its clock began anew', { ...behind, latest: night }, T, T],
    ['its clock began anew after a weekend', { ...behind, latest: weekend }, T, T],
    ['its clock stood still, to a page that was open', { ts: night, earliest: night }, T, T, true],
    ['a device that is ahead vouches for nothing else', { ts: night, earliest: night }, T, night],
  ];
  for (const [what, told, device, steady, isOpen] of cases) {
    // A device without a correction from the case before.
    stubPage();
    vi.setSystemTime(device);
    const clock = createSharedClock();
    if (isOpen) clock.ask()({ ts: T, earliest: T });
    clock.ask()(told);
    expect(clock.moment(), what).toEqual({ now: told.ts, steady });
    // What is taken at this moment stands below what came before it.
    if (steady === T && device === T) expect(clock.placeOf(told.ts), what).toBe(T);
    // Without a network it goes by the device, unless that is known to be wrong.
    if (device === T && steady !== night) expect(createSharedClock().now(), what).toBe(T);
  }
});

test('where a gateway’s clock jumps and it does not say so, the time before holds, unless it was the device’s that was put forward', () => {
  const [gateways, devices] = [createSharedClock(), createSharedClock()];
  for (const clock of [gateways, devices]) clock.ask()({ ts: T });
  gateways.ask()({ ts: T + 960 * HOUR });
  expect(gateways.moment()).toEqual({ now: T + 960 * HOUR, steady: T });
  leap(960 * HOUR);
  devices.ask()({ ts: T });
  expect(devices.moment()).toEqual({ now: T, steady: T });
});

test('a text that waited while the gateway’s clock was set right stands as long as its writer wanted', () => {
  const clock = createSharedClock();
  clock.ask()({ ts: T, earliest: T });
  const writtenAt = T + 960 * HOUR;
  expect(clock.endOf(writtenAt + HOUR, T, writtenAt)).toBe(T + HOUR);
  expect(clock.endOf(T + HOUR, T - HOUR, T - HOUR)).toBe(T + HOUR);
});
