import type { Did } from '../../foundation/records';
import { getBackupMeta } from '../../messaging/stored/backupMeta';
import { getLastBackupMeta } from './cloudBackupMeta';

/** When the history was last saved, as a file or at the gateway. 0 for never. */
export async function lastBackupAt(me: Did): Promise<number> {
  const file = await getBackupMeta();
  return Math.max(file?.lastRunAt ?? 0, getLastBackupMeta(me)?.lastBackupAt ?? 0);
}
