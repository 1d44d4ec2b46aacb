/** One broadcast tells every other tab that the account it runs is gone from this device. */

/** The crypto workers of all tabs talk on it. */
export const CRYPTO_CHANNEL = 'halvex-crypto-rpc-v1';

/** `did` is the account that took its place, if any: workers that run that one go on. */
export type AccountEndMessage = { type: 'account_end'; did: string | null };

/**
 * Call it when signing out or wiping, after ending this tab's own worker and before deleting anything: the workers
 * of the other tabs stop writing, and their pages hear of it through `onAccountEnded` of `CryptoWorkerClient`.
 */
export function announceAccountEnd(): void {
  if (typeof BroadcastChannel === 'undefined') return;
  const channel = new BroadcastChannel(CRYPTO_CHANNEL);
  channel.postMessage({ type: 'account_end', did: null } satisfies AccountEndMessage);
  channel.close();
}
