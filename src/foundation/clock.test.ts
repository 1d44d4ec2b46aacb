import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { learnTime, sharedNow } from './clock';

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

test('a device’s clock is corrected only when it is surely wrong', () => {
  const cases: [what: string, gatewayTime: number, askedAt: number, shared: number][] = [
    ['a slow answer', T - 4_000, T - 5_000, T],
    ['an hour slow', T + HOUR, T - 200, T + HOUR + 100],
    ['right again, within what can be known', T + HOUR, T - 300, T + HOUR + 100],
    ['set back while it asked', T, T + 10, T + HOUR + 100],
    ['set right', T, T, T],
  ];
  for (const [what, gatewayTime, askedAt, shared] of cases) {
    learnTime(gatewayTime, askedAt);
    expect(sharedNow(), what).toBe(shared);
  }
});
