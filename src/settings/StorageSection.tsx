/*
 * Places the storage panel in a collapsible-style settings section of its own, taking its heading
 * and introduction from the `profile` texts and its value from `storage`.
 */
import { HardDrive } from 'lucide-react';
import { useT } from '../foundation/LocaleProvider';
import { SettingsSection } from '../ui';
import { StoragePanel } from './StoragePanel';

export function StorageSection() {
  const t = useT();
  return (
    <SettingsSection
      id="storage"
      icon={<HardDrive size={20} />}
      title={t('profile.storageData')}
      value={t('storage.clearCache')}
      intro={t('profile.storageIntro')}
    >
      <StoragePanel />
    </SettingsSection>
  );
}
