/** Signing out, wiping the device and installing another account end what the other tabs run. */

import { tellTabs } from '../device/tabChannel';

/** The crypto workers of all tabs talk on it. */
export const CRYPTO_CHANNEL = 'halvex-crypto-rpc-v1';

/** `did` is the account that took its place, if any: workers that run that one go on. */
export type AccountEndMessage = { type: 'account_end'; did: string | null; fromTab: string };

/** Held while the device is being wiped, so that no tab starts again on what is left. */
const WIPE_LOCK = 'halvex-account-end-v1';
const NO_LOCKS_WAIT_MS = 5_000;

/** Runs `work` while no other tab clears this device, leaves it, or signs in. */
export const aloneOnDevice = async <T>(work: () => Promise<T>): Promise<T> =>
  // Resolves with what `work` gives; the cast says so to older type libraries.
  navigator.locks ? ((await navigator.locks.request(WIPE_LOCK, work)) as T) : work();

/**
 * Tells every other tab to stop, then runs `work`: the wipe, or the installation of another account. Their pages hear
 * of it through `onAccountEnded` of `CryptoWorkerClient` and begin anew once `work` has settled.
 */
export const endAccountElsewhere = <T>(work: () => Promise<T>): Promise<T> =>
  aloneOnDevice(() => {
    tellTabs(CRYPTO_CHANNEL, { type: 'account_end', did: null, fromTab: '' } satisfies AccountEndMessage);
    return work();
  });

/** Settles when the work of the tab that ended the account is done, or that tab is gone. */
export const accountEnded = (): Promise<void> =>
  navigator.locks
    ? navigator.locks.request(WIPE_LOCK, { mode: 'shared' }, () => {})
    : new Promise((resolve) => setTimeout(resolve, NO_LOCKS_WAIT_MS));
