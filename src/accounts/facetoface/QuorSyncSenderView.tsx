import { useT } from '../../foundation/LocaleProvider';
import { Banner, Button, QrImage } from '../../ui';
import styles from './facetoface.module.css';
import { ModeRow } from './ModeRow';
import type { QuorSyncState } from './quorSyncState';
import { TransferProgress } from './TransferProgress';

const ACCOUNT_TRANSFER_QR_CODE_SIZE_PX = 220;

export type QuorSyncSenderViewProps = Pick<
  QuorSyncState,
  'pairingUri' | 'phase' | 'progress' | 'code' | 'isSending' | 'isStored'
> & {
  senderNickname: string;
  onAnswer(isSame: boolean): void;
  onNewCode(): void;
  onBack(): void;
};

/** The dialog on the old device. Shows a QR code, then asks whether the device that scanned it shows the same six digits. */
export function QuorSyncSenderView({ senderNickname, onNewCode, onBack, ...transfer }: QuorSyncSenderViewProps) {
  const t = useT();
  const { pairingUri, phase, progress, isSending, isStored, onAnswer } = transfer;
  // A no-break space keeps the six digits on one line.
  const code = transfer.code?.replace(' ', '\u00a0');
  return (
    <>
      <ModeRow badge="SENDER MODE" onBack={onBack} />
      {isSending ? (
        <>
          {isStored && (
            <Banner tone="success" title={t('quorSync.stored')}>
              {t('quorSync.goesOnThere')}
            </Banner>
          )}
          {phase !== 'error' && !isStored && (
            <TransferProgress progress={progress}>
              <span>{t('quorSync.speed', { n: progress.speedKbps })}</span>
              <span>{t('quorSync.transferred', { n: (progress.transferredBytes / 1_024).toFixed(1) })}</span>
            </TransferProgress>
          )}
          {phase === 'done' && !isStored && <p className={styles.hint}>{t('quorSync.awaitNew')}</p>}
        </>
      ) : code ? (
        <section className={styles.question}>
          <h3>
            <span role="alert">{t('quorSync.askCode', { code })}</span>
          </h3>
          <p className={styles.hint}>{t('quorSync.askCodeText')}</p>
          <div className={styles.answers}>
            <Button onClick={() => onAnswer(false)}>{t('quorSync.otherCode')}</Button>
            <Button variant="primary" onClick={() => onAnswer(true)}>
              {t('quorSync.sameCode')}
            </Button>
          </div>
        </section>
      ) : (
        pairingUri && (
          <section className={styles.pairing}>
            <QrImage value={pairingUri} label="QuorSync Pairing QR" size={ACCOUNT_TRANSFER_QR_CODE_SIZE_PX} glowing />
            <strong>{t('quorSync.oldDevice', { name: senderNickname })}</strong>
            <p className={styles.hint}>{t('quorSync.scanHint')}</p>
          </section>
        )
      )}
      {phase === 'error' && (
        <Button variant="primary" wide onClick={onNewCode}>
          {t('quorSync.newCode')}
        </Button>
      )}
    </>
  );
}
