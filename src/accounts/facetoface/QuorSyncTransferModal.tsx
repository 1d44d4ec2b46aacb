import { Smartphone, SmartphoneNfc } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useApp } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Banner, BottomSheet, QrScannerModal, SheetTitle, Tag } from '../../ui';
import styles from './facetoface.module.css';
import { QuorSyncReceiverView } from './QuorSyncReceiverView';
import { QuorSyncSenderView } from './QuorSyncSenderView';
import { useQuorSyncTransfer } from './useQuorSyncTransfer';

type Props = { scanned?: string; isNewDevice?: true; onClose(): void };

export function QuorSyncTransferModal({ scanned, isNewDevice, onClose }: Props) {
  const t = useT();
  const transfer = useQuorSyncTransfer();
  const nickname = useApp(({ myIdentity, myQuorId }) => myIdentity?.nickname || myQuorId);
  const hasAccount = useApp(({ myIdentity }) => myIdentity !== null);
  const [isScanning, setScanning] = useState(false);
  const { error, startReceiverMode } = transfer;
  // This device has no account, so it can only be the one that receives the account.
  const mode = hasAccount ? transfer.mode : 'receiver';
  useEffect(() => {
    if (scanned || isNewDevice) startReceiverMode();
  }, [scanned, isNewDevice, startReceiverMode]);
  const title = (
    <SheetTitle>
      {t('quorSync.title')} <Tag tone="accent">{t('quorSync.badge')}</Tag>
    </SheetTitle>
  );
  return (
    <>
      <BottomSheet title={title} second={t('quorSync.subtitle')} onClose={onClose}>
        <div className={styles.transfer}>
          {error && <Banner tone="danger">{t(error.key, error.params)}</Banner>}
          {mode === 'select' && (
            <>
              <p className={styles.intro}>{t('quorSync.intro')}</p>
              <Choice
                icon={<Smartphone size={28} />}
                label={t('quorSync.asSender')}
                hint={t('quorSync.asSenderHint')}
                onPress={() => void transfer.startSenderMode()}
              />
              <Choice
                icon={<SmartphoneNfc size={28} />}
                label={t('quorSync.asReceiver')}
                hint={t('quorSync.asReceiverHint')}
                onPress={startReceiverMode}
              />
            </>
          )}
          {mode === 'sender' && (
            <QuorSyncSenderView
              {...transfer}
              senderNickname={transfer.pairingInfo?.senderNickname || nickname}
              onAnswer={(isSame) => void transfer.answerCode(isSame)}
              onNewCode={() => void transfer.startSenderMode()}
              onBack={transfer.resetToSelect}
            />
          )}
          {mode === 'receiver' && (
            <QuorSyncReceiverView
              {...transfer}
              onOpenScanner={() => {
                if (scanned && !error) return void transfer.handleScannedPairingUri(scanned);
                // End the former attempt to move the account to this device. It could otherwise still connect while the user scans another
                // code.
                startReceiverMode();
                setScanning(true);
              }}
              hasCode={Boolean(scanned && !error)}
              onBack={() => {
                transfer.resetToSelect();
                if (!hasAccount) onClose();
              }}
            />
          )}
        </div>
      </BottomSheet>
      {isScanning && (
        <QrScannerModal
          onScan={(text) => {
            setScanning(false);
            void transfer.handleScannedPairingUri(text);
          }}
          onClose={() => setScanning(false)}
        />
      )}
    </>
  );
}

type ChoiceProps = { icon: React.ReactNode; label: string; hint: string; onPress(): void };

const Choice = ({ icon, label, hint, onPress }: ChoiceProps) => (
  <button type="button" className={styles.choice} onClick={onPress}>
    {icon}
    <span>
      <strong>{label}</strong>
      <span>{hint}</span>
    </span>
  </button>
);
