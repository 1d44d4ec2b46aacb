/** Encrypts texts with a password: the vault, the password behind a PIN, and an account that moves to another device. */
import { pbkdf2 } from '../crypto/core/pbkdf2';
import {
  type Bytes,
  fromBase64Url,
  fromHex,
  fromUtf8,
  randomBytes,
  toBase64Url,
  toHex,
  utf8,
} from '../foundation/bytes';
import { readFields } from '../foundation/readers';

export type PasswordBox = { saltHex: string; ivHex: string; ctHex: string };

export const PASSWORD_HASH_ROUNDS = 100_000;

/** Whether the password has fewer than six characters, which is too short for an account. */
export const isTooShort = (password: string): boolean => password.trim().length < 6;

/**
 * Encrypted texts with a salt of another length are refused. The gateway knows a token that is derived from the password with a longer
 * salt. Otherwise it could use that token as the key of a forged text.
 */
export const PASSWORD_SALT_BYTES = 16;

/**
 * Makes passwords equal that were typed on different keyboards: "é" can be one or two code points, and digits can be full-width. Spaces
 * around a password are removed.
 */
export const normalizePassword = (typed: string): string => typed.normalize('NFKC').trim();

/** Derives a 32-byte key from the password. */
export const stretchPassword = (password: string, salt: Bytes) =>
  pbkdf2(normalizePassword(password), salt, PASSWORD_HASH_ROUNDS);

async function deriveAesKey(password: string, salt: Bytes): Promise<CryptoKey> {
  const bytes = await stretchPassword(password, salt);
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt']);
}

type Parts = [salt: Bytes, iv: Bytes, sealed: Bytes];

async function seal(text: string, password: string): Promise<Parts> {
  const [salt, iv] = [randomBytes(PASSWORD_SALT_BYTES), randomBytes(12)];
  const key = await deriveAesKey(password, salt);
  return [salt, iv, new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text)))];
}

async function open([salt, iv, sealed]: (Bytes | null)[], password: string): Promise<string | null> {
  if (salt?.length !== PASSWORD_SALT_BYTES || !iv || !sealed) return null;
  const key = await deriveAesKey(password, salt);
  try {
    return fromUtf8(new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed)));
  } catch {
    return null;
  }
}

export async function sealWithPassword(text: string, password: string): Promise<PasswordBox> {
  const [saltHex, ivHex, ctHex] = (await seal(text, password)).map(toHex) as [string, string, string];
  return { saltHex, ivHex, ctHex };
}

/** Decrypts a text. Null for a wrong password or a damaged text, which cannot be told apart. */
export const openWithPassword = ({ saltHex, ivHex, ctHex }: PasswordBox, password: string): Promise<string | null> =>
  open([saltHex, ivHex, ctHex].map(fromHex), password);

/** Like `sealWithPassword`, but returns a single string that is a third shorter. For long texts. */
export const sealLongText = async (text: string, password: string): Promise<string> =>
  (await seal(text, password)).map(toBase64Url).join('.');
export const openLongText = (sealed: string, password: string): Promise<string | null> =>
  open(sealed.split('.').map(fromBase64Url), password);

/**
 * Checks that a stored value is a text that was encrypted with a password, and returns it without decrypting it. Null
 * if the value is something else.
 */
export function readPasswordBox(value: unknown): PasswordBox | null {
  const { saltHex, ivHex, ctHex } = readFields(value) ?? {};
  return typeof saltHex === 'string' && typeof ivHex === 'string' && typeof ctHex === 'string'
    ? { saltHex, ivHex, ctHex }
    : null;
}
