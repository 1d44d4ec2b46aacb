import type { Feature } from '../../foundation/features';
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
  life: () => import('./remindOfBackup').then((module) => (app) => ({ start: () => [module.remindOfBackup(app)] })),
} satisfies Feature;
