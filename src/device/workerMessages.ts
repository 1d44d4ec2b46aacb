/** Messages between pages and the service worker, and the tags by which it finds its notifications. */

/** The content of a push, as the gateway sends it. Any field may be missing. */
export type PushPayload = {
  /** The id by which the service worker asks the gateway what the push is about. */
  w?: unknown;
  /** How many pushes about the same event came before this one. */
  p?: unknown;
  c?: unknown;
  call?: unknown;
  is_call?: unknown;
  m?: unknown;
  call_mode?: unknown;
  /** The encrypted message, if the gateway includes it. */
  envelope?: unknown;
  relayed_at?: unknown;
};

export type ToWorker =
  | { type: 'SKIP_WAITING' }
  | { type: 'CLEAR_CACHE' }
  /**
   * Has the service worker store its build. On the message port that comes with the message, it reports its progress as `{ share }`, from 0
   * to 1. Its last answer is `{ ok, build }`: whether reloading the page shows that build, and the build's name.
   */
  | { type: 'STORE_BUILD' }
  | { type: 'CANCEL_CALL_NOTIFICATIONS' }
  | { type: 'CLEAR_CHAT_NOTIFICATIONS'; peerDid: string }
  | { type: 'DRAIN_INBOX' }
  | { type: 'CONTACTS_UPDATED'; count: number };

export type FromWorker =
  | { type: 'INBOX_DRAINED'; items: PushPayload[] }
  /** Tells an open page about a push. The page confirms this on the message port that comes with the message. */
  | { type: 'PUSH_WAKE_SYNC'; wakeId: string | null }
  /**
   * Asks each open page whether it has the call with this person. The leading tab does, and answers on the message port that comes with the
   * message.
   */
  | { type: 'OPEN_CALL'; chatWith: string }
  | { type: 'OPEN_CHAT' | 'DECLINE_CALL'; chatWith: string };

export const MESSAGE_NOTIFICATION_TAG = 'halvex-msg';
export const CALL_NOTIFICATION_TAG_PREFIX = 'halvex-call-';

/** The tag of a conversation's notification. A newer notification with the same tag replaces it. */
export const messageTag = (thread: string): string => `${MESSAGE_NOTIFICATION_TAG}-${thread.trim().toLowerCase()}`;
export const callTag = (caller: string): string => CALL_NOTIFICATION_TAG_PREFIX + caller.trim().toLowerCase();
export const isMessageTag = (tag: string): boolean =>
  tag === MESSAGE_NOTIFICATION_TAG || tag.startsWith(`${MESSAGE_NOTIFICATION_TAG}-`);
export const isCallTag = (tag: string): boolean => tag.startsWith(CALL_NOTIFICATION_TAG_PREFIX);
