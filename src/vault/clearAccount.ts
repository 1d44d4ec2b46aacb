/** What is left of an account on this device goes: at the gateway, in the phone, in memory and in storage. The vault stays. */
import { deviceSettings } from '../device/deviceSettings';
import { closeIdbConnections, deleteIdbDatabase } from '../device/idb';
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { removeLocal } from '../device/localStore';
import { nativeBridge } from '../device/nativeBridge';
import {
  CLEARED_LOCAL_PREFIXES,
  type LocalKey,
  SIGN_OUT_DATABASES,
  SIGN_OUT_DIRECTORIES,
  SIGN_OUT_LOCAL_KEYS,
  SIGN_OUT_SESSION_KEYS,
  WAITING_LOCAL_KEYS,
  WAITING_LOCAL_PREFIXES,
} from '../device/persistedNames';
import { deleteDirectory } from '../device/privateFiles';
import { closeNotifications, tellWorker } from '../device/serviceWorker';
import { removeSession } from '../device/sessionStore';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { BiometricKeystoreBridge } from './BiometricKeystoreBridge';
import { forgetPushEndpoint } from './forgetPushEndpoint';

const OUTSIDE_LIMIT_MS = 1_200;
const STORES_LIMIT_MS = 1_500;

/** What it gave, or undefined when it failed or took longer. It is left to itself then, not ended. */
export const raceWithTimeout = <T>(promise: Promise<T> | undefined, ms: number): Promise<T | undefined> =>
  Promise.race([promise?.catch(() => undefined), new Promise<undefined>((resolve) => setTimeout(resolve, ms))]);

export type ClearAccountDeps = {
  /** Empties every store and cache that outlives a session in memory: the page may go on without a reload. */
  resetStores(): Promise<unknown>;
  /** Another page, which does not answer, keeps a database from going. Returns the undo, for when that page is closed. */
  onHeldOpen?(): () => void;
  fetch?: typeof fetchWithTimeout;
  biometrics?: Pick<BiometricKeystoreBridge, 'clearSecret'>;
  keepAlive?: Pick<KeepAliveBridge, 'clearCredentials' | 'stopForSignOut'>;
};
/**
 * Never fails. With `everything`, nothing that this app ever kept here stays: no vault, no settings, no subscription to pushes.
 */
export type ClearAccount = (options?: { everything?: boolean }) => Promise<void>;

function removeLocals(keys: readonly LocalKey[], prefixes: readonly string[]): void {
  // Some records have one more per thread, under the same name and a suffix.
  const starts = [...prefixes, ...keys.map((key) => `${key}:`)];
  for (const key of keys) removeLocal(key);
  try {
    const stored = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? '');
    for (const key of stored) if (starts.some((start) => key.startsWith(start))) localStorage.removeItem(key);
  } catch {
    // Storage that is forbidden keeps nothing either.
  }
}

/** Before another account arrives. At once, so that no page that ends meanwhile leaves it to them. */
export const clearWhatWaits = (): void => removeLocals(WAITING_LOCAL_KEYS, WAITING_LOCAL_PREFIXES);

/** What this tab alone keeps: no other one can clear it. */
export function clearTab(): void {
  for (const key of SIGN_OUT_SESSION_KEYS) removeSession(key);
}

function clearLocalStorage(): void {
  removeLocals(SIGN_OUT_LOCAL_KEYS, CLEARED_LOCAL_PREFIXES);
  // Whoever follows one of them hears of it.
  for (const setting of Object.values(deviceSettings)) if (SIGN_OUT_LOCAL_KEYS.includes(setting.key)) setting.reset();
  clearTab();
}

/** Last: until then the vault's seal has an interrupted start go on with it. */
async function clearRest(fetch: typeof fetchWithTimeout): Promise<void> {
  // They hold the app's own files, without which it could not start. Where these come from is asked first.
  const isThere = await fetch(`${location.origin}/health`, { cache: 'no-store' }, OUTSIDE_LIMIT_MS).then(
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
    // Storage that is forbidden keeps nothing either.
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
      // Needs the tokens, which go next.
      forgetPushEndpoint(fetch, everything),
      keepAlive.clearCredentials(),
      keepAlive.stopForSignOut(),
      biometrics.clearSecret(),
      navigator.clearAppBadge?.(),
      closeNotifications(),
      nativeBridge.call('LocalNotifications', 'removeAllDeliveredNotifications'),
    ];
    await raceWithTimeout(Promise.allSettled(outside), OUTSIDE_LIMIT_MS);
    await raceWithTimeout(resetStores(), STORES_LIMIT_MS);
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
    if (everything) await clearRest(fetch);
  };
}
