/**
 * Encrypts the records in the database with AES-GCM. The key is in the database as well, but cannot be exported from
 * there. Two older forms can still be read: plain text, and records that are encrypted with a key derived from the
 * seed.
 */
import { fromHex, fromUtf8, randomBytes, toHex, utf8 } from '../foundation/bytes';
import { parseFields } from '../foundation/readers';
import { CryptoError } from './CryptoError';

/** The functions of the browser's `crypto.subtle` that this file uses. */
export type Subtle = Pick<SubtleCrypto, 'encrypt' | 'decrypt' | 'generateKey' | 'importKey' | 'deriveKey'>;

const AES_KEY_TYPE = { name: 'AES-GCM', length: 256 } as const;
const FIXED_SALT_OF_OLDER_ENCRYPTED_RECORDS = utf8('pemlowax_kvn_mophusto_frep_q7');

/** A decrypted record. `current` is false if it has an older form and should be written again. */
export type OpenedRecord = { text: string; current: boolean };

export const generateWrapKey = (subtle: Subtle): Promise<CryptoKey> =>
  subtle.generateKey(AES_KEY_TYPE, false, ['encrypt', 'decrypt']);

export async function encryptRecord(subtle: Subtle, wrapKey: CryptoKey | null, text: string): Promise<string> {
  if (!wrapKey) throw new CryptoError('CRYPTO_STORAGE_KEY_MISSING');
  const iv = randomBytes(12);
  const ct = await subtle.encrypt({ name: 'AES-GCM', iv }, wrapKey, utf8(text));
  return JSON.stringify({ hvEncrypted: true, v: 2, iv: toHex(iv), ct: toHex(new Uint8Array(ct)) });
}

/**
 * Decrypts a stored record. `seedKeys` is only called if the database's own key does not fit, because deriving keys
 * takes long.
 */
export async function decryptStoredRecord(
  subtle: Subtle,
  value: unknown,
  wrapKey: CryptoKey | null,
  seedKeys: () => Promise<CryptoKey[]>,
): Promise<OpenedRecord | null> {
  if (typeof value !== 'string' || !value) return null;
  const record = parseFields(value);
  if (record?.hvEncrypted !== true) return { text: value, current: false };
  const iv = typeof record.iv === 'string' ? fromHex(record.iv) : null;
  const ct = typeof record.ct === 'string' ? fromHex(record.ct) : null;
  if (!iv?.length || !ct?.length) throw new CryptoError('CRYPTO_STORAGE_CORRUPTED');

  const open = async (key: CryptoKey) =>
    subtle.decrypt({ name: 'AES-GCM', iv }, key, ct).then(
      (plain) => fromUtf8(new Uint8Array(plain)),
      () => null,
    );
  const text = wrapKey && (await open(wrapKey));
  if (typeof text === 'string') return { text, current: record.v === 2 };
  const derived = await seedKeys();
  if (!wrapKey && !derived.length) throw new CryptoError('CRYPTO_STORAGE_KEY_MISSING');
  for (const key of derived) {
    const text = await open(key);
    if (text !== null) return { text, current: false };
  }
  throw new CryptoError('CRYPTO_STORAGE_CORRUPTED');
}

/**
 * Derives the two keys that older records may be encrypted with, one with the stored salt and one with a fixed one.
 * Takes a large part of a second on a phone.
 */
export async function deriveStorageKeys(
  subtle: Subtle,
  seedText: string,
  storedSalt: Uint8Array | null,
): Promise<CryptoKey[]> {
  const material = await subtle.importKey('raw', utf8(seedText), 'PBKDF2', false, ['deriveKey']);
  const derive = (salt: Uint8Array, iterations: number) =>
    subtle.deriveKey(
      { name: 'PBKDF2', hash: 'SHA-256', salt: new Uint8Array(salt), iterations },
      material,
      AES_KEY_TYPE,
      false,
      ['encrypt', 'decrypt'],
    );
  const primary = storedSalt?.length === 16 ? [derive(storedSalt, 200_000)] : [];
  return Promise.all([...primary, derive(FIXED_SALT_OF_OLDER_ENCRYPTED_RECORDS, 10_000)]);
}
