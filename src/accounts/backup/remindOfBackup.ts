/** Reminds whoever has much to lose of making a backup, once a day at most. */
import { readLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { AppState, Services, Store } from '../../foundation/app';
import { openSheet, type SheetName } from '../../foundation/sheets';
import { watch } from '../../foundation/watch';
import { lastBackupAt } from './lastBackupAt';
import { backupNudgeLevel, durableMessageCount } from './nudgeLevel';

const REMINDED_KEY: LocalKey = 'halvex_backup_nudge_dismissed_at';
const DAY_MS = 86_400_000;
const MAKING_ONE: ReadonlySet<SheetName> = new Set(['cloudBackup', 'vaultArchive']);

type Deps = { store: Store; services: Pick<Services, 'mayInterrupt'> };

export function remindOfBackup({ store, services }: Deps, now = Date.now, lastRunAt = lastBackupAt): () => void {
  const isSnoozed = () => now() - Number(readLocal(REMINDED_KEY) ?? Number.NaN) < DAY_MS;
  let isOver = false;

  function remind() {
    // Not somebody who is about to make one.
    const { openSheets, activeTab, settingsSection } = store.get();
    const isThere = activeTab === 'profile' && (settingsSection === 'backup' || settingsSection === 'account');
    if (!isThere && !openSheets.some(({ name }) => MAKING_ONE.has(name))) openSheet(store, 'backupNudge', {});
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
    // Whatever the answer is: the next message must not ask again.
    writeLocal(REMINDED_KEY, String(now()));
    remind();
  }
  // Again when the user comes back from a conversation, where it would have come between them and the next word.
  const countAtRest = (state: Readonly<AppState>) => (state.inThread ? null : durableMessageCount(state));
  const stop = watch(store, countAtRest, (count) => void (count !== null && look(count).catch(() => undefined)));
  return () => {
    isOver = true;
    stop();
  };
}
