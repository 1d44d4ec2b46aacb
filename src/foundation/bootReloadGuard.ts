/**
 * After an update a page that is still open may miss files of its own build, so a screen that it loads late is not found. One reload
 * brings the new build; a second failure is real and shows. Without a network a reload would only lose the page as well.
 */
import type { SessionKey } from '../device/persistedNames';
import { readSession, removeSession, writeSession } from '../device/sessionStore';
import { fetchWithTimeout } from './fetchWithTimeout';

const BOOT_RELOAD_FLAG_KEY: SessionKey = 'halvex_boot_reload_v1';
const FAILED_IMPORT = /Failed to fetch dynamically imported module|Importing a module script failed/i;

/** What a page that is being left still fetches fails, too, and a reload of ours would break off the user's own. */
const LEAVING_MS = 5_000;

/** What was asked for beside a file that did not arrive fails a little later. */
const AFTERMATH_MS = 3_000;

let forgiving = 0;
let isAsking = false;
let leftAt = Number.NEGATIVE_INFINITY;

/** For what says by itself that it failed, and can be tried again: a reload would take what the user has typed. */
export async function keepPage<T>(act: () => Promise<T>): Promise<T> {
  forgiving++;
  try {
    return await act();
  } finally {
    forgiving--;
  }
}

/** Fetches what nobody waits for: a screen that cannot be fetched ahead of time is fetched when it is needed. */
export const withoutReload = (load: () => Promise<unknown>): Promise<unknown> =>
  keepPage(() => load().catch(() => new Promise((done) => setTimeout(done, AFTERMATH_MS))));

/** Browsers call themselves online on a line that is dead. */
export const isPageThere = async (): Promise<boolean> =>
  navigator.onLine &&
  fetchWithTimeout('./').then(
    ({ ok }) => ok,
    () => false,
  );

export async function reloadOnce(reason: string): Promise<void> {
  if (isAsking || performance.now() - leftAt < LEAVING_MS) return;
  isAsking = true;
  const isThere = await isPageThere();
  isAsking = false;
  if (!isThere) return console.warn('[Boot] no reload without a network', reason);
  if (readSession(BOOT_RELOAD_FLAG_KEY)) return console.warn('[Boot] skip reload (already tried)', reason);
  // Without a note of it the page would reload for ever.
  if (!writeSession(BOOT_RELOAD_FLAG_KEY, '1')) return;
  console.warn('[Boot] reloading after', reason);
  location.reload();
}

const noteFailure = (reason: string) => void (forgiving || reloadOnce(reason));

export function installBootReloadGuard(): void {
  addEventListener('beforeunload', () => {
    leftAt = performance.now();
  });
  addEventListener('vite:preloadError', () => noteFailure('vite:preloadError'));
  addEventListener('unhandledrejection', (event) => {
    const reason: unknown = event.reason;
    const text = String((reason as { message?: unknown } | null)?.message ?? reason ?? '');
    if (!FAILED_IMPORT.test(text)) return;
    event.preventDefault();
    noteFailure('dynamic-import');
  });
}

/** The app runs: a later failure may reload once more. */
export const clearBootReloadFlag = (): void => removeSession(BOOT_RELOAD_FLAG_KEY);
