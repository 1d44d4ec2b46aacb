/**
 * Reloads the page once if a script cannot be loaded, because after an update the gateway may no longer have the files of an open page. If
 * the script is still missing after the reload, the app shows the error. Without a network, the page is not reloaded, because it could not
 * be loaded again.
 */
import type { SessionKey } from '../device/persistedNames';
import { readSession, removeSession, writeSession } from '../device/sessionStore';
import { fetchWithTimeout } from './fetchWithTimeout';

const BOOT_RELOAD_FLAG_KEY: SessionKey = 'halvex_boot_reload_v1';
const SCRIPT_LOADING_ERROR_MESSAGE_PATTERN =
  /Failed to fetch dynamically imported module|Importing a module script failed/i;

/**
 * When the user leaves or reloads the page, scripts that are still loading fail. For this long, such a failure does not reload the page,
 * because a reload would cancel what the user has started.
 */
const NO_AUTOMATIC_RELOAD_AFTER_LEAVING_PAGE_MS = 5_000;

/**
 * If the app fails to load scripts ahead of time, some of them may fail up to this much later than the first. Until then, such failures do
 * not reload the page.
 */
const NO_AUTOMATIC_RELOAD_AFTER_FAILED_PRELOAD_MS = 3_000;

let runningGuardedActions = 0;
let isCheckingServer = false;
let unloadStartedAt = Number.NEGATIVE_INFINITY;

/**
 * Runs `act` without reloading the page if a script fails to load, because a reload would lose what the user has typed. For actions that
 * show their own errors and can be tried again.
 */
export async function withoutReloadOnError<T>(act: () => Promise<T>): Promise<T> {
  runningGuardedActions++;
  try {
    return await act();
  } finally {
    runningGuardedActions--;
  }
}

/** Loads scripts ahead of time. If that fails, the page is not reloaded, and they are loaded when they are needed. */
export const loadInBackground = (load: () => Promise<unknown>): Promise<unknown> =>
  withoutReloadOnError(() =>
    load().catch(() => new Promise((done) => setTimeout(done, NO_AUTOMATIC_RELOAD_AFTER_FAILED_PRELOAD_MS))),
  );

/** Whether the page's own server can be reached. `navigator.onLine` may be true although the connection does not work. */
export const isServerReachable = async (): Promise<boolean> =>
  navigator.onLine &&
  fetchWithTimeout('./').then(
    ({ ok }) => ok,
    () => false,
  );

export async function reloadOnce(reason: string): Promise<void> {
  if (isCheckingServer || performance.now() - unloadStartedAt < NO_AUTOMATIC_RELOAD_AFTER_LEAVING_PAGE_MS) return;
  isCheckingServer = true;
  const isThere = await isServerReachable();
  isCheckingServer = false;
  if (!isThere) return console.warn('[Boot] no reload without a network', reason);
  if (readSession(BOOT_RELOAD_FLAG_KEY)) return console.warn('[Boot] skip reload (already tried)', reason);
  // If the browser cannot store that the page was reloaded, don't reload it: it could reload in an endless loop.
  if (!writeSession(BOOT_RELOAD_FLAG_KEY, '1')) return;
  console.warn('[Boot] reloading after', reason);
  location.reload();
}

const noteFailure = (reason: string) => void (runningGuardedActions || reloadOnce(reason));

export function installBootReloadGuard(): void {
  addEventListener('beforeunload', () => {
    unloadStartedAt = performance.now();
  });
  addEventListener('vite:preloadError', () => noteFailure('vite:preloadError'));
  addEventListener('unhandledrejection', (event) => {
    const reason: unknown = event.reason;
    const text = String((reason as { message?: unknown } | null)?.message ?? reason ?? '');
    if (!SCRIPT_LOADING_ERROR_MESSAGE_PATTERN.test(text)) return;
    event.preventDefault();
    noteFailure('dynamic-import');
  });
}

/** Allows another automatic reload, because the app has started successfully. */
export const clearBootReloadFlag = (): void => removeSession(BOOT_RELOAD_FLAG_KEY);
