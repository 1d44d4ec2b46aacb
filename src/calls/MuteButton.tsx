import { Mic, MicOff } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useApp } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from '../ui';
import styles from './MuteButton.module.css';

type Props = { muted: boolean; onToggle(): void };

/** Mutes the user in a call or meeting that is in its small window, so that they need not open it first. */
export function MuteButton({ muted, onToggle, hint }: Props & { hint?: string }) {
  const t = useT();
  return (
    <IconButton
      label={[t(muted ? 'call.unmute' : 'call.mute'), hint].filter(Boolean).join(' · ')}
      variant={muted ? 'primary' : 'filled'}
      className={hint && styles.heard}
      onClick={() => {
        Haptics.light();
        onToggle();
      }}
    >
      {muted ? <MicOff size={20} /> : <Mic size={20} />}
    </IconButton>
  );
}

/** The mute button of a meeting. If the user is muted in the meeting, but heard in a call at the same time, the button shows a warning. */
export const MeetingMuteButton = (props: Props) => <MuteButton {...props} hint={useHeardInCall(props.muted)} />;

/** A warning if the user is muted in the meeting, but heard in a call. Otherwise undefined. */
export function useHeardInCall(isMuted: boolean): string | undefined {
  const t = useT();
  const isHeard = useApp(({ callUi }) => Boolean(callUi?.localStream) && !callUi?.muted);
  return isMuted && isHeard ? t('call.hearsYou') : undefined;
}
