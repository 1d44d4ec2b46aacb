import type { Did } from './records';

/** The names of events on the window, and their details. Other files add theirs by declaration merging. */
export interface WindowEvents {
  /** A window event: the list of contacts was stored. */
  'halvex:contacts:saved': undefined;
  /** A window event: the list of verified safety numbers was stored. */
  'halvex:verified:saved': undefined;
  /** A window event: a gateway has issued a token for HTTPS requests. */
  'halvex:daemon-token:saved': undefined;
  'halvex:scheduled_changed': { count: number };
  /** A window event: expired messages and their files were deleted. */
  'quorburn:erased': { cleanedCount: number; erasedMediaCount: number; affectedDids: readonly Did[] };
  /** A window event: a push has arrived, so the app checks its connection to the gateway. */
  'halvex:native-wake': { w?: string };
  'halvex:vault:zeroized': { isAutoLock: boolean; timestamp: number };
  /**
   * A window event: this device has made a new encrypted copy of the account's recovery phrase, which has to be uploaded to the gateway.
   */
  'halvex:vault:copy-made': undefined;
  /**
   * A window event: the gateway has no encrypted copy of the account's recovery phrase. The app needs the user's password to encrypt one.
   */
  'halvex:vault:copy-missing': undefined;
  /** A window event: this device has learned that the user has chosen another handle on another device. */
  'halvex:handle:arrived': { quorId: string };
  /** A window event: this device has learned that the account's password was changed on another device. */
  'halvex:vault:password-changed': { quorId?: string };
  /** A window event: the account's list of friends was loaded from the gateway. */
  'halvex:people:arrived': undefined;
  /** A window event: this device has learned that the user has changed their name or picture on another device. */
  'halvex:profile:arrived': undefined;
  /** A window event: the account was removed from this device or replaced by another one, so the app has to restart. */
  'halvex:account:ended': undefined;
  /** A window event: the gateway has refused the user's handle, because it belongs to somebody else. */
  'quorid:conflict': { quorId: string };
}

type Name = keyof WindowEvents;

export function dispatchWindowEvent<N extends Name>(
  name: N,
  ...[detail]: WindowEvents[N] extends undefined ? [] : [detail: WindowEvents[N]]
): void {
  globalThis.dispatchEvent?.(new CustomEvent(name, { detail }));
}

/** Listens to an event on the window. Returns a function that unsubscribes. */
export function onWindowEvent<N extends Name>(name: N, handler: (detail: WindowEvents[N]) => void): () => void {
  const listener = (event: Event) => handler((event as CustomEvent<WindowEvents[N]>).detail);
  globalThis.addEventListener?.(name, listener);
  return () => globalThis.removeEventListener?.(name, listener);
}
