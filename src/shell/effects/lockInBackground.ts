/** Locks the app after a quarter of an hour away from it. */
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { clearAppUnlock, extendAppUnlock } from '../../vault/appLock';

const LOCK_AFTER_MS = 900_000;

export function lockInBackground({ store }: App, now = Date.now): () => void {
  let leftAt = 0;
  const follow = (isSeen: boolean) => {
    if (!store.get().appLockOn) return;
    if (!isSeen) {
      leftAt = now();
    } else if (leftAt && now() - leftAt >= LOCK_AFTER_MS) {
      clearAppUnlock();
      store.set('appLocked', true);
    } else if (leftAt && !store.get().appLocked) {
      extendAppUnlock();
    }
  };
  const onVisibility = () => follow(!document.hidden);
  document.addEventListener('visibilitychange', onVisibility);
  const stop = nativeBridge.listen<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => follow(isActive));
  return () => {
    document.removeEventListener('visibilitychange', onVisibility);
    stop();
  };
}
