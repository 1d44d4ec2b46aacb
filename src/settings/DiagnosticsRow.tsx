/*
 * Renders a settings row that, when pressed, gives light haptic feedback and opens the
 * `diagnostics` sheet through the store, without passing it any data.
 */
import { Activity } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { openSheet } from '../foundation/sheets';
import { SettingsRow } from '../ui';

export function DiagnosticsRow() {
  const t = useT();
  const store = useStore();
  function open() {
    Haptics.light();
    openSheet(store, 'diagnostics', {});
  }
  return <SettingsRow icon={<Activity size={20} />} title={t('diag.title')} onPress={open} />;
}
