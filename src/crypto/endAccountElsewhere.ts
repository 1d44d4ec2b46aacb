/**
 * Makes all other tabs stop using the account when this one signs out, wipes the device or installs another account.
 */

import { tellTabs } from '../device/tabChannel';

/** The name of the broadcast channel by which the crypto workers of all tabs talk to each other. */
export const CRYPTO_WORKER_TAB_CHANNEL = 'halvex-crypto-rpc-v1';

/**
 * Tells the crypto workers of other tabs that the account on this device is being signed out, deleted or replaced, or has just been
 * replaced. `did` is the account that has replaced it, if any. Workers that already use that account continue.
 */
export type AccountEndMessage = { type: 'account_end'; did: string | null; fromTab: string };

/**
 * The lock that a tab holds while it changes the account on this device, for example while it signs in or wipes the device. Other tabs
 * wait.
 */
const ACCOUNT_CHANGE_LOCK = 'halvex-account-end-v1';
/** Browsers without the Web Locks API cannot tell when the wipe has ended, so they wait for this long. */
const ASSUMED_ACCOUNT_WIPE_DURATION_WITHOUT_WEB_LOCKS_MS = 5_000;

/** Runs `work`. Until it has finished, no other tab can wipe the device, sign out or sign in. */
export const withAccountLock = async <T>(work: () => Promise<T>): Promise<T> =>
  // Older type libraries do not know that the lock returns the result of `work`, so the type has to be stated here.
  navigator.locks ? ((await navigator.locks.request(ACCOUNT_CHANGE_LOCK, work)) as T) : work();

/**
 * Tells all other tabs to stop, and then runs `work`: wiping the device or installing another account. Their pages
 * reload when `work` is done, see `onAccountEnded` of `CryptoWorkerClient`.
 */
export const endAccountElsewhere = <T>(work: () => Promise<T>): Promise<T> =>
  withAccountLock(() => {
    tellTabs(CRYPTO_WORKER_TAB_CHANNEL, { type: 'account_end', did: null, fromTab: '' } satisfies AccountEndMessage);
    return work();
  });

/**
 * Settles when the tab that is wiping the device, signing out or replacing the account has finished this, or was
 * closed.
 */
export const accountEnded = (): Promise<void> =>
  navigator.locks
    ? navigator.locks.request(ACCOUNT_CHANGE_LOCK, { mode: 'shared' }, () => {})
    : new Promise((resolve) => setTimeout(resolve, ASSUMED_ACCOUNT_WIPE_DURATION_WITHOUT_WEB_LOCKS_MS));
