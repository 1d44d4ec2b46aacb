import type { Did } from '../foundation/records';

/** Whether notifications were turned on. `status` tells the user the same, or why it did not work. */
export type PushEnableResult = { ok: boolean; status: string };
export type PushStatus = {
  enabled: boolean;
  label: string;
  /** The user has refused notifications, and can only allow them in the system's settings. */
  isBlocked?: boolean;
};

export type NotificationRequest = {
  /** The id by which a phone can remove the notification. */
  id?: number;
  title: string;
  body: string;
  /** The notification channel in the phone's settings. Browsers only use it to recognise calls. */
  channelId?: string;
  /** The DID of the person or group whose conversation opens when the notification is tapped. */
  threadId?: Did;
  /** A browser replaces an earlier notification that has the same tag. */
  tag?: string;
  /** The user of a phone cannot swipe the notification away. */
  ongoing?: boolean;
  /** Called when the user clicks the notification. Only works if the page has shown it, and not the service worker. */
  onClick?(): void;
};

export const isCallRequest = ({ channelId }: NotificationRequest): boolean =>
  channelId === 'quor_incoming_calls' || channelId === 'calls';

/** What the code for notifications can do, in browsers as well as on phones. */
export type NotificationBackend = {
  enable(): Promise<PushEnableResult>;
  getStatus(): Promise<PushStatus>;
  disable(): Promise<void>;
  /** Registers the push subscription again after each login, because the gateway may have lost it or have a new key. */
  resyncIfGranted(): Promise<void>;
  openNotificationSettings(): Promise<void>;
  /** Shows a notification. Resolves with its id, or with undefined if it was not shown or, in a browser, has no id. */
  showNotification(request: NotificationRequest): Promise<number | undefined>;
  cancelNotification(id: number): Promise<void>;
  cancelCallNotifications(): Promise<void>;
  /** Closes the notifications about messages of one conversation, or of all. On a phone, always closes all notifications. */
  clearChatNotifications(peerDid?: Did): Promise<void>;
  sendTestNotification(): Promise<void>;
};
