/** Decrypts the files that move an account. Changes nothing on this device. */
import type { CryptoWorkerClient } from '../../crypto/CryptoWorkerClient';
import { sameDid } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { readHistoryFile } from '../backup/readHistory';
import { type DevicePack, isAccountExport, isDevicePack, isLegacyHistoryBackup } from './DevicePackFormat';

type FileCrypto = Pick<CryptoWorkerClient, 'openAccountExport' | 'openBackup'>;
export type SealedPack = Pick<DevicePack, 'account' | 'history'> & { did?: unknown };

export const MIN_TRANSFER_FILE_PASSWORD_LENGTH = 8;

export async function openPack(crypto: FileCrypto, passphrase: string, pack: SealedPack) {
  const account = await crypto.openAccountExport(passphrase, pack.account);
  const history = await readHistoryFile(await crypto.openBackup(passphrase, pack.history));
  if (!history) throw new SyntaxError('The history is damaged');
  const { readSecret } = await import('../../vault/readSecret');
  const words = history.account.mnemonic ?? '';
  // Ignore a recovery phrase that belongs to another account. If it were stored, it would open that other account after signing out.
  const isIts = sameDid((await readSecret(words))?.did, account.did);
  const nickname = history.nickname ?? account.nickname;
  return { did: account.did, secret: isIts ? words : account.seedHex, nickname, history };
}

/**
 * Reads a transfer file. Calls `pack` for a file with a whole account, and `key` for one with only the key of an account. Known problems
 * are thrown as `ErrorForUser`.
 */
export async function readTransferFile<T>(
  file: Blob,
  passphrase: string,
  ways: { pack(pack: SealedPack): Promise<T>; key(accountExport: unknown): Promise<T> },
): Promise<T> {
  if (passphrase.length < MIN_TRANSFER_FILE_PASSWORD_LENGTH) throw new ErrorForUser('account.needPassword');
  try {
    const content: unknown = JSON.parse(await file.text());
    if (isLegacyHistoryBackup(content)) throw new ErrorForUser('account.looksLikeBackup');
    if (isDevicePack(content)) return await ways.pack(content);
    if (isAccountExport(content)) return await ways.key(content);
    throw new ErrorForUser('account.wrongFile');
  } catch (error) {
    if (error instanceof ErrorForUser) throw error;
    if (error instanceof SyntaxError) throw new ErrorForUser('cryptoErr.badJson');
    const text = errorMessageFor(error, 'account.importFail');
    const isSealed = DECRYPTION_ERRORS.some((key) => text === translate(key));
    throw isSealed ? new ErrorForUser('account.badPassword') : error;
  }
}

/** Decryption errors that mean a wrong password or a damaged file. These two cannot be told apart. */
const DECRYPTION_ERRORS: readonly TextKey[] = [
  'cryptoErr.decryptFail',
  'cryptoErr.passphraseShort',
  'cryptoErr.notAccountKey',
];
