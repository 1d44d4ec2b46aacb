/**
 * Tabs share their databases. When a newer build in another tab upgrades them, this page loads that build, too, once nothing is under way
 * that would end with it.
 */
import { onIdbUpgraded } from '../../device/idb';
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';

export function followUpgrade({ store, services }: App, reload = () => location.reload()): () => void {
  let stopWaiting = () => {};
  let isDue = false;
  const stop = onIdbUpgraded(() => {
    if (isDue) return;
    isDue = true;
    stopWaiting = watch(
      store,
      () => services.unfinished.what() === null,
      (mayGo) => void (mayGo && services.stateSaver.save().finally(reload)),
    );
  });
  return () => {
    stop();
    stopWaiting();
  };
}
