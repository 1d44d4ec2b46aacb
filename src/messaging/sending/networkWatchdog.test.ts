import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keepQuiet } from '../../gateway/testing/quiet';
import { createNetworkWatchdog } from './networkWatchdog';

keepQuiet();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function harness({ online = true, ready = true, answersAfterMs = Number.POSITIVE_INFINITY } = {}) {
  const page = new EventTarget();
  const world = { online, pongAt: 0 };
  const gateway = {
    isReady: () => ready,
    getLastPongAt: () => world.pongAt,
    checkAndReconnect: vi.fn(() => void (answersAfterMs < 10_000 && setTimeout(() => world.pongAt++, answersAfterMs))),
    resume: vi.fn(),
    waitForAuth: vi.fn(async () => true),
  };
  const watchdog = createNetworkWatchdog({ now: Date.now, isOnline: () => world.online, page });
  return { page, world, gateway, watchdog };
}

const settle = async <T>(promise: Promise<T>) => {
  await vi.advanceTimersByTimeAsync(5_000);
  return promise;
};

test('a connection is replaced if the gateway does not answer in time', async () => {
  const cases: [why: string, options: Parameters<typeof harness>[0], answer: boolean, resumed: number][] = [
    ['offline, says the system', { online: false }, false, 0],
    ['answers in time', { answersAfterMs: 1_000 }, true, 0],
    ['answers too late', { answersAfterMs: 2_000 }, false, 1],
    ['not logged in', { ready: false }, true, 1],
  ];
  for (const [why, options, answer, resumed] of cases) {
    const { watchdog, gateway } = harness(options);
    expect(await settle(watchdog.probeAndHeal(gateway)), why).toBe(answer);
    expect(gateway.resume, why).toHaveBeenCalledTimes(resumed);
  }
});

test('two requests to reconnect at the same time cause one attempt, and none if the connection works', async () => {
  const { watchdog, gateway } = harness({ ready: false });
  const both = [watchdog.ensureNetworkReadyForSend(gateway), watchdog.probeAndHeal(gateway, true)];
  expect(await settle(Promise.all(both))).toEqual([true, false]);
  expect(gateway.resume).toHaveBeenCalledTimes(1);
  const ready = harness();
  expect(await ready.watchdog.ensureNetworkReadyForSend(ready.gateway)).toBe(true);
  expect(ready.gateway.checkAndReconnect).not.toHaveBeenCalled();
});

test('listeners hear of network changes even if another listener throws, and hear nothing after they unsubscribe', () => {
  const { watchdog, world, page } = harness();
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const heard: string[] = [];
  watchdog.onNetworkChange(() => {
    throw new Error('bug');
  });
  const stop = watchdog.onNetworkChange(({ type }) => heard.push(type));
  world.online = false;
  page.dispatchEvent(new Event('offline'));
  expect([heard, watchdog.getState().isOnline, logged.mock.calls.length]).toEqual([['offline'], false, 1]);
  stop();
  watchdog.destroy();
  page.dispatchEvent(new Event('online'));
  expect([heard, watchdog.getState().isOnline]).toEqual([['offline'], false]);
});
