/** The account was to bring its chats along, and the page ended before they were stored, or there was no room for them. */
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';

export function sayWhatIsMissing({ services }: App): () => void {
  const { accountVault, overlays, threads } = services;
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
        if (isWanted) threads.openTab('profile', 'account');
      });
  return () => {};
}
