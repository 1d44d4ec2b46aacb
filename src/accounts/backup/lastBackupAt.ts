import type { Did } from '../../foundation/records';
import { lastFileAt } from '../../messaging/stored/backupMeta';
import { getLastBackupMeta } from './cloudBackupMeta';

/** The time of the last backup, as a file or at the gateway. 0 if there is none. */
export async function lastBackupAt(me: Did): Promise<number> {
  return Math.max(await lastFileAt(), getLastBackupMeta(me)?.lastBackupAt ?? 0);
}
