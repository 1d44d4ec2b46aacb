/*
 * Draws an icon button that, when pressed, gives a light haptic tap and asks the store to open the
 * `newChannel` sheet with an empty set of parameters.
 */
import { Megaphone } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { IconButton } from '../../ui';

export function NewChannelButton() {
  const t = useT();
  const store = useStore();
  return (
    <IconButton
      label={t('channel.createTitle')}
      onClick={() => {
        Haptics.light();
        openSheet(store, 'newChannel', {});
      }}
    >
      <Megaphone size={22} />
    </IconButton>
  );
}
