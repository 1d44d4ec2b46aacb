/** Notes the last backup that this device uploaded to the gateway. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { sameDid } from '../../foundation/did';
import { readDid, readFields, readNumber, readText, readTime } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

const LAST_CLOUD_BACKUP_STORAGE_KEY: LocalKey = 'halvex_cloud_backup_meta_v1';

export type CloudBackupMeta = {
  /**
   * The account that was backed up. The data about its last backup stay on the device after signing out, and are not shown to other accounts.
   */
  did: Did;
  lastBackupAt: number;
  messageCount: number;
  blobCid?: string;
  sizeBytes: number;
};

export function getLastBackupMeta(me: Did): CloudBackupMeta | null {
  const stored = readFields(readLocalJson(LAST_CLOUD_BACKUP_STORAGE_KEY));
  const did = readDid(stored?.did) ?? '';
  if (!stored || !sameDid(did, me)) return null;
  return {
    did,
    lastBackupAt: readTime(stored.lastBackupAt) ?? 0,
    messageCount: readNumber(stored.messageCount) ?? 0,
    blobCid: readText(stored.blobCid),
    sizeBytes: readNumber(stored.sizeBytes) ?? 0,
  };
}

export const saveLastBackupMeta = (meta: CloudBackupMeta): void =>
  void writeLocalJson(LAST_CLOUD_BACKUP_STORAGE_KEY, meta);
