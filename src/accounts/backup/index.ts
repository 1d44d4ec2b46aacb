import type { Feature } from '../../foundation/features';
import { lazyScreen } from '../../ui';
import type { backupTexts, transferNudgeTexts, vaultArchiveTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    cloudBackup: { tab?: 'restore' };
    vaultArchive: Record<never, never>;
    backupNudge: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    backup: typeof backupTexts;
    vaultArchive: typeof vaultArchiveTexts;
    transferNudge: typeof transferNudgeTexts;
  }
}

const FormerChats = lazyScreen(() => import('./FormerChats').then((module) => module.FormerChats));

/** Backups of the chat history, at the gateway or as files, and the reminder to make one. */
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
  thread: () => ({ FormerChats }),
  meRows: () => import('./BackupSection').then(({ BackupSection }) => ({ security: { backup: BackupSection } })),
  life: () => import('./remindOfBackup').then((module) => (app) => ({ start: () => [module.remindOfBackup(app)] })),
} satisfies Feature;
