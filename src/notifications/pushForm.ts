import type { Did } from '../foundation/records';

/** `status` is for the user. */
export type PushEnableResult = { ok: boolean; status: string };
export type PushStatus = {
  enabled: boolean;
  label: string;
  /** Only the system's own settings can change that. */
  isBlocked?: boolean;
};

export type NotificationRequest = {
  /** The phone can take it back by this. */
  id?: number;
  title: string;
  body: string;
  /** The phone's notification channel. "quor_incoming_calls" marks a call everywhere. */
  channelId?: string;
  /** The conversation that a tap opens: that of a person or a group. */
  threadId?: Did;
  /** Browsers replace the former one with the same tag. */
  tag?: string;
  /** The phone's user cannot wipe it away. */
  ongoing?: boolean;
  /** Runs on a click, where the page shows the notification itself. */
  onClick?(): void;
};

export const isCallRequest = ({ channelId }: NotificationRequest): boolean =>
  channelId === 'quor_incoming_calls' || channelId === 'calls';

/** What browser and phone both do, each in its way. None of it fails. */
export type PushForm = {
  enable(): Promise<PushEnableResult>;
  getStatus(): Promise<PushStatus>;
  disable(): Promise<void>;
  /** After each login: the gateway may have lost the subscription, or have a new key. */
  resyncIfGranted(): Promise<void>;
  openNotificationSettings(): Promise<void>;
  /** Resolves with the request's id, or undefined when nothing was shown. */
  showNotification(request: NotificationRequest): Promise<number | undefined>;
  cancelNotification(id: number): Promise<void>;
  cancelCallNotifications(): Promise<void>;
  /** Clears what is shown about one conversation, or about all. */
  clearChatNotifications(peerDid?: Did): Promise<void>;
  sendTestNotification(): Promise<void>;
};
