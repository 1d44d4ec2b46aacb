/** Loads the code for notifications, which is different for browsers and phones. It is only loaded when it is needed. */
import { isNativeShell } from '../device/nativeBridge';
import { addTexts } from '../foundation/texts/catalogs';
import { applyPrivacySetting } from './applyPrivacySetting';
import type { Account } from './gatewayPush';
import type { NotificationBackend } from './notificationBackend';
import { pushSheetTexts, pushTexts } from './texts';

/**
 * The import is inside the function, so a browser never loads the phone's code.
 */
const forPhone = async (account: () => Account | null) => (await import('./phonePush')).createPhonePush(account);
const forBrowser = async (account: () => Account | null): Promise<NotificationBackend> => {
  const [{ createBrowserPush }, { browserNotifications }] = await Promise.all([
    import('./browserPush'),
    import('./browserNotifications'),
  ]);
  // Neither part is a complete backend: the first handles the subscription, the second adds the
  // rest.
  return { ...createBrowserPush(account), ...browserNotifications };
};

export async function loadNotificationBackend(account: () => Account | null): Promise<NotificationBackend> {
  // The texts must be there before the backend translates its first label.
  addTexts({ push: pushTexts, pushSheet: pushSheetTexts });
  const backend = await (isNativeShell() ? forPhone : forBrowser)(account);
  // Replaces only `showNotification`, so callers cannot pass by the privacy setting. The override
  // has to follow the spread to win.
  return { ...backend, showNotification: (request) => backend.showNotification(applyPrivacySetting(request)) };
}
