/*
 * Exports the local data as an archive encrypted with a passphrase that the user must enter twice
 * and confirm to have kept. `usePassphrase` holds the first entry, its length check and the
 * acknowledgement, while the repeated entry lives here. Submitting runs `save`, which checks these
 * in turn before it calls `exportVault`, and the outcome appears as a notice. The figures above
 * the form load separately and do not hold up an export.
 */
import { type FormEvent, useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Checkbox, PasswordField } from '../../ui';
import styles from './backup.module.css';
import { done, failed, Notice, useNotice } from './notice';
import { PassphraseField } from './PassphraseField';
import { usePassphrase } from './usePassphrase';
import { exportVault, inspectLocalStats, type VaultArchiveStats } from './vaultArchive';

export function ArchiveExport() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const pass = usePassphrase();
  // The repeated passphrase. Generating a passphrase fills this too, so the user need not retype
  // it; if `generate` yields nothing, the entry stays as it was.
  const [again, setAgain] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [notice, setNotice] = useNotice();
  const [stats, setStats] = useState<VaultArchiveStats | null>(null);

  useEffect(() => {
    // A failed count leaves `stats` null, which just omits the figures card.
    inspectLocalStats({ store, services }).then(setStats, () => undefined);
  }, [store, services]);

  // Stops at the first check that fails and shows that one notice. With a short passphrase that
  // also differs from its repetition, the user reads about the length first.
  async function save() {
    if (!pass.isLongEnough) return setNotice(failed('vaultArchive.passphraseTooShort'));
    // The submit button is not disabled for a mismatch, so this check is what tells the user about
    // it.
    if (pass.password !== again) return setNotice(failed('vaultArchive.passphraseMismatch'));
    if (!pass.isKept) return setNotice(failed('vaultArchive.needAck'));
    setNotice(null);
    setBusy(true);
    Haptics.medium();
    try {
      const isSaved = await exportVault({ store, services }, pass.password);
      // A false result is no error: nothing was saved, so the notice has the neutral tone and not
      // the failure text.
      setNotice(isSaved ? done('vaultArchive.exportSuccess') : { tone: 'info', key: 'backup.notSaved' });
    } catch (error) {
      console.error('[VaultArchive] not exported', error);
      setNotice(failed('vaultArchive.exportFail'));
    }
    // Reached after success and failure alike, because the catch block does not throw again.
    // Without it the form would stay busy and `submit` would ignore further attempts.
    setBusy(false);
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    // Guards against a second export while one is running, as the button is not given `disabled`
    // during that time.
    if (!isBusy) void save();
  }

  return (
    <form className={styles.form} onSubmit={submit}>
      {stats && (
        <section className={styles.card} aria-label={t('vaultArchive.statsTitle')}>
          <h3>{t('vaultArchive.statsTitle')}</h3>
          <dl className={styles.stats}>
            <div>
              <dt>{t('vaultArchive.statMessages')}</dt>
              <dd>{stats.messagesCount}</dd>
            </div>
            <div>
              <dt>{t('vaultArchive.statContacts')}</dt>
              <dd>{stats.contactsCount}</dd>
            </div>
            <div>
              <dt>{t('vaultArchive.statChats')}</dt>
              <dd>{stats.conversationsCount}</dd>
            </div>
          </dl>
        </section>
      )}
      <PassphraseField
        pass={pass}
        label={t('vaultArchive.setPassphrase')}
        placeholder={t('vaultArchive.passPlaceholder')}
        generateLabel={t('vaultArchive.generatePass')}
        onGenerate={() => void pass.generate().then((made) => made && setAgain(made))}
      />
      <PasswordField
        label={t('vaultArchive.confirmPassphrase')}
        placeholder={t('vaultArchive.confirmPassPlaceholder')}
        autoComplete="new-password"
        mono
        shown={pass.isShown}
        value={again}
        onChange={setAgain}
      />
      <Checkbox checked={pass.isKept} onChange={pass.setKept}>
        {t('vaultArchive.ackText')}
      </Checkbox>
      <Notice notice={notice} />
      <Button
        submit
        variant="primary"
        wide
        disabled={!isBusy && !(pass.isLongEnough && pass.isKept)}
        busy={isBusy && t('vaultArchive.exporting')}
      >
        {t('vaultArchive.btnExport')}
      </Button>
    </form>
  );
}
