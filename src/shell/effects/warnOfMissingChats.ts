/** Tells the user that chats are missing, because the page was closed or the disk was full while they were being restored. */
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';

export function warnOfMissingChats({ services }: App): () => void {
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
