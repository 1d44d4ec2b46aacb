import { Dices } from 'lucide-react';
import { chooseFile } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Checkbox, PasswordField } from '../../ui';
import { MIN_FILE_PASSWORD } from './openFile';
import { PasswordQuestion } from './PanelAnswers';
import styles from './transfer.module.css';
import type { AccountTransfer } from './useAccountTransfer';

/** Account, friends and, if wanted, all chats in one sealed file. */
export function LegacyBackupSection({ transfer }: { transfer: AccountTransfer }) {
  const t = useT();
  const { passphrase, isPassphraseShown, includeHistory, ack, busy, change } = transfer;
  const isLongEnough = passphrase.length >= MIN_FILE_PASSWORD;

  async function importFile() {
    const file = await chooseFile('application/json,.json');
    if (file) await transfer.handleImportFile(file);
  }

  return (
    <section className={styles.card} aria-labelledby="transfer-file">
      <h2 id="transfer-file">{t('account.legacyBackupTitle')}</h2>
      <p className={styles.hint}>{t('account.legacyBackupDesc')}</p>
      <PasswordField
        label={t('account.password')}
        placeholder={t('account.passwordPlaceholder')}
        autoComplete="off"
        mono
        shown={isPassphraseShown}
        onShownChange={(isShown) => change({ isPassphraseShown: isShown })}
        value={passphrase}
        onChange={(text) => change({ passphrase: text })}
      />
      <Button
        small
        className={styles.generate}
        icon={<Dices size={16} />}
        onClick={() => void transfer.handleGenerate()}
      >
        {t('account.random')}
      </Button>
      <Checkbox checked={includeHistory} onChange={(isOn) => change({ includeHistory: isOn })}>
        <strong>{t('account.includeHistory')}</strong>
        <small>{t('account.includeHistoryHint')}</small>
      </Checkbox>
      <Checkbox checked={ack} onChange={(isOn) => change({ ack: isOn })}>
        {t('account.ack')}
      </Checkbox>
      <div className={styles.buttons}>
        <Button
          variant="primary"
          disabled={!ack || !isLongEnough}
          busy={busy && t('account.processing')}
          onClick={() => void transfer.handleExport()}
        >
          {t('account.exportSocial')}
        </Button>
        <Button disabled={!isLongEnough || busy} onClick={() => void importFile()}>
          {t('account.importSocial')}
        </Button>
      </div>
      <PasswordQuestion transfer={transfer} asks={['export_file']} />
    </section>
  );
}
