import { kv as appKv, type Kv } from '../../device/kv';
import { readFields, readNumber, readTime } from '../../foundation/readers';

/** The time and size of the last chat backup that was saved as a file. */
export type BackupMeta = { lastRunAt: number; itemCount: number; sizeBytes: number };

export async function getBackupMeta(kv: Pick<Kv, 'get'> = appKv): Promise<BackupMeta | null> {
  const stored = readFields(await kv.get('halvex_backup_meta_v1'));
  const lastRunAt = readTime(stored?.lastRunAt);
  if (!stored || lastRunAt === undefined) return null;
  return { lastRunAt, itemCount: readNumber(stored.itemCount) ?? 0, sizeBytes: readNumber(stored.sizeBytes) ?? 0 };
}

export const setBackupMeta = (meta: BackupMeta, kv: Pick<Kv, 'update'> = appKv): Promise<unknown> =>
  kv.update('halvex_backup_meta_v1', (stored) => ({ ...readFields(stored), ...meta }));

/** Notes when the user last saved the chats in an archive file or a transfer file. */
export const noteOtherFile = (otherFileAt: number, kv: Pick<Kv, 'update'> = appKv): Promise<unknown> =>
  kv.update('halvex_backup_meta_v1', (stored) => ({ ...readFields(stored), otherFileAt }));

/** When the user last saved the chats in a backup file, an archive file or a transfer file. 0 if never. */
export async function lastFileAt(kv: Pick<Kv, 'get'> = appKv): Promise<number> {
  const stored = readFields(await kv.get('halvex_backup_meta_v1'));
  return Math.max(readTime(stored?.lastRunAt) ?? 0, readTime(stored?.otherFileAt) ?? 0);
}
