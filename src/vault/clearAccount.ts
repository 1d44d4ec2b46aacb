/**
 * Deletes an account's data from this device: from memory, the browser's storage and the phone app. Also ends push notifications. The
 * encrypted vault stays, unless `everything` is set.
 */
import { deviceSettings } from '../device/deviceSettings';
import { closeIdbConnections, deleteIdbDatabase } from '../device/idb';
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { removeLocal } from '../device/localStore';
import { nativeBridge } from '../device/nativeBridge';
import {
  LOCAL_STORAGE_KEYS_KEPT_FOR_SAME_ACCOUNT,
  LOCAL_STORAGE_PREFIXES_CLEARED_AT_SIGN_OUT,
  LOCAL_STORAGE_PREFIXES_KEPT_FOR_SAME_ACCOUNT,
  type LocalKey,
  SIGN_OUT_DATABASES,
  SIGN_OUT_DIRECTORIES,
  SIGN_OUT_LOCAL_KEYS,
  SIGN_OUT_SESSION_KEYS,
} from '../device/persistedNames';
import { deleteDirectory } from '../device/privateFiles';
import { closeNotifications, tellWorker } from '../device/serviceWorker';
import { removeSession } from '../device/sessionStore';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { BiometricKeystoreBridge } from './BiometricKeystoreBridge';
import { forgetPushEndpoint } from './forgetPushEndpoint';

const PHONE_AND_SERVER_ANSWER_TIMEOUT_AT_SIGN_OUT_MS = 1_200;
const CLEAR_CONTACTS_CHATS_AND_OUTBOX_TIMEOUT_MS = 1_500;

/** Returns the promise's result, or undefined if it fails or takes longer than `ms`. The work itself is not aborted. */
export const raceWithTimeout = <T>(promise: Promise<T> | undefined, ms: number): Promise<T | undefined> =>
  Promise.race([promise?.catch(() => undefined), new Promise<undefined>((resolve) => setTimeout(resolve, ms))]);

export type ClearAccountDeps = {
  /** Empties all stores and caches in memory, because the page may continue without a reload. */
  resetStores(): Promise<unknown>;
  /**
   * Called when another page that does not respond keeps a database open, so that it cannot be deleted. The returned function is called
   * once that page is closed.
   */
  onHeldOpen?(): () => void;
  fetch?: typeof fetchWithTimeout;
  biometrics?: Pick<BiometricKeystoreBridge, 'clearSecret'>;
  keepAlive?: Pick<KeepAliveBridge, 'clearCredentials' | 'stopForSignOut'>;
};
/**
 * Deletes the account's data from this device. `everything` also deletes the vault, the settings and the push subscription. Never throws.
 */
export type ClearAccount = (options?: { everything?: boolean }) => Promise<void>;

function removeLocals(keys: readonly LocalKey[], prefixes: readonly string[]): void {
  // Records that exist once per conversation have names like "name:suffix", so delete everything that begins with the name and a colon.
  const starts = [...prefixes, ...keys.map((key) => `${key}:`)];
  for (const key of keys) removeLocal(key);
  try {
    const stored = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? '');
    for (const key of stored) if (starts.some((start) => key.startsWith(start))) localStorage.removeItem(key);
  } catch {
    // If the browser forbids access to storage, there is nothing to delete.
  }
}

/**
 * Signing out keeps some data in case the same account signs in again, such as the date of its last backup. This deletes that data before
 * another account arrives. Synchronous, so that a page that closes cannot leave it to the new account.
 */
export const clearDataKeptForAccount = (): void =>
  removeLocals(LOCAL_STORAGE_KEYS_KEPT_FOR_SAME_ACCOUNT, LOCAL_STORAGE_PREFIXES_KEPT_FOR_SAME_ACCOUNT);

/** Deletes the session storage of this tab, which no other tab can reach. */
export function clearTabStorage(): void {
  for (const key of SIGN_OUT_SESSION_KEYS) removeSession(key);
}

function clearLocalStorage(): void {
  removeLocals(SIGN_OUT_LOCAL_KEYS, LOCAL_STORAGE_PREFIXES_CLEARED_AT_SIGN_OUT);
  // Call `reset` for settings, because it also tells the code that uses a setting that it has changed.
  for (const setting of Object.values(deviceSettings)) if (SIGN_OUT_LOCAL_KEYS.includes(setting.key)) setting.reset();
  clearTabStorage();
}

/**
 * Deletes everything that is left, including the vault. This must come last: the vault has a mark by which the app continues at its next
 * start if the page closes too early.
 */
async function clearEverythingElse(fetch: typeof fetchWithTimeout): Promise<void> {
  // The caches contain the app's own files. Delete them only if the server can be reached, because the app could not start otherwise.
  const isThere = await fetch(
    `${location.origin}/health`,
    { cache: 'no-store' },
    PHONE_AND_SERVER_ANSWER_TIMEOUT_AT_SIGN_OUT_MS,
  ).then(
    ({ status }) => status < 500,
    () => false,
  );
  if (isThere) {
    for (const name of (await globalThis.caches?.keys().catch(() => [])) ?? []) await caches.delete(name);
    tellWorker({ type: 'STORE_BUILD' });
  }
  try {
    localStorage.clear();
    sessionStorage.clear();
  } catch {
    // If the browser forbids access to storage, there is nothing to delete.
  }
  for (const setting of Object.values(deviceSettings)) setting.reset();
}

export function createClearAccount({
  resetStores,
  onHeldOpen,
  fetch = fetchWithTimeout,
  biometrics = BiometricKeystoreBridge,
  keepAlive = KeepAliveBridge,
}: ClearAccountDeps): ClearAccount {
  return async ({ everything = false } = {}) => {
    const outside = [
      // Unsubscribe from pushes first, because this request needs the login tokens, which are deleted below.
      forgetPushEndpoint(fetch, everything),
      keepAlive.clearCredentials(),
      keepAlive.stopForSignOut(),
      biometrics.clearSecret(),
      navigator.clearAppBadge?.(),
      closeNotifications(),
      nativeBridge.call('LocalNotifications', 'removeAllDeliveredNotifications'),
    ];
    await raceWithTimeout(Promise.allSettled(outside), PHONE_AND_SERVER_ANSWER_TIMEOUT_AT_SIGN_OUT_MS);
    await raceWithTimeout(resetStores(), CLEAR_CONTACTS_CHATS_AND_OUTBOX_TIMEOUT_MS);
    clearLocalStorage();
    closeIdbConnections();
    let isFree: (() => void) | undefined;
    const heldOpen = () => {
      isFree ??= onHeldOpen?.();
    };
    await Promise.all([
      ...SIGN_OUT_DATABASES.map((name) => deleteIdbDatabase(name, heldOpen)),
      ...SIGN_OUT_DIRECTORIES.map(deleteDirectory),
    ]);
    isFree?.();
    if (everything) await clearEverythingElse(fetch);
  };
}
