import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet } from '../../ui';
import { PanelAnswers } from './PanelAnswers';
import { LookedAround, RecoveryPhrase } from './TransferTab';
import styles from './transfer.module.css';
import { useAccountTransfer } from './useAccountTransfer';

/** The twelve words alone, to be written down while the password is still known. */
export function RecoveryWordsSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const transfer = useAccountTransfer();
  return (
    <BottomSheet title={t('account.wordsTitle')} onClose={onClose}>
      <div className={styles.panel}>
        <p className={styles.hint}>{t('account.wordsText')}</p>
        <LookedAround transfer={transfer} />
        <RecoveryPhrase transfer={transfer} />
        <PanelAnswers transfer={transfer} />
      </div>
    </BottomSheet>
  );
}
