import type { Feature } from '../../foundation/features';
import { openSheet, type SheetName } from '../../foundation/sheets';
import { lastBackupAt } from './lastBackupAt';
import type { backupTexts, transferNudgeTexts, vaultArchiveTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    cloudBackup: Record<never, never>;
    vaultArchive: Record<never, never>;
    backupNudge: { durableMsgCount: number };
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    backup: typeof backupTexts;
    vaultArchive: typeof vaultArchiveTexts;
    transferNudge: typeof transferNudgeTexts;
  }
}

const MAKING_ONE: ReadonlySet<SheetName> = new Set(['cloudBackup', 'vaultArchive']);

/** The history, kept where a lost phone does not take it along. */
export const backup = {
  texts: async () => {
    const {
      backupTexts: backup,
      transferNudgeTexts: transferNudge,
      vaultArchiveTexts: vaultArchive,
    } = await import('./texts');
    return { backup, transferNudge, vaultArchive };
  },
  sheets: {
    cloudBackup: () => import('./CloudBackupSheet').then((module) => module.CloudBackupSheet),
    vaultArchive: () => import('./VaultArchiveModal').then((module) => module.VaultArchiveModal),
    backupNudge: () => import('./ChatBackupNudgeModal').then((module) => module.ChatBackupNudgeModal),
  },
  meRows: () => import('./BackupSection').then(({ BackupSection }) => ({ security: { backup: BackupSection } })),
  backup: ({ store }) => ({
    lastRunAt: () => lastBackupAt(store.get().myIdentity?.did ?? ''),
    remind(durableMsgCount) {
      // Not to somebody who is about to make one.
      const { openSheets, activeTab, settingsSection } = store.get();
      const isThere = activeTab === 'profile' && (settingsSection === 'backup' || settingsSection === 'account');
      if (!isThere && !openSheets.some(({ name }) => MAKING_ONE.has(name)))
        openSheet(store, 'backupNudge', { durableMsgCount });
    },
  }),
} satisfies Feature;
