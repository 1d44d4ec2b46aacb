/** The account leaves this device, in every tab, and the app begins anew. Whoever calls it has asked the user. */
import { Haptics } from '../../device/haptics';
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';
import { dispatchWindowEvent } from '../../foundation/windowEvents';

/** Without `wipeVault` the password brings the account back. */
export async function leaveDevice({ store, services }: App, options: { wipeVault?: boolean } = {}): Promise<void> {
  Haptics.warning();
  store.set('leaving', 'clearing');
  if (await services.signOutWipe({ cryptoClient: services.session?.crypto, ...options }))
    return dispatchWindowEvent('halvex:account:ended');
  store.set('leaving', null);
  services.toast(translate('profile.signOutFailed'), 10_000);
}
