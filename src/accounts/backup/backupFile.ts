/** Backup files of the chat history. The crypto worker encrypts them with a password that the user chooses. */
import { isRequestError } from '../../crypto/CryptoError';
import type { Services, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { saveFile } from '../../foundation/saveFile';
import { type BackupMeta, noteOtherFile, setBackupMeta } from '../../messaging/stored/backupMeta';
import { buildBackupPayload, countMessages } from '../../messaging/stored/backupStore';
import { type Added, applyRestoredHistory, type RestoreApp } from './applyRestoredHistory';
import { historyFile } from './historyPieces';
import { letDraw } from './letDraw';
import { openObject } from './openObject';
import { readHistoryFile } from './readHistory';
import { snoozeBackupReminder } from './snoozeBackupReminder';
import { textBlob } from './textBlob';
import { whileSignedIn } from './whileSignedIn';

export type FileApp = { store: Store; services: RestoreApp['services'] & Pick<Services, 'session'> };
export type OpenedBackup = Added | 'no backup' | 'wrong password' | 'another account';

/** Encrypts the chat history with the password. Fails if no account is open. */
export async function sealHistory(app: FileApp, password: string, options?: Parameters<typeof buildBackupPayload>[3]) {
  const { session } = app.services;
  const me = app.store.get().myIdentity;
  if (!session || !me) throw new Error('Not ready');
  const payload = await buildBackupPayload(app, me.did, me.nickname, options);
  return session.crypto.createBackup(password, await historyFile(payload), countMessages(payload.conversations));
}

/** Saves a backup of the chat history as a file. Returns null if the user cancelled that. */
export async function exportBackup(app: FileApp, password: string): Promise<BackupMeta | null> {
  const checkAccount = whileSignedIn(app);
  const backup = await sealHistory(app, password);
  const did = app.store.get().myIdentity?.did ?? '';
  const name = `halvex-backup-${did.slice(-8)}-${Date.now()}.json`;
  const sizeBytes = JSON.stringify({ ...backup, ciphertext: '' }).length + backup.ciphertext.length;
  await letDraw();
  // Insert the encrypted text as it is, because JSON.stringify would search all of it for quotation marks to escape.
  const [before, after] = JSON.stringify({ ...backup, ciphertext: '' }, null, 2).split('""') as [string, string];
  const file = new Blob([before, '"', await textBlob(backup.ciphertext), '"', after]);
  if (!(await saveFile(name, 'application/json', file))) return null;
  checkAccount();
  const meta = { lastRunAt: Date.now(), itemCount: backup.item_count, sizeBytes };
  // The backup itself is saved, so it is no error if the disk is too full to note its date.
  await setBackupMeta(meta).catch(() => undefined);
  snoozeBackupReminder();
  return meta;
}

/** Notes that the user saved the chats in an archive file or a transfer file. */
export async function noteArchive(): Promise<void> {
  await noteOtherFile(Date.now()).catch(() => undefined);
  snoozeBackupReminder();
}

/** Restores a file that `sealHistory` encrypted. With `ownOnly`, the backup of another account is refused. */
export async function restoreBackup(
  app: FileApp,
  password: string,
  file: Blob,
  { ownOnly = true } = {},
): Promise<OpenedBackup> {
  const checkAccount = whileSignedIn(app);
  const { session } = app.services;
  if (!session) throw new Error('Not ready');
  const backup = await openObject(file, 'ciphertext');
  if (typeof backup?.fields.salt !== 'string' || !('item_count' in backup.fields)) return 'no backup';
  const opened = await session.crypto.openBackup(password, file).catch((error) => {
    // If the crypto worker stopped or timed out, report that error and not a wrong password.
    if (!isRequestError(error)) throw error;
    return null;
  });
  checkAccount();
  const history = opened && (await readHistoryFile(opened));
  if (!history) return 'wrong password';
  if (ownOnly && history.did && history.did !== normalizeDid(app.store.get().myIdentity?.did ?? ''))
    return 'another account';
  return applyRestoredHistory(app, history);
}
