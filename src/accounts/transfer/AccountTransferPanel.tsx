import { KeyRound, Smartphone } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { Button, isEnter, PasswordField, QrScannerModal, SegmentedControl } from '../../ui';
import { AdvancedKeyTab } from './AdvancedKeyTab';
import { PassCardModal } from './PassCardModal';
import { TransferTab } from './TransferTab';
import styles from './transfer.module.css';
import { type AccountTransfer, useAccountTransfer } from './useAccountTransfer';

/** Takes the account to another phone, or brings one in. */
export function AccountTransferPanel() {
  const t = useT();
  const transfer = useAccountTransfer();
  const { tab, change } = transfer;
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

/** What a press led to: the question for a password, and what came of it. */
export function PanelAnswers({ transfer }: { transfer: AccountTransfer }) {
  const { passwordPrompt, notice, error } = transfer;
  return (
    <>
      {passwordPrompt && <Question key={passwordPrompt.mode} transfer={transfer} />}
      <Said key={`${notice} ${error}`} notice={notice} error={error} />
    </>
  );
}

const TabLabel = ({ Icon, children }: { Icon: typeof KeyRound; children: string }) => (
  <span className={styles.tab}>
    <Icon size={16} aria-hidden="true" /> {children}
  </span>
);

/** Stands in the panel, so that what it is about can still be read. */
function Question({ transfer }: { transfer: AccountTransfer }) {
  const t = useT();
  const { passwordPrompt, passwordPromptInput: typed, busy, change } = transfer;
  const isCode = passwordPrompt?.mode === 'decrypt_qr';
  return (
    <section className={styles.card} data-best>
      <PasswordField
        label={t(isCode ? 'account.inputMigratePassphrase' : 'account.vaultPrompt')}
        placeholder={t(isCode ? 'account.passphrasePh' : 'account.vaultPromptPh')}
        autoComplete={isCode ? 'off' : 'current-password'}
        autoFocus
        disabled={busy}
        value={typed}
        onChange={(text) => change({ passwordPromptInput: text })}
        onKeyDown={(event) => {
          if (isEnter(event) && typed) transfer.submitPasswordPrompt();
        }}
      />
      <div className={styles.buttons}>
        <Button disabled={busy} onClick={transfer.cancelPasswordPrompt}>
          {t('common.cancel')}
        </Button>
        <Button
          variant="primary"
          disabled={!typed}
          busy={busy && t('account.processing')}
          onClick={transfer.submitPasswordPrompt}
        >
          {t('common.confirm')}
        </Button>
      </div>
    </section>
  );
}

/** The panel is long: what is new at its end comes into sight. */
function Said({ notice, error }: { notice: string | null; error: string | null }) {
  const lines = useRef<HTMLDivElement>(null);
  useEffect(() => {
    lines.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  if (!notice && !error) return null;
  return (
    <div ref={lines} className={styles.said}>
      {notice && <p role="status">{notice}</p>}
      {error && <p role="alert">{error}</p>}
    </div>
  );
}
