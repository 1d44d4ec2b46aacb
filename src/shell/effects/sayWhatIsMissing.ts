/** The account was to bring its chats along, and the page ended before they were stored, or there was no room for them. */
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';

export function sayWhatIsMissing({ store, services }: App): () => void {
  const { accountVault, overlays } = services;
  if (accountVault.lacksHistory())
    void overlays
      .confirm({
        title: translate('gate.lacksHistory'),
        text: translate('gate.lacksHistoryText'),
        confirmLabel: translate('gate.lacksHistoryGet'),
        cancelLabel: translate('common.close'),
      })
      .then((isWanted) => {
        accountVault.settleHistory();
        if (!isWanted) return;
        store.set('activeTab', 'profile');
        store.set('settingsSection', 'account');
      });
  return () => {};
}
