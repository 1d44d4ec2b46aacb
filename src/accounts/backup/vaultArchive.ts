/** The archive file: an encrypted chat history with a readable summary, and a hash that shows whether the file is damaged. */
import { sha256HexAsync } from '../../foundation/bytes';
import { type Fields, parseFields, readFields, readNumber } from '../../foundation/readers';
import { saveFile } from '../../foundation/saveFile';
import { countMessages, loadHistory } from '../../messaging/stored/backupStore';
import { type FileApp, noteArchive, restoreBackup, sealHistory } from './backupFile';
import { textBlob } from './textBlob';

export type VaultArchiveStats = { contactsCount: number; conversationsCount: number; messagesCount: number };

export async function inspectLocalStats(app: FileApp): Promise<VaultArchiveStats> {
  const { contacts, conversations } = await loadHistory(app);
  return {
    contactsCount: contacts.length,
    conversationsCount: Object.keys(conversations).length,
    messagesCount: countMessages(conversations),
  };
}

/** Saves the chat history as an archive file. Returns false if the user cancelled that. */
export async function exportVault(app: FileApp, passphrase: string): Promise<boolean> {
  const stats = await inspectLocalStats(app);
  const encryptedPayload = await sealHistory(app, passphrase, { includeVerified: true });
  const archive = {
    format: 'QuorVault',
    version: 1,
    exportedAt: Date.now(),
    deviceHint: (globalThis.navigator?.userAgent || 'Halvex Sovereign Node').slice(0, 80),
    stats,
    encryptedPayload,
    checksumSha256: await sha256HexAsync(JSON.stringify(encryptedPayload)),
  };
  const day = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  const name = `Halvex_${app.store.get().myIdentity?.nickname || 'Vault'}_${day}.hvvault`;
  const isSaved = await saveFile(name, 'application/json', await textBlob(JSON.stringify(archive, null, 2)));
  if (isSaved) await noteArchive();
  return isSaved;
}

export type VaultArchiveInspection = {
  isQuorVault: boolean;
  /**
   * How many contacts, conversations and messages the archive contains, according to its readable summary. The hash does not protect this
   * summary.
   */
  stats?: VaultArchiveStats;
  checksumValid: boolean;
  payloadToDecrypt: string;
};

const readStats = (value: unknown): VaultArchiveStats | undefined => {
  const fields: Fields = readFields(value) ?? {};
  const [contactsCount, conversationsCount, messagesCount] = [
    readNumber(fields.contactsCount),
    readNumber(fields.conversationsCount),
    readNumber(fields.messagesCount),
  ];
  if (contactsCount === undefined || messagesCount === undefined) return undefined;
  return { contactsCount, conversationsCount: conversationsCount ?? 0, messagesCount };
};

/**
 * Reads the summary of an archive, and checks the hash of its encrypted history. A JSON file of any other format is treated as a plain
 * backup file, without these checks. Null if the file contains no JSON object.
 */
export async function inspectArchiveFile(text: string): Promise<VaultArchiveInspection | null> {
  const file = parseFields(text);
  if (!file) return null;
  if (file.format !== 'QuorVault' || !file.encryptedPayload)
    return { isQuorVault: false, checksumValid: true, payloadToDecrypt: text };
  const payloadToDecrypt = JSON.stringify(file.encryptedPayload);
  const checksumValid = (await sha256HexAsync(payloadToDecrypt)) === file.checksumSha256;
  return { isQuorVault: true, stats: readStats(file.stats), checksumValid, payloadToDecrypt };
}

/** Restores an archive, which may come from another account of the same person. */
export const restoreVault = (app: FileApp, passphrase: string, payload: string) =>
  restoreBackup(app, passphrase, new Blob([payload]), { ownOnly: false });
