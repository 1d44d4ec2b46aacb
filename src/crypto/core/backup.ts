/**
 * Backups of the history and exports of the account, encrypted with a passphrase. They are asynchronous because they
 * use the browser's own PBKDF2: so many iterations would take seconds in JavaScript.
 */
import { type Bytes, fromUtf8, utf8 } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import {
  bytes,
  count,
  failAsUnreadable,
  oneOf,
  parseJson,
  print,
  REQUIRED_CIPHER_SUITE,
  record,
  suite,
  type Value,
} from './codec';
import { frame } from './frame';
import { pbkdf2 } from './pbkdf2';
import { CHACHA20_KEY_AND_NONCE_BYTES, hkdf, open, type RandomBytes, seal } from './primitives';

const BACKUP_FILE_PBKDF2_ITERATIONS = 600_000;
/**
 * A backup file says how many PBKDF2 iterations its key needs. More than the usual number are accepted, but not so many
 * that the device would be busy for hours.
 */
const MAX_ACCEPTED_BACKUP_FILE_PBKDF2_ITERATIONS = 10 * BACKUP_FILE_PBKDF2_ITERATIONS;

const sealedFields = { suite, rounds: count, salt: bytes(16), ciphertext: bytes() };
const sealed = record(sealedFields);
const historyBackup = record({ ...sealedFields, item_count: count });
const accountExport = record({ ...sealedFields, kind: oneOf('account') });
type Sealed = Value<typeof sealed>;

export async function createBackup(passphrase: string, history: string, random: RandomBytes): Promise<string> {
  const item_count = messagesIn(parseJson(history));
  const file = await sealFile('backup', item_count, passphrase, history, random);
  return print(historyBackup, { ...file, item_count });
}

export async function openBackup(passphrase: string, backup: string): Promise<string> {
  const file = historyBackup.read(parseJson(backup));
  return openFile('backup', file.item_count, passphrase, file);
}

export async function createAccountExport(passphrase: string, account: string, random: RandomBytes): Promise<string> {
  return print(accountExport, { ...(await sealFile('account', 1, passphrase, account, random)), kind: 'account' });
}

export async function openAccountExport(passphrase: string, text: string): Promise<string> {
  const json = parseJson(text);
  if ((json as { kind?: unknown } | null)?.kind !== 'account')
    throw new CryptoError('handshake rejected: not an account key file');
  return openFile('account', 1, passphrase, accountExport.read(json));
}

/** A random passphrase with 100 bits of entropy, without characters that look alike. */
export function generatePassphrase(random: RandomBytes): string {
  const symbols = Array.from(random(20), (byte) => '0123456789abcdefghjkmnpqrstvwxyz'[byte % 32]).join('');
  return symbols.replace(/.{4}(?=.)/g, '$&-');
}

type Kind = 'backup' | 'account';

const boundTo = (kind: Kind, items: number, rounds: number) => frame('halvex/file/1', kind, items, rounds);

async function sealFile(kind: Kind, items: number, passphrase: string, text: string, random: RandomBytes) {
  const salt = random(16);
  const box = await deriveKeyAndNonce(kind, passphrase, salt, BACKUP_FILE_PBKDF2_ITERATIONS);
  return {
    suite: REQUIRED_CIPHER_SUITE,
    rounds: BACKUP_FILE_PBKDF2_ITERATIONS,
    salt,
    ciphertext: seal(box, boundTo(kind, items, BACKUP_FILE_PBKDF2_ITERATIONS), utf8(text)),
  };
}

async function openFile(kind: Kind, items: number, passphrase: string, file: Sealed): Promise<string> {
  const box = await deriveKeyAndNonce(kind, passphrase, file.salt, file.rounds);
  return fromUtf8(open(box, boundTo(kind, items, file.rounds), file.ciphertext)) ?? failAsUnreadable();
}

/** Derives key and nonce from the passphrase. Every backup has a new random salt, so no key or nonce is used twice. */
async function deriveKeyAndNonce(kind: Kind, passphrase: string, salt: Bytes, rounds: number): Promise<Bytes> {
  if ([...passphrase].length < 8) throw new CryptoError(`handshake rejected: ${kind} passphrase too short (min 8)`);
  if (rounds < BACKUP_FILE_PBKDF2_ITERATIONS || rounds > MAX_ACCEPTED_BACKUP_FILE_PBKDF2_ITERATIONS) failAsUnreadable();
  // Keyboards encode accented letters in different ways. NFKC makes them equal, so the passphrase is the same on all of
  // them.
  const bytes = await pbkdf2(passphrase.normalize('NFKC'), salt, rounds);
  return hkdf(bytes, undefined, 'halvex/backup/1', CHACHA20_KEY_AND_NONCE_BYTES);
}

/** The number of messages in a backup. The settings page shows it for the last backup. */
function messagesIn(history: unknown): number {
  const threads = Object.values((history as { conversations?: object } | null)?.conversations ?? {});
  return threads.reduce((sum: number, thread) => sum + (Array.isArray(thread) ? thread.length : 0), 0);
}
