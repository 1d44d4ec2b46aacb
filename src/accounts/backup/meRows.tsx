import { CloudUpload, FileLock2 } from 'lucide-react';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { SettingsRow } from '../../ui';

function CloudBackupRow() {
  const t = useT();
  const store = useStore();
  return (
    <SettingsRow
      icon={<CloudUpload size={20} />}
      title={t('backup.cloudTitle')}
      text={t('backup.cloudSubtitle')}
      onPress={() => openSheet(store, 'cloudBackup', {})}
    />
  );
}

function LocalBackupRow() {
  const t = useT();
  const store = useStore();
  return (
    <SettingsRow
      icon={<FileLock2 size={20} />}
      title={t('backup.title')}
      onPress={() => openSheet(store, 'localBackup', {})}
    />
  );
}

export const meRows = { cloudBackup: CloudBackupRow, localBackup: LocalBackupRow };
