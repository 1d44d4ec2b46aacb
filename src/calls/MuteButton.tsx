import { Mic, MicOff } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useApp } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from '../ui';
import styles from './MuteButton.module.css';

type Props = { muted: boolean; onToggle(): void };

/** Wherever a call or meeting goes on without its own screen: nobody has to look for that before they cough. */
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

/** Says so when a muted meeting is not all: a call beside it hears the user. */
export const MeetingMuteButton = (props: Props) => <MuteButton {...props} hint={useHeardInCall(props.muted)} />;

/** What a muted meeting has to say while a call hears the user; otherwise nothing. */
export function useHeardInCall(isMuted: boolean): string | undefined {
  const t = useT();
  const isHeard = useApp(({ callUi }) => Boolean(callUi?.localStream) && !callUi?.muted);
  return isMuted && isHeard ? t('call.hearsYou') : undefined;
}
