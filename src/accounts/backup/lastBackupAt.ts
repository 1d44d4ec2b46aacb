import type { Did } from '../../foundation/records';
import { lastFileAt } from '../../messaging/stored/backupMeta';
import { getLastBackupMeta } from './cloudBackupMeta';

/** When the history was last saved, as a file or at the gateway. 0 for never. */
export async function lastBackupAt(me: Did): Promise<number> {
  return Math.max(await lastFileAt(), getLastBackupMeta(me)?.lastBackupAt ?? 0);
}
