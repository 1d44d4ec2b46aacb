import { useEffect } from 'react';
import { withoutReload } from '../foundation/bootReloadGuard';

/** Safari has no idle time to tell of. */
const idle = () =>
  new Promise<unknown>((done) =>
    'requestIdleCallback' in globalThis ? requestIdleCallback(done) : setTimeout(done, 200),
  );

/**
 * Draws nothing. Beside a screen that is there, it fetches those that may come next, one at a time and only while the page has
 * nothing better to do. `screens` stays the same list.
 */
export function Preload({ screens }: { screens: readonly { preload(): Promise<unknown> }[] }) {
  useEffect(() => {
    let isStopped = false;
    const run = async () => {
      for (const { preload } of screens) {
        await idle();
        if (isStopped) return;
        await withoutReload(preload);
      }
    };
    void run();
    return () => {
      isStopped = true;
    };
  }, [screens]);
  return null;
}
