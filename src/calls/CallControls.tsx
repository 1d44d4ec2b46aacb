import { Mic, MicOff, MonitorUp, MonitorX, Phone, PhoneOff, Video, VideoOff, Volume1, Volume2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { classes } from '../ui';
import styles from './CallControls.module.css';
import type { CallUiState } from './callState';
import { useCallController } from './useCallController';

/**
 * The buttons of a call. While an incoming call rings, these are "Accept" and "Decline". Otherwise they are "End" and the switches for the
 * microphone, loudspeaker, camera and screen sharing.
 */
export function CallControls({ call }: { call: CallUiState }) {
  const t = useT();
  const calls = useCallController();
  const { phase, mode, muted, speakerOn, camOff, isScreenSharing } = call;

  if (phase === 'incoming')
    return (
      <div key="answer" className={styles.answer}>
        <Control label={t('call.reject')} tone="danger" tap="warning" onPress={() => calls.rejectIncoming()}>
          <PhoneOff />
        </Control>
        <Control
          label={t('call.accept')}
          tone="success"
          tap="medium"
          isFirstStop
          onPress={() => void calls.acceptIncoming()}
        >
          {mode === 'video' ? <Video /> : <Phone />}
        </Control>
      </div>
    );

  // Each of the two groups of buttons has its own React key. Otherwise React would reuse the focused "Accept" button as "End", and pressing
  // Enter again would hang up.
  return (
    <div key="controls" className={styles.controls}>
      <div className={styles.switches}>
        <Control label={t(muted ? 'call.unmute' : 'call.mute')} isOn={muted} onPress={calls.toggleMute}>
          {muted ? <MicOff /> : <Mic />}
        </Control>
        <Control
          label={t('call.speaker')}
          name={t(speakerOn ? 'call.speakerOn' : 'call.speakerOff')}
          isOn={speakerOn}
          onPress={calls.toggleSpeaker}
        >
          {speakerOn ? <Volume2 /> : <Volume1 />}
        </Control>
        {mode === 'video' && (
          <Control label={t(camOff ? 'call.camOn' : 'call.camOff')} isOn={camOff} onPress={calls.toggleCam}>
            {camOff ? <VideoOff /> : <Video />}
          </Control>
        )}
        {mode === 'video' && phase === 'connected' && (
          <Control
            label={t(isScreenSharing ? 'stopShare' : 'shareScreen')}
            isOn={isScreenSharing}
            onPress={() => void calls.toggleScreenShare()}
          >
            {isScreenSharing ? <MonitorX /> : <MonitorUp />}
          </Control>
        )}
      </div>
      <Control label={t('call.hangup')} tone="danger" tap="warning" onPress={calls.hangup}>
        <PhoneOff />
      </Control>
    </div>
  );
}

type ControlProps = {
  label: string;
  /** What screen readers say instead of the label, such as "Speaker on", if the label does not tell whether the button is switched on. */
  name?: string;
  isOn?: boolean;
  tone?: 'danger' | 'success';
  tap?: 'light' | 'medium' | 'warning';
  /** The F6 key moves the focus to this button. */
  isFirstStop?: boolean;
  onPress(): void;
  children: ReactNode;
};

export function Control({
  label,
  name,
  isOn = false,
  tone,
  tap = 'light',
  isFirstStop,
  onPress,
  children,
}: ControlProps) {
  return (
    <button
      type="button"
      className={classes(styles.control, tone && styles[tone])}
      aria-label={name}
      data-on={isOn || undefined}
      data-first-stop={isFirstStop}
      onClick={() => {
        Haptics[tap]();
        onPress();
      }}
    >
      <span className={styles.disc}>{children}</span>
      {label}
    </button>
  );
}
