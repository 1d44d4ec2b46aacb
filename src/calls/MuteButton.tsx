import { Mic, MicOff } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from '../ui';

/** Wherever a call or meeting goes on without its own screen: nobody has to look for that before they cough. */
export function MuteButton({ muted, onToggle }: { muted: boolean; onToggle(): void }) {
  const t = useT();
  return (
    <IconButton
      label={t(muted ? 'call.unmute' : 'call.mute')}
      variant={muted ? 'primary' : 'filled'}
      onClick={() => {
        Haptics.light();
        onToggle();
      }}
    >
      {muted ? <MicOff size={20} /> : <Mic size={20} />}
    </IconButton>
  );
}
