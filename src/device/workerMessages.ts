/** The messages that pages and the service worker send each other, and the tags by which both find the app's notifications. */

/** The content of a push notification, as the gateway sends it. Any field may be missing. */
export type PushPayload = {
  /** The id of the push. With this id, the service worker asks the gateway what the push is about. */
  w?: unknown;
  /** How many push notifications about the same call the gateway has sent before this one. */
  p?: unknown;
  c?: unknown;
  call?: unknown;
  is_call?: unknown;
  m?: unknown;
  call_mode?: unknown;
  /** The encrypted message that caused this push, if the gateway includes it. */
  envelope?: unknown;
  relayed_at?: unknown;
};

export type ToWorker =
  | { type: 'SKIP_WAITING' }
  | { type: 'CLEAR_CACHE' }
  /**
   * Tells the service worker to store the files of its build. It reports its progress as `{ share }`, from 0 to 1, on the message port that
   * comes with this message. Its last answer is `{ ok, build }`: whether reloading the page would show that build, and the build's name.
   */
  | { type: 'STORE_BUILD' }
  | { type: 'CANCEL_CALL_NOTIFICATIONS' }
  | { type: 'CLEAR_CHAT_NOTIFICATIONS'; peerDid: string }
  | { type: 'DRAIN_INBOX' }
  | { type: 'CONTACTS_UPDATED'; count: number };

export type FromWorker =
  | { type: 'INBOX_DRAINED'; items: PushPayload[] }
  /**
   * If the user is looking at one of the open pages, tells all of them that a push notification has arrived. Each page confirms this on the
   * message port that comes with the message.
   */
  | { type: 'PUSH_WAKE_SYNC'; wakeId: string | null }
  /**
   * Sent to all open pages when the user has tapped the notification of a call, to find the page that handles the call with this person.
   * Only the leading tab does, and answers on the message port that comes with the message.
   */
  | { type: 'OPEN_CALL'; chatWith: string }
  | { type: 'OPEN_CHAT' | 'DECLINE_CALL'; chatWith: string };

export const MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID = 'halvex-msg';
export const CALL_NOTIFICATION_TAG_PREFIX_BEFORE_CALLER_ID = 'halvex-call-';

/** The tag of the notification about new messages in a conversation. A newer notification with the same tag replaces the older one. */
export const messageTag = (thread: string): string =>
  `${MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID}-${thread.trim().toLowerCase()}`;
export const callTag = (caller: string): string =>
  CALL_NOTIFICATION_TAG_PREFIX_BEFORE_CALLER_ID + caller.trim().toLowerCase();
export const isMessageTag = (tag: string): boolean =>
  tag === MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID ||
  tag.startsWith(`${MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID}-`);
export const isCallTag = (tag: string): boolean => tag.startsWith(CALL_NOTIFICATION_TAG_PREFIX_BEFORE_CALLER_ID);
