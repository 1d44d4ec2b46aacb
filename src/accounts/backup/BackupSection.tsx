import { CloudUpload, FileLock2 } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { SettingsRow, SettingsSection } from '../../ui';
import { LocalBackupPanel } from './LocalBackupPanel';
import { lastBackupAt } from './lastBackupAt';
import { backupNudgeLevel, durableMessageCount } from './nudgeLevel';

/** The settings row for backups of the chat history, at the gateway or as a file. It also says when it is time for a new backup. */
export function BackupSection() {
  const t = useT();
  const store = useStore();
  const me = useApp((state) => state.myIdentity?.did ?? '');
  const sheets = useApp((state) => state.openSheets);
  const [lastAt, setLastAt] = useState<number>();
  const level = useApp((state) => {
    if (lastAt === undefined) return 'none';
    const friends = state.contacts.filter((contact) => !contact.isAi).length;
    return backupNudgeLevel(lastAt, durableMessageCount(state), friends, Date.now());
  });

  const look = useCallback(() => void lastBackupAt(me).then(setLastAt, () => undefined), [me]);
  // Look up the last backup again when a sheet closes, because the user may have made a backup there.
  useEffect(() => {
    void sheets;
    look();
  }, [look, sheets]);

  function openCloud() {
    Haptics.light();
    openSheet(store, 'cloudBackup', {});
  }

  return (
    <SettingsSection
      id="backup"
      icon={<FileLock2 size={20} />}
      title={t('profile.chatBackup')}
      value={t(level === 'none' ? 'profile.cloudAndLocal' : 'profile.suggestBackup')}
    >
      <SettingsRow
        icon={<CloudUpload size={20} />}
        title={t('backup.cloudTitle')}
        text={t('backup.cloudSubtitle')}
        onPress={openCloud}
      />
      <LocalBackupPanel embedded nudgeLevel={level} onBackupDone={look} />
    </SettingsSection>
  );
}
