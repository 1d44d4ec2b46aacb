import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet } from '../../ui';
import { LocalBackupPanel } from './LocalBackupPanel';

/** The panel by itself. */
export function LocalBackupSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <BottomSheet title={t('backup.title')} onClose={onClose}>
      <LocalBackupPanel embedded />
    </BottomSheet>
  );
}
