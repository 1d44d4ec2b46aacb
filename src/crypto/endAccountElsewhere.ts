/** Signing out, wiping the device and installing another account end what the other tabs run. */

/** The crypto workers of all tabs talk on it. */
export const CRYPTO_CHANNEL = 'halvex-crypto-rpc-v1';

/** `did` is the account that took its place, if any: workers that run that one go on. */
export type AccountEndMessage = { type: 'account_end'; did: string | null; fromTab: string };

/** Held while the device is being wiped, so that no tab starts again on what is left. */
const WIPE_LOCK = 'halvex-account-end-v1';
const NO_LOCKS_WAIT_MS = 5_000;

/**
 * Tells every other tab to stop, then runs `work`: the wipe, or the installation of another account. Their pages hear
 * of it through `onAccountEnded` of `CryptoWorkerClient` and reload once `work` has settled. Name the own client when
 * its worker is needed for the work.
 */
export async function endAccountElsewhere<T>(work: () => Promise<T>, own?: { tabId: string }): Promise<T> {
  const begin = () => {
    if (typeof BroadcastChannel !== 'undefined') {
      const channel = new BroadcastChannel(CRYPTO_CHANNEL);
      channel.postMessage({ type: 'account_end', did: null, fromTab: own?.tabId ?? '' } satisfies AccountEndMessage);
      channel.close();
    }
    return work();
  };
  // Resolves with what `begin` gives; the cast says so to older type libraries.
  return navigator.locks ? ((await navigator.locks.request(WIPE_LOCK, begin)) as T) : begin();
}

/** Settles when the work of the tab that ended the account is done, or that tab is gone. */
export const accountEnded = (): Promise<void> =>
  navigator.locks
    ? navigator.locks.request(WIPE_LOCK, { mode: 'shared' }, () => {})
    : new Promise((resolve) => setTimeout(resolve, NO_LOCKS_WAIT_MS));
