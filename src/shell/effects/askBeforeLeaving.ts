/** The browser asks whoever closes or reloads the page, or goes back from it, while something would end with it. */
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';

export function askBeforeLeaving({ store, services }: App): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    if (!services.unfinished.what()) return;
    event.preventDefault();
    // Chromium before 119 knows only this.
    event.returnValue = true;
  };
  // Some browsers keep no page for a quick way back that listens to this.
  const stop = watch(
    store,
    () => services.unfinished.what() !== null,
    (isNeeded) => (isNeeded ? addEventListener : removeEventListener)('beforeunload', ask),
  );
  return () => {
    stop();
    removeEventListener('beforeunload', ask);
  };
}
