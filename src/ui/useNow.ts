import { useSyncExternalStore } from 'react';
import { sharedClock, sharedNow } from '../foundation/clock';

/**
 * Tells components the time again at regular intervals, such as every minute. All components with the same interval share one timer, which
 * only runs while a component needs it.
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
        // Timers stop while the device sleeps. So tell the components the time when the user returns to the page.
        document.addEventListener('visibilitychange', tell);
        // The device's own clock may be wrong. So tell the components the time again when the gateway's time is known.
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
 * The current time, rounded down to the second or minute. A component that uses this is drawn again every second or minute, so it should be
 * small.
 */
export function useNow(step: keyof typeof tickers = 'second'): number {
  const { subscribe, now } = tickers[step];
  return useSyncExternalStore(subscribe, now);
}

/** The time at which the current day began. A component that uses this is drawn again at midnight. */
export const useToday = (): number =>
  useSyncExternalStore(tickers.minute.subscribe, () => new Date(sharedNow()).setHours(0, 0, 0, 0));
