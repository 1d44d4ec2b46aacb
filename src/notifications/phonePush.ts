/** Notifications on phones. The system shows them, and the app's background service keeps the connection to the gateway. */
import { buildSettings } from '../device/buildSettings';
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { removeLocal, writeLocal } from '../device/localStore';
import { type NativeBridge, nativeBridge } from '../device/nativeBridge';
import { closeCallNotifications } from '../device/serviceWorker';
import { sameDid } from '../foundation/did';
import { errorMessageFor } from '../foundation/errorMessageFor';
import type { Did } from '../foundation/records';
import { translate } from '../foundation/translate';
import type { Account } from './gatewayPush';
import { createGooglePush } from './googlePush';
import type { NotificationBackend, NotificationRequest, PushStatus } from './notificationBackend';
import { isSwitchedOff, switchOff, switchOn } from './switchedOff';

const PHONE_PUSH_ENABLED_STORAGE_KEY = 'halvex_native_push_enabled_v1';

const ANDROID_MESSAGE_NOTIFICATION_CHANNEL_ID = 'quor_messages_v2';
/** A notification channel that the app does not use. It is deleted, because a phone that has it would list it in its settings. */
const ANDROID_NOTIFICATION_CHANNEL_ID_TO_DELETE = 'messages';
/** The id of the notification that the phone's background service shows for a call. */
const CALL_NOTIFICATION_ID = 8_848;
const look = { smallIcon: 'ic_stat_notify', iconColor: '#10B981' };

/**
 * A function and not a constant, because the names are translated when the channels are created,
 * after the texts have been added.
 */
const channels = () => [
  {
    id: ANDROID_MESSAGE_NOTIFICATION_CHANNEL_ID,
    name: translate('push.channelMessages'),
    description: 'Tillwick Message Notifications',
    lightColor: '#10b981',
  },
  {
    id: 'quor_incoming_calls',
    name: translate('push.channelCalls'),
    description: 'Halvex Incoming Call Notifications',
    lightColor: '#3b82f6',
  },
];

/**
 * Made for `catch`: it logs the error under the given name and resolves with undefined, so a
 * failed call does not reach the caller.
 */
const warn = (operation: string) => (error: unknown) => {
  console.warn(`[NativePush] ${operation} error:`, error);
  return undefined;
};

type KeepAlive = Pick<KeepAliveBridge, 'start' | 'stop' | 'resumeIfEnabled' | 'openNotificationSettings'>;

/**
 * Tests pass their own bridges in place of the defaults. `google` is null in builds without
 * Google's service, so each use of it needs `?.`.
 */
export function createPhonePush(
  account: () => Account | null,
  native: NativeBridge = nativeBridge,
  keepAlive: KeepAlive = KeepAliveBridge,
): NotificationBackend {
  const google = buildSettings.enableFcm ? createGooglePush(account, native) : null;
  let hasChannels = false;

  const permission = async () => (await native.call('LocalNotifications', 'checkPermissions')).display;
  // Asks the user only if the permission is not granted yet.
  const askPermission = async () =>
    (await permission()) === 'granted'
      ? 'granted'
      : (await native.call('LocalNotifications', 'requestPermissions')).display;

  async function ensureChannels(): Promise<void> {
    if (hasChannels) return;
    try {
      // This failure is ignored on its own, so that it cannot prevent the creation of the channels
      // below.
      await native
        .call('LocalNotifications', 'deleteChannel', { id: ANDROID_NOTIFICATION_CHANNEL_ID_TO_DELETE })
        .catch(() => undefined);
      const alike = { importance: 5, visibility: 1, vibration: true, lights: true } as const;
      for (const channel of channels())
        await native.call('LocalNotifications', 'createChannel', { ...channel, ...alike });
      // Set only when all channels exist. After a failure the next notification tries again, while
      // the present one is still scheduled.
      hasChannels = true;
    } catch (error) {
      warn('ensureNotificationChannel')(error);
    }
  }

  async function schedule({ id, title, body, channelId, ongoing, threadId }: NotificationRequest) {
    await ensureChannels();
    // The plugin needs ids that fit into a signed 32-bit number. The random ones run from 1 to
    // 2,147,483,640, just below the limit of 2,147,483,647. A given id of 0 is kept, because `??`
    // replaces only null and undefined.
    const given = id ?? 1 + Math.floor(Math.random() * 2_147_483_640);
    const about = {
      channelId: channelId ?? ANDROID_MESSAGE_NOTIFICATION_CHANNEL_ID,
      ongoing: ongoing ?? false,
      ...look,
    };
    // `removeOfChat` finds the notifications of a conversation by these fields: Android's list of shown notifications has `group`, and that
    // of iPhones `extra`.
    const chat = threadId && { extra: { threadId }, group: threadId };
    // Without a `threadId`, `chat` is undefined and its spread adds no fields.
    const notification = { id: given, title, body, ...about, ...chat };
    await native.call('LocalNotifications', 'schedule', { notifications: [notification] });
    return given;
  }

  const removeAll = () => native.call('LocalNotifications', 'removeAllDeliveredNotifications').catch(() => undefined);
  /** Removes notifications that are shown. The plugin's operation "cancel" would only stop those that are not shown yet. */
  const remove = (ids: number[]) => native.call('LocalNotifications', 'removeDeliveredNotificationsById', { ids });
  const cancelNotification = (id: number) => remove([id]).catch(warn('cancelNotification'));

  // Finds the notifications of one conversation in the phone's own list, so it also works for
  // those shown before the app was started again.
  async function removeOfChat(did: Did): Promise<void> {
    const { notifications } = await native.call('LocalNotifications', 'getDeliveredNotifications');
    // Returning an empty array makes `flatMap` leave the notification out.
    const ids = notifications.flatMap(({ id, group, extra }) => (sameDid(group ?? extra?.threadId, did) ? id : []));
    if (ids.length) await remove(ids);
  }

  async function getStatus(): Promise<PushStatus> {
    // If the permission cannot be read, it counts as not yet asked, so the user is not told that
    // notifications are blocked.
    const answer = await permission().catch(() => 'prompt');
    if (answer === 'denied') return { enabled: false, label: translate('push.systemOff'), isBlocked: true };
    // Either permission is enough. Google's is only checked if the phone's own is not granted.
    const isOn = !isSwitchedOff() && (answer === 'granted' || (await google?.isAllowed()));
    if (!isOn) return { enabled: false, label: translate('push.off') };
    // The text of Google's service is added in brackets, as in "On (FCM offline synced)". An empty
    // one adds nothing.
    const more = google?.status();
    return { enabled: true, label: translate('push.on') + (more ? ` (${more})` : '') };
  }

  return {
    async enable() {
      // Comes first, because `showNotification` and `getStatus` both treat the switch as stronger
      // than the permission.
      switchOn();
      try {
        const answer = await askPermission();
        // Ask for both permissions, because the plugins for notifications and for Google's push service have one each.
        const mayPush = await google?.askPermission();
        // Fails only if neither permission was given. Without Google's service, `mayPush` is
        // undefined and the phone's own answer decides.
        if (answer !== 'granted' && !mayPush)
          return { ok: false, status: translate(answer === 'denied' ? 'push.permDenied' : 'push.permMissing') };
        await ensureChannels();
        writeLocal(PHONE_PUSH_ENABLED_STORAGE_KEY, '1');
        // Not awaited, so the user gets the answer without waiting for Google or the background
        // service. `register` handles its own errors and reports them through its status.
        void google?.register();
        void keepAlive.start();
        return { ok: true, status: translate('push.on') };
      } catch (error) {
        return { ok: false, status: errorMessageFor(error, 'push.enableFail') };
      }
    },

    getStatus,

    async disable() {
      // From here on `showNotification` returns early, so no new notification appears while the
      // shown ones are being removed.
      switchOff();
      removeLocal(PHONE_PUSH_ENABLED_STORAGE_KEY);
      void keepAlive.stop();
      void google?.forget();
      await removeAll();
    },

    async resyncIfGranted() {
      // Runs at each login, so it must not ask the user anything: `getStatus` only checks
      // permissions.
      if (!account() || !(await getStatus()).enabled) return;
      await ensureChannels();
      void google?.register();
      await keepAlive.resumeIfEnabled();
    },

    async showNotification(request) {
      // Checked before the permission, so that a user who turned notifications off is not asked
      // for it again.
      if (isSwitchedOff()) return undefined;
      try {
        return (await askPermission()) === 'granted' ? await schedule(request) : undefined;
      } catch (error) {
        return warn('showLocalNotification')(error);
      }
    },

    async sendTestNotification() {
      const request = { title: 'Tillwick', body: translate('push.sampleBody') };
      // Goes straight to `schedule`, without the check of the switch and without asking for
      // permission. A failure is only logged.
      await schedule(request).catch(warn('showSampleNotification'));
    },

    cancelNotification,
    // A call can be shown by the background service under its fixed id, or by the service worker,
    // so both are closed. A failure of the first is only logged and does not stop the second.
    async cancelCallNotifications() {
      await cancelNotification(CALL_NOTIFICATION_ID);
      await closeCallNotifications();
    },
    // Without a DID all notifications are removed, those about calls included.
    clearChatNotifications: (did) => (did ? removeOfChat(did).catch(warn('clearChatNotifications')) : removeAll()),
    openNotificationSettings: keepAlive.openNotificationSettings,
  };
}
