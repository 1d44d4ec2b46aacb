/** Locks the app after a quarter of an hour away from it, whatever the device's clock was told meanwhile. */
import { deviceSettings } from '../../device/deviceSettings';
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { clearAppUnlock, extendAppUnlock, isAppLockEnabled } from '../../vault/appLock';

const LOCK_AFTER_MS = 900_000;

const deviceClocks = { now: Date.now, running: () => performance.now() };

/** Counts by the clock that went further: the one may be set, and the other stands still while some devices sleep. */
function countFromNow({ now, running }: typeof deviceClocks): () => number {
  const [at, ranFor] = [now(), running()];
  return () => (now() < at ? Number.POSITIVE_INFINITY : Math.max(now() - at, running() - ranFor));
}

export function lockInBackground({ store, services }: App, clocks = deviceClocks): () => void {
  // Some pages start behind others.
  let awayFor = document.hidden ? countFromNow(clocks) : null;
  const follow = (isSeen: boolean) => {
    if (!isAppLockEnabled()) return;
    if (!isSeen) {
      awayFor = countFromNow(clocks);
    } else if (awayFor && awayFor() >= LOCK_AFTER_MS) {
      clearAppUnlock();
      store.set('appLocked', true);
    } else if (awayFor && !store.get().appLocked) {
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
