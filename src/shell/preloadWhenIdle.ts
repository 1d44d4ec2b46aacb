/** Fetches screens before they are asked for, one at a time and only while the page has nothing better to do. */
import { withoutReload } from './bootReloadGuard';

/** Safari has no idle time to tell of. */
const idle = () =>
  new Promise<unknown>((done) =>
    'requestIdleCallback' in globalThis ? requestIdleCallback(done) : setTimeout(done, 200),
  );

/** Returns the undo. What is there already costs nothing. */
export function preloadWhenIdle(screens: readonly { preload(): Promise<unknown> }[]): () => void {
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
}
