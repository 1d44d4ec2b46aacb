/** Reminds users to make a backup if they have many messages or contacts, or if their last backup is a month old. */
import { readLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { AppState, Services, Store } from '../../foundation/app';
import { openSheet, type SheetName } from '../../foundation/sheets';
import { watch } from '../../foundation/watch';
import { lastBackupAt } from './lastBackupAt';
import { backupNudgeLevel, durableMessageCount } from './nudgeLevel';

const LAST_BACKUP_REMINDER_STORAGE_KEY: LocalKey = 'halvex_backup_nudge_dismissed_at';
const DAY_MS = 86_400_000;
const BACKUP_SHEETS: ReadonlySet<SheetName> = new Set(['cloudBackup', 'vaultArchive']);

type Deps = { store: Store; services: Pick<Services, 'mayInterrupt'> };

export function remindOfBackup({ store, services }: Deps, now = Date.now, lastRunAt = lastBackupAt): () => void {
  const isSnoozed = () => now() - Number(readLocal(LAST_BACKUP_REMINDER_STORAGE_KEY) ?? Number.NaN) < DAY_MS;
  let isOver = false;

  function remind() {
    // Show no reminder while the user is in the settings for backups or the account, or has a sheet about backups open.
    const { openSheets, activeTab, settingsSection } = store.get();
    const isThere = activeTab === 'profile' && (settingsSection === 'backup' || settingsSection === 'account');
    if (!isThere && !openSheets.some(({ name }) => BACKUP_SHEETS.has(name))) openSheet(store, 'backupNudge', {});
  }

  async function look(messageCount: number) {
    if (isSnoozed()) return;
    const last = await lastRunAt(store.get().myIdentity?.did ?? '');
    const contactCount = store.get().contacts.filter((contact) => !contact.isAi).length;
    if (
      isOver ||
      isSnoozed() ||
      !services.mayInterrupt() ||
      backupNudgeLevel(last, messageCount, contactCount, now()) !== 'modal'
    )
      return;
    // Note the time before the backup reminder opens. Otherwise the next message would open another one.
    writeLocal(LAST_BACKUP_REMINDER_STORAGE_KEY, String(now()));
    remind();
  }
  // The number of messages on this device. Null while a conversation is open: a reminder to make a backup would interrupt the user's typing.
  const countAtRest = (state: Readonly<AppState>) => (state.inThread ? null : durableMessageCount(state));
  const stop = watch(store, countAtRest, (count) => void (count !== null && look(count).catch(() => undefined)));
  return () => {
    isOver = true;
    stop();
  };
}
