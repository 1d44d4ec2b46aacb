/** Asks now and then whether there is a newer build, and remembers which one the user does not want. */
import { buildSettings } from '../device/buildSettings';
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { LocalKey } from '../device/persistedNames';
import { createStore } from '../foundation/app';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { updateSteps } from './updateSteps';
import { BUILD_VERSION_INFO, buildName, isNewerVersion, readVersionRecord, type VersionRecord } from './versionRecord';

const DISMISSED_KEY: LocalKey = 'hv_dismissed_update_version';
const CHECK_EVERY_MS = 30 * 60_000;
/** Where a build was found but did not arrive. */
const AGAIN_EVERY_MS = 5 * 60_000;
/** However often the user comes back to the page. */
const LEAST_SPACING_MS = 60_000;
const FIRST_AFTER_MS = 3_000;

type Deps = {
  build: VersionRecord;
  fetch(url: string, options: RequestInit): Promise<Response>;
  /** Runs on while the device's clock is set. */
  now(): number;
  /** Brings it onto the device. False when that did not work. */
  fetchBuild(record: VersionRecord): Promise<boolean>;
};

export function createVersionCheck({ build, fetch, now, fetchBuild }: Deps) {
  const found = createStore<{ update: VersionRecord | null }>({ update: null });
  let lastCheckedTime = Number.NEGATIVE_INFINITY;
  let lastCheckError: string | null = null;
  /** What the last answer said. */
  let newest: VersionRecord | null = null;
  /** It could not be fetched. */
  let isMissing = false;

  const isDismissed = (record: VersionRecord) => readLocal(DISMISSED_KEY) === buildName(record);

  async function fetchNewest(): Promise<VersionRecord | null> {
    // The phone has its files from the last installation, not from a gateway.
    const base = isNativeShell() ? buildSettings.prodGatewayOrigin : location.origin;
    const options = { cache: 'no-store', headers: { Accept: 'application/json' } } as const;
    const answer = await fetch(`${base}/version.json?t=${Date.now()}`, options);
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    return readVersionRecord(await answer.json());
  }

  /** The same one again changes nothing: it may be on its way already. */
  function offer(update: VersionRecord | null) {
    const known = found.get().update;
    if (!update || !known || buildName(update) !== buildName(known)) found.set('update', update);
  }

  async function offerOnceHere(update: VersionRecord) {
    isMissing = !(await fetchBuild(update));
    if (isMissing || !newest || buildName(newest) !== buildName(update) || isDismissed(update)) return;
    offer(update);
  }

  /**
   * The newer build, if there is one. It is offered once it is on the device, so that nobody waits for it, and not when the user has
   * said no to it; `ignoreDismissed` is for somebody who asks, and sees it at once. Without an answer all stays as it was, and
   * `getLastCheckError` says why.
   */
  async function checkUpdate(force = false, ignoreDismissed = false): Promise<VersionRecord | null> {
    if (!force && now() - lastCheckedTime < LEAST_SPACING_MS) return found.get().update;
    lastCheckedTime = now();
    lastCheckError = null;
    lookForWorker();
    try {
      newest = await fetchNewest();
      isMissing = false;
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
    /** What is offered to the user now. */
    getUpdate: () => found.get().update,
    subscribe: found.subscribe,

    dismissUpdate(record: VersionRecord): void {
      writeLocal(DISMISSED_KEY, buildName(record));
      found.set('update', null);
    },
    resetDismissed: () => removeLocal(DISMISSED_KEY),

    /** Checks by itself until the undo. */
    start(): () => void {
      const check = () => void checkUpdate();
      const checkWhenSeen = () => void (document.hidden || checkUpdate());
      // Another worker has taken over, which comes with another build.
      const checkNow = () => void checkUpdate(true);
      const timers = [
        setTimeout(check, FIRST_AFTER_MS),
        setInterval(check, CHECK_EVERY_MS),
        setInterval(() => isMissing && check(), AGAIN_EVERY_MS),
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

/** The browser asks for a new worker by itself only when a page loads. */
function lookForWorker(): void {
  const registration = globalThis.navigator?.serviceWorker?.getRegistration();
  registration?.then((found) => found?.update()).catch(() => undefined);
}

export const versionCheck = createVersionCheck({
  build: BUILD_VERSION_INFO,
  fetch: fetchWithTimeout,
  now: () => performance.now(),
  // A phone's shell asks before it loads a package.
  fetchBuild: async (record) => isNativeShell() || updateSteps.fetchBuild(record),
});
