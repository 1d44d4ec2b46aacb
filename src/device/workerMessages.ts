/** What pages and the service worker say to one another, and the tags by which notifications are found again. */

/** One push, as the gateway sends it. Gateways may leave out anything. */
export type PushPayload = {
  /** Names the gateway's record of what happened. */
  w?: unknown;
  /** How often this event was pushed before. */
  p?: unknown;
  c?: unknown;
  call?: unknown;
  is_call?: unknown;
  m?: unknown;
  call_mode?: unknown;
  /** The message itself, where a gateway sends it along. */
  envelope?: unknown;
  relayed_at?: unknown;
};

export type ToWorker =
  | { type: 'SKIP_WAITING' }
  | { type: 'CLEAR_CACHE' }
  /**
   * Answers `{ ok, build }` on the port that comes with it: whether loading the page again shows the worker's own build, and its name.
   * Before that it says how far it is: `{ share }`, from 0 to 1.
   */
  | { type: 'STORE_BUILD' }
  | { type: 'CANCEL_CALL_NOTIFICATIONS' }
  | { type: 'CLEAR_CHAT_NOTIFICATIONS'; peerDid: string }
  | { type: 'DRAIN_INBOX' }
  | { type: 'CONTACTS_UPDATED'; count: number };

export type FromWorker =
  | { type: 'INBOX_DRAINED'; items: PushPayload[] }
  /** A page says that it heard this on the port that comes with it. */
  | { type: 'PUSH_WAKE_SYNC'; wakeId: string | null }
  /** The page that has the call answers on the port that comes with it. */
  | { type: 'OPEN_CALL'; chatWith: string }
  | { type: 'OPEN_CHAT' | 'DECLINE_CALL'; chatWith: string };

export const MESSAGE_TAG = 'halvex-msg';
export const CALL_TAG = 'halvex-call-';

/** Each conversation has one notification: a newer one takes its place. */
export const messageTag = (thread: string): string => `${MESSAGE_TAG}-${thread.trim().toLowerCase()}`;
export const callTag = (caller: string): string => CALL_TAG + caller.trim().toLowerCase();
export const isMessageTag = (tag: string): boolean => tag === MESSAGE_TAG || tag.startsWith(`${MESSAGE_TAG}-`);
export const isCallTag = (tag: string): boolean => tag.startsWith(CALL_TAG);
