import { Fragment } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, Button } from '../../ui';
import { PanelAnswers, PasswordQuestion } from './PanelAnswers';
import { PrivacyCheckbox } from './TransferTab';
import styles from './transfer.module.css';
import { useAccountTransfer } from './useAccountTransfer';

/** Shows the twelve words of the recovery phrase, so that the user can write them down before they ever forget the password. */
export function RecoveryWordsSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const transfer = useAccountTransfer();
  const { exportAck, exportedPrivkey, passwordPrompt, privkeyCopied, clearExportedKey } = transfer;
  return (
    <BottomSheet title={t('account.wordsTitle')} onClose={onClose}>
      <div className={styles.panel}>
        <p className={styles.hint}>{t('account.wordsText')}</p>
        <PrivacyCheckbox transfer={transfer} />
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

/** The recovery phrase as a numbered list, because numbers help while writing the words down. */
const Words = ({ phrase }: { phrase: string }) => (
  <code className={styles.words}>
    {phrase.split(' ').map((word, at) => (
      // The React key of a word includes its position, because a phrase can contain the same word twice.
      <Fragment key={`${at} ${word}`}>
        <span>{word}</span>{' '}
      </Fragment>
    ))}
  </code>
);
