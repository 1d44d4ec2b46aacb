import { Archive } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, SegmentedControl, SheetTitle } from '../../ui';
import { ArchiveExport } from './ArchiveExport';
import { ArchiveImport } from './ArchiveImport';
import styles from './backup.module.css';

/**
 * Exports the whole history as an encrypted file, or imports one. Both forms stay mounted, so that switching between them loses nothing
 * that was typed.
 */
export function VaultArchiveModal({ onClose }: { onClose(): void }) {
  const t = useT();
  const [tab, setTab] = useState<'export' | 'import'>('export');
  const title = <SheetTitle icon={<Archive size={20} aria-hidden="true" />}>{t('vaultArchive.title')}</SheetTitle>;
  return (
    <BottomSheet title={title} onClose={onClose}>
      <div className={styles.form}>
        <SegmentedControl
          label={t('vaultArchive.title')}
          options={[
            { value: 'export', label: t('vaultArchive.tabExport') },
            { value: 'import', label: t('vaultArchive.tabImport') },
          ]}
          value={tab}
          onChange={(next) => {
            Haptics.light();
            setTab(next);
          }}
        />
        <div hidden={tab !== 'export'}>
          <ArchiveExport />
        </div>
        <div hidden={tab !== 'import'}>
          <ArchiveImport />
        </div>
      </div>
    </BottomSheet>
  );
}
