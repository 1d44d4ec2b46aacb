/*
 * Adds a security section to the settings, with one row that opens the device list and another
 * that opens the sheet for syncing with another device.
 */
import { MonitorSmartphone, QrCode, ShieldCheck } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { SettingsRow, SettingsSection } from '../../ui';

export function DevicesSection() {
  const t = useT();
  const store = useStore();
  // The type admits just these two sheets, both of which open with empty data, so one function
  // serves both rows.
  const open = (name: 'deviceList' | 'multiDeviceSync') => {
    Haptics.light();
    openSheet(store, name, {});
  };
  return (
    <SettingsSection
      id="security"
      icon={<ShieldCheck size={20} />}
      title={t('device.section')}
      value={t('device.sectionValue')}
    >
      <SettingsRow
        icon={<MonitorSmartphone size={20} />}
        title={t('device.title')}
        onPress={() => open('deviceList')}
      />
      <SettingsRow icon={<QrCode size={20} />} title={t('device.scanToSync')} onPress={() => open('multiDeviceSync')} />
    </SettingsSection>
  );
}
