/**
 * After an update the files of the former version are gone, and a screen that is loaded late cannot be found. One reload brings
 * the new version; a second failure is real and shows. Without a network a reload would only lose the page as well.
 */
import type { SessionKey } from '../device/persistedNames';
import { readSession, removeSession, writeSession } from '../device/sessionStore';

const BOOT_RELOAD_FLAG_KEY: SessionKey = 'halvex_boot_reload_v1';
const FAILED_IMPORT = /Failed to fetch dynamically imported module|Importing a module script failed/i;

/** What a page that is being left still fetches fails, too, and a reload of ours would break off the user's own. */
const LEAVING_MS = 5_000;

let isForgiving = false;
let leftAt = Number.NEGATIVE_INFINITY;

/** Fetches what nobody waits for: a screen that cannot be fetched ahead of time is fetched when it is needed. */
export async function withoutReload(load: () => Promise<unknown>): Promise<void> {
  isForgiving = true;
  await load().catch(() => undefined);
  isForgiving = false;
}

function reloadOnce(reason: string) {
  if (isForgiving || performance.now() - leftAt < LEAVING_MS) return;
  if (!navigator.onLine) return console.warn('[Boot] no reload without a network', reason);
  if (readSession(BOOT_RELOAD_FLAG_KEY)) return console.warn('[Boot] skip reload (already tried)', reason);
  // Without a note of it the page would reload for ever.
  if (!writeSession(BOOT_RELOAD_FLAG_KEY, '1')) return;
  console.warn('[Boot] reloading after', reason);
  location.reload();
}

export function installBootReloadGuard(): void {
  addEventListener('beforeunload', () => {
    leftAt = performance.now();
  });
  addEventListener('vite:preloadError', () => reloadOnce('vite:preloadError'));
  addEventListener('unhandledrejection', (event) => {
    const reason: unknown = event.reason;
    const text = String((reason as { message?: unknown } | null)?.message ?? reason ?? '');
    if (!FAILED_IMPORT.test(text)) return;
    event.preventDefault();
    reloadOnce('dynamic-import');
  });
}

/** The app runs: a later failure may reload once more. */
export const clearBootReloadFlag = (): void => removeSession(BOOT_RELOAD_FLAG_KEY);
