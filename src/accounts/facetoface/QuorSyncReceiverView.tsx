import { type FormEvent, useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { Button, PasswordField, Spinner } from '../../ui';
import { isTooShort } from '../../vault/passwordBox';
import styles from './facetoface.module.css';
import { ModeRow } from './ModeRow';
import type { QuorSyncState } from './quorSyncState';
import { TransferProgress } from './TransferProgress';

export type QuorSyncReceiverViewProps = Pick<QuorSyncState, 'phase' | 'progress' | 'code'> & {
  newVaultPassphrase: string;
  setNewVaultPassphrase(password: string): void;
  onOpenScanner(): void;
  /** True if the user has already scanned the old device's QR code with the scanner of another screen. */
  hasCode: boolean;
  onBack(): void;
};

/** The dialog on the new device while the account arrives. While it is being stored, `MovingIn` shows the progress. */
export function QuorSyncReceiverView({ phase, progress, code, onBack, ...form }: QuorSyncReceiverViewProps) {
  const t = useT();
  return (
    <>
      <ModeRow badge="RECEIVER MODE" onBack={phase === 'restoring' ? undefined : onBack} />
      {(phase === 'idle' || phase === 'error') && <PasswordForm {...form} />}
      {(phase === 'pairing' || phase === 'handshaking') &&
        (code ? (
          <section className={styles.question}>
            <p className={styles.code} role="status">
              {code}
            </p>
            <p className={styles.hint}>{t('quorSync.codeHere')}</p>
          </section>
        ) : (
          <p className={styles.waiting} role="status">
            <Spinner size={20} /> {t(progress.statusText.key, progress.statusText.params)}
          </p>
        ))}
      {(phase === 'streaming' || phase === 'restoring') && (
        <TransferProgress progress={progress}>
          {t('quorSync.chunks', { i: progress.currentChunk, n: progress.totalChunks })}
        </TransferProgress>
      )}
    </>
  );
}

type FormProps = Pick<
  QuorSyncReceiverViewProps,
  'newVaultPassphrase' | 'setNewVaultPassphrase' | 'onOpenScanner' | 'hasCode'
>;

function PasswordForm({ newVaultPassphrase, setNewVaultPassphrase, onOpenScanner, hasCode }: FormProps) {
  const t = useT();
  const [hasFailed, setFailed] = useState(false);
  function submit(event: FormEvent) {
    event.preventDefault();
    const isRefused = isTooShort(newVaultPassphrase);
    setFailed(isRefused);
    if (!isRefused) onOpenScanner();
  }
  return (
    <form className={styles.form} onSubmit={submit}>
      <h3>{t('quorSync.ownPassword')}</h3>
      <p className={styles.hint}>{t('quorSync.ownPasswordText')}</p>
      <PasswordField
        label={t('quorSync.ownPassword')}
        hideLabel
        placeholder={t('quorSync.passwordPlaceholder')}
        autoComplete="current-password"
        autoFocus
        value={newVaultPassphrase}
        onChange={setNewVaultPassphrase}
        error={hasFailed && t('quorSync.needPassword')}
      />
      <Button submit variant="primary" wide>
        {t(hasCode ? 'quorSync.connect' : 'quorSync.scan')}
      </Button>
    </form>
  );
}
