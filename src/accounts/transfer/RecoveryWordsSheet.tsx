import { Fragment } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, Button } from '../../ui';
import { PanelAnswers, PasswordQuestion } from './PanelAnswers';
import { LookedAround } from './TransferTab';
import styles from './transfer.module.css';
import { useAccountTransfer } from './useAccountTransfer';

/** The twelve words alone, to be written down while the password is still known. */
export function RecoveryWordsSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const transfer = useAccountTransfer();
  const { exportAck, exportedPrivkey, passwordPrompt, privkeyCopied, clearExportedKey } = transfer;
  return (
    <BottomSheet title={t('account.wordsTitle')} onClose={onClose}>
      <div className={styles.panel}>
        <p className={styles.hint}>{t('account.wordsText')}</p>
        <LookedAround transfer={transfer} />
        {!exportedPrivkey && !passwordPrompt && (
          <Button variant="primary" disabled={!exportAck} onClick={transfer.handleExportPrivkey}>
            {t('account.viewMnemonic')}
          </Button>
        )}
        <PasswordQuestion transfer={transfer} asks={['reveal_privkey']} />
        {exportedPrivkey && (
          <>
            <Words phrase={exportedPrivkey} />
            <div className={styles.buttons}>
              <Button onClick={transfer.handleCopyPrivkey}>
                {t(privkeyCopied ? 'vault.copiedMnemonic' : 'vault.copyMnemonic')}
              </Button>
              <Button onClick={clearExportedKey}>{t('account.hide')}</Button>
            </div>
          </>
        )}
        <PanelAnswers transfer={transfer} />
      </div>
    </BottomSheet>
  );
}

/** Numbered, as they are written down: whoever loses the place finds it again. */
const Words = ({ phrase }: { phrase: string }) => (
  <code className={styles.words}>
    {phrase.split(' ').map((word, at) => (
      // A phrase can hold a word twice.
      <Fragment key={`${at} ${word}`}>
        <span>{word}</span>{' '}
      </Fragment>
    ))}
  </code>
);
