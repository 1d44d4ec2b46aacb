/** Checks regularly whether there is a newer version of the app, and remembers which one the user has dismissed. */
import { buildSettings } from '../device/buildSettings';
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { LocalKey } from '../device/persistedNames';
import { createStore } from '../foundation/app';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { updateSteps } from './updateSteps';
import { BUILD_VERSION_INFO, buildName, isNewerVersion, readVersionRecord, type VersionRecord } from './versionRecord';

const DISMISSED_UPDATE_KEY: LocalKey = 'hv_dismissed_update_version';
const CHECK_FOR_APP_UPDATES_EVERY_MS = 30 * 60_000;
/** At this interval, the app tries again if downloading a newer version has failed. */
const APP_UPDATE_DOWNLOAD_RETRY_INTERVAL_MS = 5 * 60_000;
/** The shortest time between two checks for updates, however often the user comes back to the page. */
const MIN_INTERVAL_BETWEEN_ROUTINE_APP_UPDATE_CHECKS_MS = 60_000;
const FIRST_APP_UPDATE_CHECK_DELAY_MS = 3_000;

type Deps = {
  build: VersionRecord;
  fetch(url: string, options: RequestInit): Promise<Response>;
  /** The time in milliseconds, by a clock that does not jump when the device's clock is set. */
  now(): number;
  /** Downloads the given version of the app. Resolves with false if that failed. */
  fetchBuild(record: VersionRecord): Promise<boolean>;
};

export function createVersionCheck({ build, fetch, now, fetchBuild }: Deps) {
  const found = createStore<{ update: VersionRecord | null }>({ update: null });
  let lastCheckedTime = Number.NEGATIVE_INFINITY;
  let lastCheckError: string | null = null;
  /** The newest version of the app, as the gateway last reported it. */
  let newest: VersionRecord | null = null;
  /** Whether downloading the newest version of the app has failed. */
  let hasDownloadFailed = false;

  const isDismissed = (record: VersionRecord) => readLocal(DISMISSED_UPDATE_KEY) === buildName(record);

  async function fetchNewest(): Promise<VersionRecord | null> {
    // On a phone, the page comes from the installed app. So the build settings name the gateway that knows the newest version.
    const base = isNativeShell() ? buildSettings.prodGatewayOrigin : location.origin;
    const options = { cache: 'no-store', headers: { Accept: 'application/json' } } as const;
    const answer = await fetch(`${base}/version.json?t=${Date.now()}`, options);
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    return readVersionRecord(await answer.json());
  }

  /** Offers an update to the user. Offering the same one again changes nothing, because it may already be installing. */
  function offer(update: VersionRecord | null) {
    const known = found.get().update;
    if (!update || !known || buildName(update) !== buildName(known)) found.set('update', update);
  }

  async function offerOnceHere(update: VersionRecord) {
    hasDownloadFailed = !(await fetchBuild(update));
    if (hasDownloadFailed || !newest || buildName(newest) !== buildName(update) || isDismissed(update)) return;
    offer(update);
  }

  /**
   * Returns the newer version of the app, or null if there is none or the user has dismissed it. The user is offered the version when it
   * has been downloaded. `ignoreDismissed` is for a check that the user has started: the version is then offered immediately, even if they
   * had dismissed it. If the check fails, nothing changes, and `getLastCheckError` has the reason.
   */
  async function checkUpdate(force = false, ignoreDismissed = false): Promise<VersionRecord | null> {
    if (!force && now() - lastCheckedTime < MIN_INTERVAL_BETWEEN_ROUTINE_APP_UPDATE_CHECKS_MS)
      return found.get().update;
    lastCheckedTime = now();
    lastCheckError = null;
    lookForNewWorker();
    try {
      newest = await fetchNewest();
      hasDownloadFailed = false;
      const update = newest && isNewerVersion(newest, build) ? newest : null;
      if (update && !ignoreDismissed && isDismissed(update)) return null;
      if (update && !ignoreDismissed) void offerOnceHere(update);
      else offer(update);
      return update;
    } catch (error) {
      lastCheckError = (error as Error).message || 'Network error';
      return null;
    }
  }

  return {
    checkUpdate,
    getLastCheckError: () => lastCheckError,
    /** The update that is offered to the user now, or null. */
    getUpdate: () => found.get().update,
    subscribe: found.subscribe,

    dismissUpdate(record: VersionRecord): void {
      writeLocal(DISMISSED_UPDATE_KEY, buildName(record));
      found.set('update', null);
    },
    resetDismissed: () => removeLocal(DISMISSED_UPDATE_KEY),

    /** Starts to check for updates regularly. Returns a function that stops it. */
    start(): () => void {
      const check = () => void checkUpdate();
      const checkWhenSeen = () => void (document.hidden || checkUpdate());
      // A new service worker belongs to another version of the app. So check for updates now, even if the last check was a moment ago.
      const checkNow = () => void checkUpdate(true);
      const timers = [
        setTimeout(check, FIRST_APP_UPDATE_CHECK_DELAY_MS),
        setInterval(check, CHECK_FOR_APP_UPDATES_EVERY_MS),
        setInterval(() => hasDownloadFailed && check(), APP_UPDATE_DOWNLOAD_RETRY_INTERVAL_MS),
      ];
      addEventListener('focus', check);
      document.addEventListener('visibilitychange', checkWhenSeen);
      navigator.serviceWorker?.addEventListener('controllerchange', checkNow);
      return () => {
        for (const timer of timers) clearTimeout(timer);
        removeEventListener('focus', check);
        document.removeEventListener('visibilitychange', checkWhenSeen);
        navigator.serviceWorker?.removeEventListener('controllerchange', checkNow);
      };
    },
  };
}

/** Looks for a new service worker. Browsers do that by themselves only when a page loads. */
function lookForNewWorker(): void {
  const registration = globalThis.navigator?.serviceWorker?.getRegistration();
  registration?.then((found) => found?.update()).catch(() => undefined);
}

export const versionCheck = createVersionCheck({
  build: BUILD_VERSION_INFO,
  fetch: fetchWithTimeout,
  now: () => performance.now(),
  // On a phone, no update is downloaded before the user has agreed.
  fetchBuild: async (record) => isNativeShell() || updateSteps.fetchBuild(record),
});
