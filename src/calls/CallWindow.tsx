import { Maximize2, Mic, MicOff, PhoneOff } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { classes, IconButton } from '../ui';
import { CallPicture } from './CallPicture';
import { CallStatus } from './CallStatus';
import styles from './CallWindow.module.css';
import type { CallUiState } from './callState';
import { REMOTE_VIDEO_CLASS } from './mediaElements';
import { useCallController } from './useCallController';

/** The call beside the chats, which stay in use. */
export function CallWindow({ call }: { call: CallUiState }) {
  const t = useT();
  const { toggleCallMinimized, toggleMute, hangup } = useCallController();
  const { peerName, phase, muted, mode, note } = call;
  return (
    <section className={styles.window} aria-label={peerName}>
      {/* All of it that is no other button. */}
      <button type="button" className={styles.ground} aria-label={t('call.expand')} onClick={toggleCallMinimized} />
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
        <IconButton
          label={t(muted ? 'call.unmute' : 'call.mute')}
          variant={muted ? 'primary' : 'filled'}
          onClick={() => {
            Haptics.light();
            toggleMute();
          }}
        >
          {muted ? <MicOff size={20} /> : <Mic size={20} />}
        </IconButton>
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
    </section>
  );
}
