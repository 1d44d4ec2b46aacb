import { kv as appKv, type Kv } from '../../device/kv';
import { readFields, readNumber } from '../../foundation/readers';

/** The last backup that was saved as a file. */
export type BackupMeta = { lastRunAt: number; itemCount: number; sizeBytes: number };

export async function getBackupMeta(kv: Pick<Kv, 'get'> = appKv): Promise<BackupMeta | null> {
  const stored = readFields(await kv.get('halvex_backup_meta_v1'));
  const lastRunAt = readNumber(stored?.lastRunAt);
  if (!stored || lastRunAt === undefined) return null;
  return { lastRunAt, itemCount: readNumber(stored.itemCount) ?? 0, sizeBytes: readNumber(stored.sizeBytes) ?? 0 };
}

export const setBackupMeta = (meta: BackupMeta, kv: Pick<Kv, 'put'> = appKv): Promise<void> =>
  kv.put('halvex_backup_meta_v1', meta);
