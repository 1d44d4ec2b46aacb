import { CircleCheck } from 'lucide-react';
import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, FullScreenLayer } from '../../ui';
import { finishAccountInstall } from '../transfer/finishAccountInstall';
import styles from './facetoface.module.css';
import { TransferProgress } from './TransferProgress';

/**
 * Covers the app on the new device while the account is stored there, because the screens of the account that was there before are gone.
 * Ends with a reload of the page.
 */
export function MovingIn() {
  const t = useT();
  const services = useServices();
  const { progress, restorationResult: result } = useApp(({ quorSync }) => quorSync);
  return (
    <FullScreenLayer label={t('quorSync.title')} unasked>
      <div className={styles.movingIn}>
        {result ? (
          <>
            <CircleCheck size={48} className={styles.check} aria-hidden="true" />
            <h2 role="status">{t('quorSync.complete')}</h2>
            <dl className={styles.figures}>
              <Figure label={t('quorSync.contacts')} count={result.contacts} />
              <Figure label={t('quorSync.messages')} count={result.messages} />
              <Figure label={t('quorSync.groups')} count={result.groups} />
            </dl>
            <Button variant="primary" wide onClick={() => void finishAccountInstall(services, { mode: 'device_pack' })}>
              {t('quorSync.start')}
            </Button>
          </>
        ) : (
          <TransferProgress progress={progress} />
        )}
      </div>
    </FullScreenLayer>
  );
}

const Figure = ({ label, count }: { label: string; count: number }) => (
  <div>
    <dt>{label}</dt>
    <dd>{count}</dd>
  </div>
);
