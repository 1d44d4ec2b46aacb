import { History } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { Button, EmptyState } from '../../ui';
import { createCloudBackupService } from './cloudBackupService';

/**
 * The content of an empty chat after signing in. Signing in brings no old messages, so this offers to restore the cloud backup, or says
 * where the messages are.
 */
export function FormerChats() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  /** Whether the gateway has a backup of this account. Undefined until it has answered. */
  const [hasBackup, setHasBackup] = useState<boolean>();
  useEffect(() => {
    createCloudBackupService({ store, services })
      .hasBackup()
      .then(setHasBackup, () => setHasBackup(false));
  }, [store, services]);

  const isKnown = hasBackup !== undefined;
  return (
    <EmptyState
      icon={<History size={28} />}
      title={t('backup.formerTitle')}
      text={isKnown && t(hasBackup ? 'backup.formerInCloud' : 'backup.formerElsewhere')}
    >
      {hasBackup && (
        <Button variant="primary" onClick={() => openSheet(store, 'cloudBackup', { tab: 'restore' })}>
          {t('backup.formerRestore')}
        </Button>
      )}
      {hasBackup === false && (
        <Button onClick={() => openSheet(store, 'faceToFace', { isNewDevice: true })}>{t('backup.formerScan')}</Button>
      )}
    </EmptyState>
  );
}
