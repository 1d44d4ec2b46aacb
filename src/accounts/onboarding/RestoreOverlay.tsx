import { KeyRound } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { Button, FullScreenLayer, useCloseLayer } from '../../ui';
import { TransferPanel } from '../transfer/TransferPanel';
import styles from './onboarding.module.css';

/** A screen in front of the introduction for new users. People who already have an account can bring it to this device here. */
export function RestoreOverlay({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <FullScreenLayer label={t('onboarding.restoreTitle')} onClose={onClose}>
      <div className={styles.overlay}>
        <h1>
          <KeyRound size={22} aria-hidden="true" /> {t('onboarding.restoreTitle')}
        </h1>
        <TransferPanel />
        <Back />
      </div>
    </FullScreenLayer>
  );
}

function Back() {
  const t = useT();
  const close = useCloseLayer();
  return (
    <Button wide onClick={close}>
      {t('onboarding.back')}
    </Button>
  );
}
