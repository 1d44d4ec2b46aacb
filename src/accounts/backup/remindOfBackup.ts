/** Reminds whoever has much to lose of making a backup, once a day at most. */
import { readLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { App } from '../../foundation/app';
import { openSheet, type SheetName } from '../../foundation/sheets';
import { watch } from '../../foundation/watch';
import { lastBackupAt } from './lastBackupAt';
import { backupNudgeLevel, durableMessageCount } from './nudgeLevel';

const REMINDED_KEY: LocalKey = 'halvex_backup_nudge_dismissed_at';
const DAY_MS = 86_400_000;
const MAKING_ONE: ReadonlySet<SheetName> = new Set(['cloudBackup', 'vaultArchive']);

export function remindOfBackup({ store }: Pick<App, 'store'>, now = Date.now, lastRunAt = lastBackupAt): () => void {
  const isSnoozed = () => now() - Number(readLocal(REMINDED_KEY) ?? Number.NaN) < DAY_MS;
  let isOver = false;

  function remind(durableMsgCount: number) {
    // Not somebody who is about to make one.
    const { openSheets, activeTab, settingsSection } = store.get();
    const isThere = activeTab === 'profile' && (settingsSection === 'backup' || settingsSection === 'account');
    if (!isThere && !openSheets.some(({ name }) => MAKING_ONE.has(name)))
      openSheet(store, 'backupNudge', { durableMsgCount });
  }

  async function look(messageCount: number) {
    if (isSnoozed()) return;
    const last = await lastRunAt(store.get().myIdentity?.did ?? '');
    const contactCount = store.get().contacts.filter((contact) => !contact.isAi).length;
    if (isOver || isSnoozed() || backupNudgeLevel(last, messageCount, contactCount, now()) !== 'modal') return;
    // Whatever the answer is: the next message must not ask again.
    writeLocal(REMINDED_KEY, String(now()));
    remind(messageCount);
  }
  const stop = watch(store, durableMessageCount, (count) => void look(count).catch(() => undefined));
  return () => {
    isOver = true;
    stop();
  };
}
