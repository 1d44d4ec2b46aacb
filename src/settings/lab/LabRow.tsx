import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { SettingsRow } from '../../ui';

export function LabRow() {
  const t = useT();
  const store = useStore();
  function open() {
    Haptics.light();
    openSheet(store, 'geekLab', {});
  }
  return <SettingsRow title={t('lab.row')} onPress={open} />;
}
