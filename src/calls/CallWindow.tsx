import { Maximize2, PhoneOff } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { classes, IconButton } from '../ui';
import { CallPicture } from './CallPicture';
import { CallStatus } from './CallStatus';
import styles from './CallWindow.module.css';
import type { CallUiState } from './callState';
import { MuteButton } from './MuteButton';
import { REMOTE_VIDEO_CLASS } from './mediaElements';
import { SmallWindow } from './SmallWindow';
import { useCallController } from './useCallController';

export function CallWindow({ call }: { call: CallUiState }) {
  const t = useT();
  const { toggleCallMinimized, toggleMute, hangup } = useCallController();
  const { peerName, phase, muted, mode, note } = call;
  return (
    <SmallWindow
      label={peerName}
      expandLabel={t('call.expand')}
      onExpand={toggleCallMinimized}
      className={styles.window}
    >
      {mode === 'video' && call.remoteStream && (
        <CallPicture stream={call.remoteStream} className={classes(styles.picture, REMOTE_VIDEO_CLASS)} />
      )}
      <div className={styles.line}>
        <Maximize2 size={16} aria-hidden="true" />
        <div className={styles.about}>
          <p className={styles.name}>{peerName}</p>
          <p className={styles.status}>
            <CallStatus call={call} />
          </p>
        </div>
        <MuteButton muted={muted} onToggle={toggleMute} />
        <IconButton
          label={t('call.hangup')}
          variant="danger"
          onClick={() => {
            Haptics.warning();
            hangup();
          }}
        >
          <PhoneOff size={20} />
        </IconButton>
      </div>
      {phase === 'connected' && note && <p className={styles.note}>{note}</p>}
    </SmallWindow>
  );
}
