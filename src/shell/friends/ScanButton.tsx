/*
 * An icon button that gives a light haptic tap and then opens the QR scanner sheet through the
 * store.
 */
import { ScanLine } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { IconButton } from '../../ui';

export function ScanButton() {
  const t = useT();
  const store = useStore();
  return (
    <IconButton
      label={t('scanner.title')}
      onClick={() => {
        Haptics.light();
        // The scanner needs no data from its opener, hence the empty object.
        openSheet(store, 'scanner', {});
      }}
    >
      <ScanLine size={22} />
    </IconButton>
  );
}
