import type { Did } from './records';

/** Events on the window, with their details. An owner of further ones adds them by declaration merging. */
export interface WindowEvents {
  /** The contact list was written. */
  'halvex:contacts:saved': undefined;
  /** The safety numbers that the user compared were written. */
  'halvex:verified:saved': undefined;
  /** A gateway issued a token for its HTTPS interface. */
  'halvex:daemon-token:saved': undefined;
  'halvex:scheduled_changed': { count: number };
  /** Disappearing messages are gone for good, with their files. */
  'quorburn:erased': { cleanedCount: number; erasedMediaCount: number; affectedDids: readonly Did[] };
  /** A push woke the phone's shell. */
  'halvex:native-wake': { w?: string };
  'halvex:vault:zeroized': { isAutoLock: boolean; timestamp: number };
  /** There is something new of the vault that the gateway is to have. */
  'halvex:vault:copy-made': undefined;
  /** The gateway has no copy of the phrase, and a new one takes the user's password. */
  'halvex:vault:copy-missing': undefined;
  /** Chosen on another device. */
  'halvex:handle:arrived': { quorId: string };
  /** Another device has set a newer password for this account. */
  'halvex:vault:password-changed': { quorId?: string };
  /** Whom the gateway knew of the account's people is on this device now. */
  'halvex:people:arrived': undefined;
  /** Another device has given the user a newer name or picture. */
  'halvex:profile:arrived': undefined;
  /** The account that ran is no longer here, or another one is: the app begins anew. */
  'halvex:account:ended': undefined;
  /** The gateway refused a handle that somebody else has. */
  'quorid:conflict': { quorId: string };
}

type Name = keyof WindowEvents;

export function dispatchWindowEvent<N extends Name>(
  name: N,
  ...[detail]: WindowEvents[N] extends undefined ? [] : [detail: WindowEvents[N]]
): void {
  globalThis.dispatchEvent?.(new CustomEvent(name, { detail }));
}

/** Returns the undo. */
export function onWindowEvent<N extends Name>(name: N, handler: (detail: WindowEvents[N]) => void): () => void {
  const listener = (event: Event) => handler((event as CustomEvent<WindowEvents[N]>).detail);
  globalThis.addEventListener?.(name, listener);
  return () => globalThis.removeEventListener?.(name, listener);
}
