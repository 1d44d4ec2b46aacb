/** Signs the user out in every tab and restarts the app. The caller has asked the user before. */
import { Haptics } from '../../device/haptics';
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';
import { dispatchWindowEvent } from '../../foundation/windowEvents';

/** Signs the user out. With `wipeVault` the account is deleted from this device. Without it, the password opens the account again. */
export async function leaveDevice({ store, services }: App, options: { wipeVault?: boolean } = {}): Promise<void> {
  Haptics.warning();
  store.set('leaving', 'clearing');
  if (await services.signOutWipe({ cryptoClient: services.session?.crypto, ...options }))
    return dispatchWindowEvent('halvex:account:ended');
  store.set('leaving', null);
  services.toast(translate('profile.signOutFailed'), 10_000);
}
