/** Locks the app after a quarter of an hour away from it. */
import { deviceSettings } from '../../device/deviceSettings';
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { clearAppUnlock, extendAppUnlock, isAppLockEnabled } from '../../vault/appLock';

const LOCK_AFTER_MS = 900_000;

export function lockInBackground({ store, services }: App, now = Date.now): () => void {
  let leftAt = 0;
  const follow = (isSeen: boolean) => {
    if (!isAppLockEnabled()) return;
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
  const undo = [
    nativeBridge.listen<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => follow(isActive)),
    deviceSettings.appLock.subscribe((pin) => {
      // Switched on in another tab, while this one lay behind it.
      if (pin && document.hidden) follow(false);
      // No PIN could open it any more. Without a session the account is leaving, and stays covered.
      if (!pin && services.session) store.set('appLocked', false);
    }),
  ];
  return () => {
    document.removeEventListener('visibilitychange', onVisibility);
    for (const stop of undo) stop();
  };
}
