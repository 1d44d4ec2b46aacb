import { afterEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { App } from '../../foundation/app';
import { createSharedClock, type SharedClock } from '../../foundation/clock';
import { messagingStore } from '../../messaging/testing/fixtures';
import { shareTime } from './shareTime';

const T = 1_700_000_000_000;
const HOUR_MS = 3_600_000;

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a tab without a connection learns the gateway’s time from another tab, even if the device’s clock changes meanwhile', async () => {
  stubPage();
  vi.useFakeTimers({ now: T, toFake: ['Date'] });
  const tab = (isCryptoLeader: boolean, clock: SharedClock) =>
    shareTime({ store: messagingStore({ isCryptoLeader }), services: {} } as App, clock);
  const [known, asking] = [createSharedClock(), createSharedClock()];
  known.ask()({ ts: T });
  const tell = () => {
    queueMicrotask(() => vi.setSystemTime(Date.now() - HOUR_MS));
    return known.tell();
  };
  const tabs = [tab(true, { ...known, tell }), tab(false, asking)];

  await vi.waitFor(() => expect(asking.isKnown()).toBe(true), { timeout: 10_000 });
  expect(Math.abs(asking.now() - known.now())).toBeLessThan(HOUR_MS / 60);

  // The gateway's clock is set a day ahead, which the leading tab notices first.
  known.ask()({ ts: T + 24 * HOUR_MS });
  await vi.waitFor(() => expect(asking.now()).toBeGreaterThan(T + 23 * HOUR_MS), { timeout: 10_000 });
  for (const stop of tabs) stop();
});
