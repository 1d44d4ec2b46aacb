/** Locks the app after 15 minutes in the background, even if the device's clock is changed meanwhile. */
import { deviceSettings } from '../../device/deviceSettings';
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { clearAppUnlock, extendAppUnlock, isAppLockEnabled } from '../../vault/appLock';

const LOCK_APP_AFTER_TIME_IN_BACKGROUND_MS = 900_000;

const deviceClocks = { now: Date.now, running: () => performance.now() };

/**
 * Returns a function that measures the time since this call. It takes the longer of two measurements, because the user can change the
 * device's clock, and the other clock (`performance.now`) stops while some devices sleep.
 */
function countFromNow({ now, running }: typeof deviceClocks): () => number {
  const [at, ranFor] = [now(), running()];
  return () => (now() < at ? Number.POSITIVE_INFINITY : Math.max(now() - at, running() - ranFor));
}

export function lockInBackground({ store, services }: App, clocks = deviceClocks): () => void {
  // If the page was opened in the background, count its time in the background from now on.
  let awayFor = document.hidden ? countFromNow(clocks) : null;
  const follow = (isSeen: boolean) => {
    if (!isAppLockEnabled()) return;
    if (!isSeen) {
      awayFor = countFromNow(clocks);
    } else if (awayFor && awayFor() >= LOCK_APP_AFTER_TIME_IN_BACKGROUND_MS) {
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
      // If another tab switches the app lock on while this tab is in the background, this tab locks 15 minutes from now.
      if (pin && document.hidden) follow(false);
      // If another tab removes the PIN, nobody could unlock this tab any more, so unlock it. But without a session the user is signing out,
      // and the tab stays locked.
      if (!pin && services.session) store.set('appLocked', false);
    }),
  ];
  return () => {
    document.removeEventListener('visibilitychange', onVisibility);
    for (const stop of undo) stop();
  };
}
