/** Notifications that an open page raises. The service worker shows them, so that they outlive the page. */
import { closeCallNotifications, readyWorker, tellWorker } from '../device/serviceWorker';
import { callTag, messageTag } from '../device/workerMessages';
import { translate } from '../foundation/translate';
import { isCallRequest, type NotificationRequest, type PushForm } from './pushForm';
import { isSwitchedOff } from './switchedOff';

const ICON = '/icon-192.png';

const mayShow = () => !isSwitchedOff() && 'Notification' in globalThis && Notification.permission === 'granted';

/** False in phones' browsers, which leave it to the service worker. */
function showByPage({ title, body, tag, threadId, onClick }: NotificationRequest): boolean {
  try {
    const notification = new Notification(title, { body, icon: ICON, tag: tag ?? (threadId && `thread-${threadId}`) });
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
    ...{ body, tag, icon: ICON, badge: ICON, renotify: true, requireInteraction: isCall },
    data: { threadId, chatWith: threadId, isCall, hasOnClick: onClick !== undefined },
  };
  await registration.showNotification(title, options);
  return true;
}

type Part = Omit<PushForm, 'enable' | 'getStatus' | 'disable' | 'resyncIfGranted'>;

export const browserNotifications: Part = {
  async showNotification(request) {
    if (!mayShow()) return undefined;
    // Only the page can run what a click is to do.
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

  // Browsers have neither.
  async cancelNotification() {},
  async openNotificationSettings() {},
};
