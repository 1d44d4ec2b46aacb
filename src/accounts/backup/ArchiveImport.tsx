/*
 * Restores an archive file in two stages. Picking or dropping a file runs `take`, which reads and
 * inspects it without a password, so its contents and checksum can be shown first. Submitting then
 * runs `restore`, which passes the password and the payload found by the inspection to
 * `restoreVault`. Once that returns its counts, a closing screen replaces the form.
 */
import { CircleCheck, FileArchive } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { chooseFile } from '../../foundation/chooseFile';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { Button, EmptyState, PasswordField, useCloseLayer } from '../../ui';
import type { Added } from './applyRestoredHistory';
import styles from './backup.module.css';
import { done, failed, Notice, useNotice } from './notice';
import { MIN_BACKUP_FILE_PASSWORD_LENGTH } from './usePassphrase';
import { inspectArchiveFile, restoreVault, type VaultArchiveInspection } from './vaultArchive';

/**
 * `found` is null when the inspection did not recognize the file. The name and size are kept even
 * so, to show which file the notice is about.
 */
type Chosen = { name: string; size: number; found: VaultArchiveInspection | null };

/** Lets a long file name wrap after each underscore. */
const breakable = (name: string) => name.replaceAll('_', '_\u200b');

export function ArchiveImport() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const close = useCloseLayer();
  const [chosen, setChosen] = useState<Chosen | null>(null);
  const [password, setPassword] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [notice, setNotice] = useNotice();
  // Null until a restore succeeds. Setting it switches the component to the success screen, and
  // nothing here sets it back.
  const [added, setAdded] = useState<Added | null>(null);

  // Accepts a missing file, as when the chooser gives none or something other than a file is
  // dropped; the earlier choice then stays in place.
  async function take(file: File | null | undefined) {
    if (!file) return;
    // The catch handler returns nothing, so `text` is undefined after a failed read. An empty file
    // gives an empty string instead and still goes on to the inspection.
    const text = await file.text().catch((error) => {
      setNotice({ tone: 'danger', text: errorMessageFor(error, 'vaultArchive.invalidFileFormat') });
    });
    // Drops the earlier choice as well, so its payload cannot be restored beneath an error about
    // the new file.
    if (text === undefined) return setChosen(null);
    const found = await inspectArchiveFile(text);
    setChosen({ name: file.name, size: file.size, found });
    // A valid file clears the notice left by an earlier one. An unrecognized file and a bad
    // checksum get different texts, and both keep `isReady` false.
    if (!found) setNotice(failed('vaultArchive.invalidFileFormat'));
    else setNotice(found.checksumValid ? null : failed('vaultArchive.checksumFailed'));
  }

  const found = chosen?.found;
  // The comparison with true also fails when there is no file or no inspection result. So
  // `isReady` implies that `found` is set, which is what lets `submit` read its payload.
  const isReady = found?.checksumValid === true && password.length >= MIN_BACKUP_FILE_PASSWORD_LENGTH;

  async function restore(payload: string) {
    setNotice(null);
    setBusy(true);
    Haptics.medium();
    try {
      const answer = await restoreVault({ store, services }, password, payload);
      // A string answer means nothing was restored and is shown as a wrong password. The form
      // stays open with the same file, so the user can try again. An object answer holds the
      // counts for the success text.
      if (typeof answer === 'string') setNotice(failed('vaultArchive.wrongPassword'));
      else {
        setNotice(done('vaultArchive.importSuccessTitle'));
        setAdded(answer);
      }
    } catch (error) {
      console.error('[VaultArchive] not restored', error);
      // Thrown errors get their own message here, apart from the password answer above.
      setNotice({ tone: 'danger', text: errorMessageFor(error, 'backup.restoreFail') });
    }
    setBusy(false);
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    // Repeats the button's condition and also refuses a second restore while one is running.
    if (isReady && !isBusy) void restore(found.payloadToDecrypt);
  }

  if (added)
    return (
      <EmptyState
        icon={<CircleCheck size={40} />}
        title={t('vaultArchive.importSuccessTitle')}
        text={t('vaultArchive.importSuccessDesc', added)}
      >
        <Button variant="primary" onClick={close}>
          {t('vaultArchive.btnDone')}
        </Button>
      </EmptyState>
    );

  return (
    <form className={styles.form} onSubmit={submit}>
      <button
        type="button"
        className={styles.drop}
        onClick={() => void chooseFile('.hvvault,.json').then(take)}
        onDragOver={(event) => event.preventDefault()}
        onDrop={(event) => {
          // Without this the browser would handle the dropped file itself, for instance by opening
          // it. The same call in `onDragOver` is needed for the button to accept drops at all.
          event.preventDefault();
          // Takes the first file of a drop and ignores the others. A drop without files gives
          // undefined, which `take` ignores.
          void take(event.dataTransfer.files[0]);
        }}
      >
        <FileArchive size={28} aria-hidden="true" />
        <strong>{chosen ? breakable(chosen.name) : t('vaultArchive.pickFileTitle')}</strong>
        <span>{chosen ? `${(chosen.size / 1024).toFixed(1)} KB` : t('vaultArchive.pickFileHint')}</span>
      </button>
      {found && <Cover found={found} />}
      <PasswordField
        label={t('vaultArchive.decryptPassword')}
        placeholder={t('vaultArchive.enterPasswordToDecrypt')}
        autoComplete="current-password"
        mono
        value={password}
        onChange={setPassword}
      />
      <Notice notice={notice} />
      <Button
        submit
        variant="primary"
        wide
        disabled={!isBusy && !isReady}
        busy={isBusy && t('vaultArchive.decrypting')}
      >
        {t('vaultArchive.btnDecryptAndRestore')}
      </Button>
    </form>
  );
}

/**
 * Shows what the inspection learned before any decryption. The contents row is omitted when the
 * archive gives no `stats`, while the integrity row is always there.
 */
function Cover({ found: { isQuorVault, stats, checksumValid } }: { found: VaultArchiveInspection }) {
  const t = useT();
  return (
    <dl className={styles.cover}>
      <dt>{t('vaultArchive.metaFormat')}</dt>
      <dd>{isQuorVault ? 'QuorVault v1 (.hvvault)' : 'Legacy JSON'}</dd>
      {stats && (
        <>
          <dt>{t('vaultArchive.metaContains')}</dt>
          <dd>{t('vaultArchive.holds', { messages: stats.messagesCount, contacts: stats.contactsCount })}</dd>
        </>
      )}
      <dt>{t('vaultArchive.metaIntegrity')}</dt>
      <dd data-valid={checksumValid}>
        {t(checksumValid ? 'vaultArchive.checksumPassed' : 'vaultArchive.checksumFailed')}
      </dd>
    </dl>
  );
}
