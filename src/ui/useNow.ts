import { useSyncExternalStore } from 'react';
import { sharedClock, sharedNow } from '../foundation/clock';

/** One timer for everybody who watches the same step. It runs only while somebody does. */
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
        // The timer stands still while the device sleeps, and whoever comes back sees the day on which they left.
        document.addEventListener('visibilitychange', tell);
        // The device's own clock may be wrong.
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

/** The time, to the second or minute that has begun. Draws only the component that asks, so ask in the smallest one. */
export function useNow(step: keyof typeof tickers = 'second'): number {
  const { subscribe, now } = tickers[step];
  return useSyncExternalStore(subscribe, now);
}

/** The midnight with which this day began. Draws once a day. */
export const useToday = (): number =>
  useSyncExternalStore(tickers.minute.subscribe, () => new Date(sharedNow()).setHours(0, 0, 0, 0));
