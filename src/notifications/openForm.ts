/** Everything that notifications need, fetched when the app first asks for it. */
import { isNativeShell } from '../device/nativeBridge';
import { addTexts } from '../foundation/texts/catalogs';
import type { Account } from './gatewayPush';
import { hideWhatIsPrivate } from './hideWhatIsPrivate';
import type { PushForm } from './pushForm';
import { pushSheetTexts, pushTexts } from './texts';

const forPhone = async (account: () => Account | null) => (await import('./phonePush')).createPhonePush(account);
/**
 * Both modules are fetched at the same time, and together they provide all that `PushForm` asks
 * for.
 */
const forBrowser = async (account: () => Account | null): Promise<PushForm> => {
  const [{ createBrowserPush }, { browserNotifications }] = await Promise.all([
    import('./browserPush'),
    import('./browserNotifications'),
  ]);
  return { ...createBrowserPush(account), ...browserNotifications };
};

export async function openForm(account: () => Account | null): Promise<PushForm> {
  addTexts({ push: pushTexts, pushSheet: pushSheetTexts });
  // Only the code for the current platform is imported.
  const form = await (isNativeShell() ? forPhone : forBrowser)(account);
  // Requests are rewritten before the platform sees them. What the form shows by itself, such as
  // the phone's test notification, does not pass through here.
  return { ...form, showNotification: (request) => form.showNotification(hideWhatIsPrivate(request)) };
}
