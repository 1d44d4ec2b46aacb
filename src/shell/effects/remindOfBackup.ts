/** Reminds whoever has much to lose of making a backup, once a day at most. */
import { readLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { App, AppState } from '../../foundation/app';
import type { ChatMessage } from '../../foundation/records';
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

export type BackupNudgeLevel = 'none' | 'dot' | 'modal';

export function backupNudgeLevel(
  lastRunAt: number,
  messageCount: number,
  contactCount: number,
  now: number,
): BackupNudgeLevel {
  const hasBackup = lastRunAt > 0;
  const age = hasBackup ? now - lastRunAt : 0;
  if (age >= 30 * DAY_MS || messageCount >= (hasBackup ? 500 : 100) || contactCount >= 50) return 'modal';
  return age >= 7 * DAY_MS || messageCount >= 50 ? 'dot' : 'none';
}

const counted = new WeakMap<readonly ChatMessage[], number>();

function countDurable(messages: readonly ChatMessage[]): number {
  const count = counted.get(messages) ?? messages.filter(({ isSystem, isAi }) => !isSystem && !isAi).length;
  counted.set(messages, count);
  return count;
}

/** What people wrote to one another, and not what the app or its assistant said. */
export const durableMessageCount = ({ conversations }: Pick<AppState, 'conversations'>): number =>
  Object.entries(conversations)
    .filter(([did]) => !did.startsWith('did:quor:agent:'))
    .reduce((sum, [, messages]) => sum + countDurable(messages), 0);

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
