import type { Feature } from '../../foundation/features';
import { openSheet } from '../../foundation/sheets';
import { getBackupMeta } from '../../messaging/stored/backupMeta';
import { getLastBackupMeta } from './cloudBackupMeta';
import type { backupTexts, transferNudgeTexts, vaultArchiveTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    cloudBackup: Record<never, never>;
    localBackup: Record<never, never>;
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
    localBackup: () => import('./LocalBackupSheet').then((module) => module.LocalBackupSheet),
    vaultArchive: () => import('./VaultArchiveModal').then((module) => module.VaultArchiveModal),
    backupNudge: () => import('./ChatBackupNudgeModal').then((module) => module.ChatBackupNudgeModal),
  },
  meRows: () => import('./meRows').then((module) => module.meRows),
  backup: ({ store }) => ({
    async lastRunAt() {
      const [file, cloud] = [await getBackupMeta(), getLastBackupMeta(store.get().myIdentity?.did ?? '')];
      return Math.max(file?.lastRunAt ?? 0, cloud?.lastBackupAt ?? 0);
    },
    remind: (durableMsgCount) => openSheet(store, 'backupNudge', { durableMsgCount }),
  }),
} satisfies Feature;
