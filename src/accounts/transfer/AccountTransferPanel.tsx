/*
 * Lays out two tabs for moving an account and puts the pass card, the QR scanner and the answers
 * on top of them. One `useAccountTransfer` object holds the shared state, and the children get it
 * whole or in part. They change it through its methods or `change`, so a scan or an export started
 * in one place shows up in the others.
 */
import { KeyRound, Smartphone } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { QrScannerModal, SegmentedControl } from '../../ui';
import { AdvancedKeyTab } from './AdvancedKeyTab';
import { PanelAnswers } from './PanelAnswers';
import { PassCardModal } from './PassCardModal';
import { TransferTab } from './TransferTab';
import styles from './transfer.module.css';
import { useAccountTransfer } from './useAccountTransfer';

/** The settings that move the account to another device, or bring another account to this one. */
export function AccountTransferPanel() {
  const t = useT();
  const transfer = useAccountTransfer();
  const { tab, change } = transfer;
  // The capital letter is needed, because JSX takes a lower-case name for an HTML element. A value
  // other than “transfer” shows the advanced tab.
  const Tab = tab === 'transfer' ? TransferTab : AdvancedKeyTab;

  return (
    <div className={styles.panel}>
      <SegmentedControl
        label={t('account.migrateTab')}
        options={[
          { value: 'transfer', label: <TabLabel Icon={Smartphone}>{t('account.migrateTab')}</TabLabel> },
          { value: 'advanced', label: <TabLabel Icon={KeyRound}>{t('account.advancedTab')}</TabLabel> },
        ]}
        value={tab}
        onChange={(next) => {
          // Changing tabs drops an exported key, so that it is not on display when the user
          // returns. The error goes too, because it belongs to the tab being left.
          transfer.clearExportedKey();
          change({ tab: next, error: null });
        }}
      />
      <Tab transfer={transfer} />
      <PassCardModal
        isOpen={transfer.showQrModal}
        qrDataUrl={transfer.qrDataUrl}
        userQuorId={transfer.userQuorId}
        contactsCount={transfer.carriedCount}
        leftCount={transfer.leftCount}
        onClose={() => change({ showQrModal: false, qrDataUrl: null })}
      />
      {transfer.scanning && (
        <QrScannerModal
          onScan={(text) => void transfer.handleScannerResult(text)}
          onClose={() => change({ scanning: false })}
        />
      )}
      <PanelAnswers transfer={transfer} />
    </div>
  );
}

const TabLabel = ({ Icon, children }: { Icon: typeof KeyRound; children: string }) => (
  <span className={styles.tab}>
    <Icon size={16} aria-hidden="true" /> {children}
  </span>
);
