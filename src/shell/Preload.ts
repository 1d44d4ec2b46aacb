import { useEffect } from 'react';
import { loadInBackground } from '../foundation/bootReloadGuard';

/** Waits until the browser is idle. Safari has no `requestIdleCallback`, so there it waits for 200 ms. */
const idle = () =>
  new Promise<unknown>((done) =>
    'requestIdleCallback' in globalThis ? requestIdleCallback(done) : setTimeout(done, 200),
  );

/**
 * Draws nothing. While the page is idle, it loads the code of screens that may come next, one after the other.
 * `screens` must be the same array each time, otherwise loading starts again.
 */
export function Preload({ screens }: { screens: readonly { preload(): Promise<unknown> }[] }) {
  useEffect(() => {
    let isStopped = false;
    const run = async () => {
      for (const { preload } of screens) {
        await idle();
        if (isStopped) return;
        await loadInBackground(preload);
      }
    };
    void run();
    return () => {
      isStopped = true;
    };
  }, [screens]);
  return null;
}
