/** Lets the browser ask before the page is closed, reloaded or left, if something unfinished would be lost. */
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';

export function askBeforeLeaving({ store, services }: App): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    if (!services.unfinished.what()) return;
    event.preventDefault();
    // Chromium before version 119 ignores `preventDefault` in this event, and only asks the user if `returnValue` is set.
    event.returnValue = true;
  };
  // While a page listens to `beforeunload`, some browsers do not keep it in their back/forward cache. So listen only while something would
  // be lost.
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
