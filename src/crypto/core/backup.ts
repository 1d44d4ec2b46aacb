/**
 * What leaves the device under a passphrase: the history, and the account alone. Only here the platform's own key
 * stretching is used, since so many rounds in script would take seconds; that is why these operations are waited for.
 */
import { type Bytes, fromUtf8, utf8 } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { bytes, count, oneOf, parseJson, print, record, SUITE, suite, unreadable, type Value } from './codec';
import { frame } from './frame';
import { pbkdf2 } from './pbkdf2';
import { BOX_LENGTH, hkdf, open, type RandomBytes, seal } from './primitives';

const ROUNDS = 600_000;
/** A file may ask for more, but not for hours. */
const MAX_ROUNDS = 10 * ROUNDS;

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

/** 100 random bits in letters and digits that are not mistaken for each other. */
export function generatePassphrase(random: RandomBytes): string {
  const symbols = Array.from(random(20), (byte) => '0123456789abcdefghjkmnpqrstvwxyz'[byte % 32]).join('');
  return symbols.replace(/.{4}(?=.)/g, '$&-');
}

type Kind = 'backup' | 'account';

const boundTo = (kind: Kind, items: number, rounds: number) => frame('halvex/file/1', kind, items, rounds);

async function sealFile(kind: Kind, items: number, passphrase: string, text: string, random: RandomBytes) {
  const salt = random(16);
  const box = await stretch(kind, passphrase, salt, ROUNDS);
  return { suite: SUITE, rounds: ROUNDS, salt, ciphertext: seal(box, boundTo(kind, items, ROUNDS), utf8(text)) };
}

async function openFile(kind: Kind, items: number, passphrase: string, file: Sealed): Promise<string> {
  const box = await stretch(kind, passphrase, file.salt, file.rounds);
  return fromUtf8(open(box, boundTo(kind, items, file.rounds), file.ciphertext)) ?? unreadable();
}

/** The salt is new for every file, and so are key and nonce. */
async function stretch(kind: Kind, passphrase: string, salt: Bytes, rounds: number): Promise<Bytes> {
  if ([...passphrase].length < 8) throw new CryptoError(`handshake rejected: ${kind} passphrase too short (min 8)`);
  if (rounds < ROUNDS || rounds > MAX_ROUNDS) unreadable();
  // Keyboards differ in how they write an accented letter.
  const bytes = await pbkdf2(passphrase.normalize('NFKC'), salt, rounds);
  return hkdf(bytes, undefined, 'halvex/backup/1', BOX_LENGTH);
}

/** The line "last backup: n messages" needs this number. */
function messagesIn(history: unknown): number {
  const threads = Object.values((history as { conversations?: object } | null)?.conversations ?? {});
  return threads.reduce((sum: number, thread) => sum + (Array.isArray(thread) ? thread.length : 0), 0);
}
