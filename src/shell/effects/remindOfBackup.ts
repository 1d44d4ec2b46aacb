/** Reminds whoever has much to lose of making a backup, once a day at most. */
import { backupNudgeLevel, durableMessageCount } from '../../accounts/backup/nudgeLevel';
import { readLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { App } from '../../foundation/app';
import { watch } from './watch';

declare module '../../foundation/features' {
  interface Rooms {
    /** Filled by the feature that makes backups. Without one, nobody is reminded. */
    backup: {
      /** When the last one was made; 0 for never. */
      lastRunAt?(): Promise<number>;
      remind?(messageCount: number): void;
    };
  }
}

const REMINDED_KEY: LocalKey = 'halvex_backup_nudge_dismissed_at';
const DAY_MS = 86_400_000;

export function remindOfBackup({ store, services }: App, now = Date.now): () => void {
  const { lastRunAt, remind } = services.features.backup;
  if (!lastRunAt || !remind) return () => {};
  const isSnoozed = () => now() - Number(readLocal(REMINDED_KEY) ?? Number.NaN) < DAY_MS;
  let isOver = false;

  async function look(messageCount: number) {
    if (isSnoozed()) return;
    const last = await lastRunAt!();
    const contactCount = store.get().contacts.filter((contact) => !contact.isAi).length;
    if (isOver || isSnoozed() || backupNudgeLevel(last, messageCount, contactCount, now()) !== 'modal') return;
    // Whatever the answer is: the next message must not ask again.
    writeLocal(REMINDED_KEY, String(now()));
    remind!(messageCount);
  }
  const stop = watch(store, durableMessageCount, (count) => void look(count).catch(() => undefined));
  return () => {
    isOver = true;
    stop();
  };
}
