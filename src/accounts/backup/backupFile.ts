/** Backups that leave the device as files: sealed by the crypto worker with a password of the user's. */
import { isAnswer } from '../../crypto/CryptoError';
import type { Services, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { saveFile } from '../../foundation/saveFile';
import { type BackupMeta, noteOtherFile, setBackupMeta } from '../../messaging/stored/backupMeta';
import { buildBackupPayload, countMessages } from '../../messaging/stored/backupStore';
import { type Added, applyRestoredHistory, type RestoreApp } from './applyRestoredHistory';
import { historyFile } from './historyPieces';
import { letDraw } from './letDraw';
import { noteBackup } from './noteBackup';
import { openObject } from './openObject';
import { readHistoryFile } from './readHistory';
import { textBlob } from './textBlob';
import { whileSignedIn } from './whileSignedIn';

export type FileApp = { store: Store; services: RestoreApp['services'] & Pick<Services, 'session'> };
export type OpenedBackup = Added | 'no backup' | 'wrong password' | 'another account';

/** Seals the history. Whoever has no session yet has nothing to save. */
export async function sealHistory(app: FileApp, password: string, options?: Parameters<typeof buildBackupPayload>[3]) {
  const { session } = app.services;
  const me = app.store.get().myIdentity;
  if (!session || !me) throw new Error('Not ready');
  const payload = await buildBackupPayload(app, me.did, me.nickname, options);
  return session.crypto.createBackup(password, await historyFile(payload), countMessages(payload.conversations));
}

/** Null when the user did not save the file after all. */
export async function exportBackup(app: FileApp, password: string): Promise<BackupMeta | null> {
  const checkAccount = whileSignedIn(app);
  const backup = await sealHistory(app, password);
  const did = app.store.get().myIdentity?.did ?? '';
  const name = `halvex-backup-${did.slice(-8)}-${Date.now()}.json`;
  const sizeBytes = JSON.stringify({ ...backup, ciphertext: '' }).length + backup.ciphertext.length;
  await letDraw();
  // The sealed text is what it is: nobody has to look for quotes in it.
  const [before, after] = JSON.stringify({ ...backup, ciphertext: '' }, null, 2).split('""') as [string, string];
  const file = new Blob([before, '"', await textBlob(backup.ciphertext), '"', after]);
  if (!(await saveFile(name, 'application/json', file))) return null;
  checkAccount();
  const meta = { lastRunAt: Date.now(), itemCount: backup.item_count, sizeBytes };
  // The file is safe, even where there is no room to note that.
  await setBackupMeta(meta).catch(() => undefined);
  noteBackup();
  return meta;
}

/** The history lies in a file that is no chat backup. */
export async function noteArchive(): Promise<void> {
  await noteOtherFile(Date.now()).catch(() => undefined);
  noteBackup();
}

/** Reads what `sealHistory` made. Nothing is written unless it opens, and is this account's where `ownOnly` asks for that. */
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
    // The worker may have ended, or taken too long: that says nothing of the password.
    if (!isAnswer(error)) throw error;
    return null;
  });
  checkAccount();
  const history = opened && (await readHistoryFile(opened));
  if (!history) return 'wrong password';
  if (ownOnly && history.did && history.did !== normalizeDid(app.store.get().myIdentity?.did ?? ''))
    return 'another account';
  return applyRestoredHistory(app, history);
}
