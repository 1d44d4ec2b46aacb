/** Notifications from an open page. The service worker shows most of them, so that they stay when the page is closed. */
import { closeCallNotifications, readyWorker, tellWorker } from '../device/serviceWorker';
import { callTag, messageTag } from '../device/workerMessages';
import { translate } from '../foundation/translate';
import { isCallRequest, type NotificationBackend, type NotificationRequest } from './notificationBackend';
import { isSwitchedOff } from './switchedOff';

const NOTIFICATION_ICON = '/icon-192.png';

const mayShow = () => !isSwitchedOff() && 'Notification' in globalThis && Notification.permission === 'granted';

/** Shows a notification without the service worker. Returns false if the browser does not allow that, as on phones. */
function showByPage({ title, body, tag, threadId, onClick }: NotificationRequest): boolean {
  try {
    const notification = new Notification(title, {
      body,
      icon: NOTIFICATION_ICON,
      tag: tag ?? (threadId && `thread-${threadId}`),
    });
    notification.onclick = () => {
      focus();
      onClick?.();
    };
    return true;
  } catch {
    return false;
  }
}

async function showByWorker(request: NotificationRequest): Promise<boolean> {
  const { title, body, threadId, onClick } = request;
  const isCall = isCallRequest(request);
  const tag = threadId && isCall ? callTag(threadId) : (request.tag ?? (threadId && messageTag(threadId)));
  const registration = tag && (await readyWorker());
  if (!registration) return false;
  const options = {
    ...{ body, tag, icon: NOTIFICATION_ICON, badge: NOTIFICATION_ICON, renotify: true, requireInteraction: isCall },
    data: { threadId, chatWith: threadId, isCall, hasOnClick: onClick !== undefined },
  };
  await registration.showNotification(title, options);
  return true;
}

type Part = Omit<NotificationBackend, 'enable' | 'getStatus' | 'disable' | 'resyncIfGranted'>;

export const browserNotifications: Part = {
  async showNotification(request) {
    if (!mayShow()) return undefined;
    // A click can call a function of the page only if the page itself shows the notification.
    if (request.onClick && showByPage(request)) return request.id;
    const isShown = await showByWorker(request).catch((error) => {
      console.warn('[PlatformPush] SW showNotification fallback:', error);
      return false;
    });
    return isShown || showByPage(request) ? request.id : undefined;
  },

  async sendTestNotification() {
    const request = { title: 'Tillwick', body: translate('push.sampleBody') };
    if (mayShow() && !showByPage(request)) await showByWorker({ ...request, tag: 'halvex-test' });
  },

  cancelCallNotifications: closeCallNotifications,

  async clearChatNotifications(peerDid = '') {
    tellWorker({ type: 'CLEAR_CHAT_NOTIFICATIONS', peerDid });
  },

  // In a browser, the app can neither remove a notification by its id nor open the system's settings.
  async cancelNotification() {},
  async openNotificationSettings() {},
};
