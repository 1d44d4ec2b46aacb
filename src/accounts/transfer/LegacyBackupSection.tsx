/*
 * Draws the form for the transfer file and passes the user's choices to `transfer`, which holds
 * all of its state. One password field serves both directions: it encrypts an exported file and
 * opens an imported one. Edits go out through `change` and come back as new values in the next
 * render. Exporting can raise a further question for a password, which appears at the end of this
 * section.
 */
import { chooseFile } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Checkbox } from '../../ui';
import { PassphraseField } from '../backup/PassphraseField';
import { MIN_TRANSFER_FILE_PASSWORD_LENGTH } from './openFile';
import { PasswordQuestion } from './PanelAnswers';
import styles from './transfer.module.css';
import type { AccountTransfer } from './useAccountTransfer';

/** Exports or imports the transfer file: the account, its friends and, if the user wants, all chats, encrypted. */
export function LegacyBackupSection({ transfer }: { transfer: AccountTransfer }) {
  const t = useT();
  const { passphrase, madePassphrase, isPassphraseShown, includeHistory, ack, busy, change } = transfer;
  // Both buttons need this length, and `readTransferFile` refuses shorter passwords by the same
  // constant. With 7 characters both stay disabled; with 8, importing is possible, while exporting
  // also waits for `ack`.
  const isLongEnough = passphrase.length >= MIN_TRANSFER_FILE_PASSWORD_LENGTH;

  async function importFile() {
    const file = await chooseFile('application/json,.json');
    // Without a chosen file nothing happens, and the password and checkboxes stay as they are.
    if (file) await transfer.handleImportFile(file);
  }

  return (
    <section className={styles.card} aria-labelledby="transfer-file">
      <h2 id="transfer-file">{t('account.legacyBackupTitle')}</h2>
      <p className={styles.hint}>{t('account.legacyBackupDesc')}</p>
      <PassphraseField
        pass={{
          password: passphrase,
          isShown: isPassphraseShown,
          isMade: passphrase !== '' && passphrase === madePassphrase,
          // Only the text is passed on. As soon as it differs from `madePassphrase`, `isMade`
          // above becomes false, so no separate flag has to be reset when the user edits a
          // generated password.
          setPassword: (text) => change({ passphrase: text }),
          setShown: (isShown) => change({ isPassphraseShown: isShown }),
        }}
        label={t('account.password')}
        placeholder={t('account.passwordPlaceholder')}
        generateLabel={t('account.random')}
        onGenerate={() => void transfer.handleGenerate()}
      />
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
