/*
 * An icon button that gives a light haptic tap and then opens the nearfield sheet through the
 * store.
 */
import { Nfc } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { IconButton } from '../../ui';

export function NearfieldButton() {
  const t = useT();
  const store = useStore();
  return (
    <IconButton
      label={t('friendSheets.nearfield')}
      onClick={() => {
        Haptics.light();
        // The sheet needs no data from its opener, hence the empty object.
        openSheet(store, 'nearfield', {});
      }}
    >
      <Nfc size={22} />
    </IconButton>
  );
}
