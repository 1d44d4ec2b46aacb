import { useSyncExternalStore } from 'react';
import { sharedClock, sharedNow } from '../foundation/clock';

/**
 * Tells components about the time in fixed steps, such as once a minute. All of them share one timer, which only runs while it is needed.
 */
function createTicker(stepMs: number) {
  const listeners = new Set<() => void>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopHearing = () => {};

  const tell = () => {
    for (const listener of [...listeners]) listener();
  };
  function wait() {
    timer = setTimeout(
      () => {
        tell();
        wait();
      },
      stepMs - (Date.now() % stepMs),
    );
  }

  return {
    now: () => Math.floor(sharedNow() / stepMs) * stepMs,
    subscribe(listener: () => void) {
      if (!listeners.size) {
        wait();
        // Timers stop while the device sleeps, so update the time when the user returns to the page.
        document.addEventListener('visibilitychange', tell);
        // The device's own clock may be wrong, so update the time when the gateway's clock is known.
        stopHearing = sharedClock.onKnown(tell);
      }
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
        if (listeners.size) return;
        clearTimeout(timer);
        document.removeEventListener('visibilitychange', tell);
        stopHearing();
      };
    },
  };
}

const tickers = { second: createTicker(1_000), minute: createTicker(60_000) };

/**
 * The current time, rounded down to the second or minute. The component that uses this is drawn again after each second or minute, so it
 * should be small.
 */
export function useNow(step: keyof typeof tickers = 'second'): number {
  const { subscribe, now } = tickers[step];
  return useSyncExternalStore(subscribe, now);
}

/** The midnight at which the current day began. The component that uses this is drawn again once a day. */
export const useToday = (): number =>
  useSyncExternalStore(tickers.minute.subscribe, () => new Date(sharedNow()).setHours(0, 0, 0, 0));
