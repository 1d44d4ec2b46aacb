/*
 * Draws a call in its small window, with one layout while it rings for the user and another for
 * the other phases. The call's state comes in through `call`, and the user's actions go out
 * through `useCallController`. Both layouts hand `toggleCallMinimized` to `SmallWindow`, whose
 * background button calls it.
 */
import { Maximize2, PhoneOff } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { classes, IconButton } from '../ui';
import { CallControls } from './CallControls';
import { CallPicture } from './CallPicture';
import { CallStatus } from './CallStatus';
import styles from './CallWindow.module.css';
import type { CallUiState } from './callState';
import { MuteButton } from './MuteButton';
import { REMOTE_CALL_VIDEO_CSS_CLASS } from './mediaElements';
import { SmallWindow } from './SmallWindow';
import { useCallController } from './useCallController';

/**
 * Answering moves the phase on from 'incoming', which unmounts the ringing window and drops its
 * state. The outgoing, connecting and connected phases share one mounted window.
 */
export const CallWindow = ({ call }: { call: CallUiState }) =>
  call.phase === 'incoming' ? <RingingWindow call={call} /> : <RunningWindow call={call} />;

/** The small window of a ringing call. It opens in the half of the screen where the user is not typing. */
function RingingWindow({ call }: { call: CallUiState }) {
  const t = useT();
  const { toggleCallMinimized } = useCallController();
  // Measured once, when the window mounts, so it does not jump to the other half if the focus
  // moves while the call rings.
  const [isFieldOnTop] = useState(() => {
    // Whichever element has the focus counts. With a screen height of 800, a top of 300 gives true
    // and adds `styles.below`, while 600 gives false. Without an active element, `top` equals
    // `innerHeight`, which also gives false.
    const { top = innerHeight } = document.activeElement?.getBoundingClientRect() ?? {};
    return top < innerHeight / 2;
  });
  return (
    <SmallWindow
      label={call.peerName}
      expandLabel={t('call.expand')}
      onExpand={toggleCallMinimized}
      className={classes(styles.ringing, isFieldOnTop && styles.below)}
    >
      <div className={styles.line}>
        <div className={styles.about} role="alert">
          <p className={styles.name}>{call.peerName}</p>
          <p className={styles.status}>
            <CallStatus call={call} />
          </p>
          <p className={styles.key}>{t('call.answerByKey')}</p>
        </div>
        <div className={styles.answer}>
          <CallControls call={call} />
        </div>
      </div>
    </SmallWindow>
  );
}

function RunningWindow({ call }: { call: CallUiState }) {
  const t = useT();
  const { toggleCallMinimized, toggleMute, hangup } = useCallController();
  const { peerName, phase, muted, mode, note } = call;
  // The children are siblings of the background button, not inside it, so a click on mute or hang
  // up does not also expand the window. A video call shows no picture until `remoteStream` exists,
  // and a note stays hidden until the call is connected.
  return (
    <SmallWindow
      label={peerName}
      expandLabel={t('call.expand')}
      onExpand={toggleCallMinimized}
      className={styles.window}
    >
      {mode === 'video' && call.remoteStream && (
        <CallPicture stream={call.remoteStream} className={classes(styles.picture, REMOTE_CALL_VIDEO_CSS_CLASS)} />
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
