/** Decides how strongly to remind the user of a backup, by the age of the last one and the number of messages and contacts. */
import type { AppState } from '../../foundation/app';
import { isAgentDid } from '../../foundation/did';
import type { ChatMessage } from '../../foundation/records';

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
  const count =
    counted.get(messages) ??
    messages.filter(({ isSystem, canSyncGroup, senderDid }) => !isSystem && !canSyncGroup && !isAgentDid(senderDid))
      .length;
  counted.set(messages, count);
  return count;
}

/** Counts messages between people. Leaves out notices, chats with the assistant, and messages that cannot be decrypted yet. */
export const durableMessageCount = ({ conversations }: Pick<AppState, 'conversations'>): number =>
  Object.entries(conversations)
    .filter(([did]) => !isAgentDid(did))
    .reduce((sum, [, messages]) => sum + countDurable(messages), 0);
