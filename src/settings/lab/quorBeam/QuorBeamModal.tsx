/*
 * Shows a sheet where the user picks a nearby device and a file, then watches a simulated
 * transfer. Devices, invitation and progress come from useQuorBeam, while the chosen file and DID
 * are state of the dialog itself. The start button needs both choices, but only the file is handed
 * to startTransfer.
 */
import { CircleCheck, FileUp, Radar, Send, ShieldCheck } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../../device/haptics';
import { chooseFile } from '../../../foundation/chooseFile';
import { useT } from '../../../foundation/LocaleProvider';
import type { Did } from '../../../foundation/records';
import { Banner, BottomSheet, Button, ProgressBar, SheetTitle, Spinner, Tag } from '../../../ui';
import styles from './QuorBeamModal.module.css';
import type { QuorBeamProgress } from './quorBeamReceiver';
import type { QuorBeamPeer } from './quorBeamScanner';
import { useQuorBeam } from './useQuorBeam';

/**
 * Cuts did:quor:mesh_node_alpha7 to did:quor:mesh_, so both demo devices show the same short DID
 * and only their names tell them apart.
 */
const MAX_SHOWN_DID_LENGTH = 14;
/**
 * One MB is 1,048,576 bytes here, so 1,572,864 bytes with one digit give "1.5".
 */
const inMb = (bytes: number, digits: number) => (bytes / 1_024 / 1_024).toFixed(digits);

/** A demonstration of sending files to devices nearby. Nothing is really sent. */
export function QuorBeamModal({ onClose }: { onClose(): void }) {
  const t = useT();
  const { peers, invitation, dropInvitation, progress, startTransfer } = useQuorBeam();
  const [file, setFile] = useState<File | null>(null);
  // Keeps the DID instead of the peer object, because the scanner stores a new object at each
  // discovery. The marked row therefore survives an update of the list.
  const [chosenDid, setChosenDid] = useState<Did | null>(null);

  async function choose() {
    const chosen = await chooseFile('');
    // Without a chosen file, the earlier choice stays and there is no haptic feedback.
    if (!chosen) return;
    setFile(chosen);
    Haptics.light();
  }

  // The click handler checks the file again because the disabled property does not narrow its type
  // from File or null.
  const startButton = (
    <Button
      variant="primary"
      icon={<Send size={18} />}
      disabled={!file || !chosenDid}
      onClick={() => file && startTransfer(file)}
    >
      {t('lab.beamStart')}
    </Button>
  );

  return (
    <BottomSheet
      title={
        <SheetTitle>
          {t('lab.beamTitle')} <Tag tone="accent">{t('lab.beamBadge')}</Tag>
        </SheetTitle>
      }
      second={t('lab.beamSubtitle')}
      footer={startButton}
      onClose={onClose}
    >
      <div className={styles.beam}>
        <Banner tone="warning">{t('lab.beamDemo')}</Banner>
        {invitation && (
          <Banner
            action={{
              label: t('lab.beamReceive'),
              // Accepting only closes the banner: dropInvitation sets the invitation to null, and
              // no transfer starts.
              onPress: () => {
                Haptics.medium();
                dropInvitation();
              },
            }}
          >
            {t('lab.beamInvitation', { name: invitation.senderName })}
            <br />
            {invitation.fileName} ({inMb(invitation.fileSize, 1)} MB)
          </Banner>
        )}

        <div className={styles.head}>
          <h3>{t('lab.beamNearby', { n: peers.length })}</h3>
          <span>
            <Radar size={16} aria-hidden="true" /> {t('lab.beamScanning')}
          </span>
        </div>
        <div className={styles.peers}>
          {peers.map((peer) => (
            <Peer
              key={peer.did}
              peer={peer}
              isChosen={peer.did === chosenDid}
              onPress={() => {
                Haptics.light();
                setChosenDid(peer.did);
              }}
            />
          ))}
        </div>

        <button type="button" className={styles.file} onClick={() => void choose()}>
          <FileUp size={24} aria-hidden="true" />
          <strong>{file ? file.name : t('lab.beamChoose')}</strong>
          <span>{file ? `${inMb(file.size, 2)} MB` : t('lab.beamChooseHint')}</span>
        </button>

        {progress && <Progress progress={progress} />}
        <p className={styles.safe}>
          <ShieldCheck size={16} aria-hidden="true" /> {t('lab.beamSafe')}
        </p>
      </div>
    </BottomSheet>
  );
}

type PeerProps = { peer: QuorBeamPeer; isChosen: boolean; onPress(): void };

const Peer = ({ peer, isChosen, onPress }: PeerProps) => (
  <button type="button" aria-pressed={isChosen} className={styles.peer} onClick={onPress}>
    <strong>{peer.name}</strong>
    <span>~{peer.distanceMeters}m</span>
    <code>{peer.did.slice(0, MAX_SHOWN_DID_LENGTH)}...</code>
  </button>
);

/**
 * Every status except completed shows the spinner and the sending label. The bar takes a fraction,
 * so 66 percent becomes 0.66, and the speed in bytes per second goes through inMb like a file
 * size.
 */
function Progress({ progress }: { progress: QuorBeamProgress }) {
  const t = useT();
  const isDone = progress.status === 'completed';
  const label = t(isDone ? 'lab.beamDone' : 'lab.beamSending');
  return (
    <section className={styles.progress}>
      <p role="status">
        {isDone ? <CircleCheck size={18} aria-hidden="true" /> : <Spinner size={18} />} {label}
      </p>
      <span>
        {progress.progressPercent}% ({inMb(progress.speedBps, 1)} MB/s)
      </span>
      <ProgressBar value={progress.progressPercent / 100} label={label} />
    </section>
  );
}
