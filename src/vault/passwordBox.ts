/** A text under a password: the vault, what a PIN opens, and the account on its way to another device. */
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

export const PASSWORD_ROUNDS = 100_000;

/** A password that keeps an account has at least six characters. */
export const isTooShort = (password: string): boolean => password.trim().length < 6;

/**
 * Every salt that was ever written has this length. No other is taken: the gateway holds what a password gives with a
 * longer one, and could seal with that what the user then takes for their own.
 */
export const SALT_BYTES = 16;

/** Keyboards write one letter in several ways: "é" as one sign or as two, digits in full width. Space around a password never counts. */
export const usualForm = (typed: string): string => typed.normalize('NFKC').trim();

/** 32 bytes that only this password gives. */
export const stretchPassword = (password: string, salt: Bytes) => pbkdf2(usualForm(password), salt, PASSWORD_ROUNDS);

async function deriveAesKey(password: string, salt: Bytes): Promise<CryptoKey> {
  const bytes = await stretchPassword(password, salt);
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt']);
}

type Parts = [salt: Bytes, iv: Bytes, sealed: Bytes];

async function seal(text: string, password: string): Promise<Parts> {
  const [salt, iv] = [randomBytes(SALT_BYTES), randomBytes(12)];
  const key = await deriveAesKey(password, salt);
  return [salt, iv, new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text)))];
}

async function open([salt, iv, sealed]: (Bytes | null)[], password: string): Promise<string | null> {
  if (salt?.length !== SALT_BYTES || !iv || !sealed) return null;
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

/** Null for a wrong password and for a damaged box: nobody can tell them apart. */
export const openWithPassword = ({ saltHex, ivHex, ctHex }: PasswordBox, password: string): Promise<string | null> =>
  open([saltHex, ivHex, ctHex].map(fromHex), password);

/** The same in one text, a third shorter: for what may be long. */
export const sealLongText = async (text: string, password: string): Promise<string> =>
  (await seal(text, password)).map(toBase64Url).join('.');
export const openLongText = (sealed: string, password: string): Promise<string | null> =>
  open(sealed.split('.').map(fromBase64Url), password);

/** A box as stored. */
export function readPasswordBox(value: unknown): PasswordBox | null {
  const { saltHex, ivHex, ctHex } = readFields(value) ?? {};
  return typeof saltHex === 'string' && typeof ivHex === 'string' && typeof ctHex === 'string'
    ? { saltHex, ivHex, ctHex }
    : null;
}
