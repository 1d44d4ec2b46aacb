/** A text under a password: the vault, what a PIN opens, and the account on its way to another device. */
import { pbkdf2 } from '../crypto/core/pbkdf2';
import { fromHex, fromUtf8, randomBytes, toHex, utf8 } from '../foundation/bytes';
import { readFields } from '../foundation/readers';

export type PasswordBox = { saltHex: string; ivHex: string; ctHex: string };

const PASSWORD_ROUNDS = 100_000;

/** 32 bytes that only this password gives. Space around a password never counts. */
export const stretchPassword = (password: string, salt: Uint8Array<ArrayBuffer>) =>
  pbkdf2(password.trim(), salt, PASSWORD_ROUNDS);

async function deriveAesKey(password: string, salt: Uint8Array<ArrayBuffer>): Promise<CryptoKey> {
  const bytes = await stretchPassword(password, salt);
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt']);
}

export async function sealWithPassword(text: string, password: string): Promise<PasswordBox> {
  const [salt, iv] = [randomBytes(16), randomBytes(12)];
  const key = await deriveAesKey(password, salt);
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text));
  return { saltHex: toHex(salt), ivHex: toHex(iv), ctHex: toHex(new Uint8Array(sealed)) };
}

/** Null for a wrong password and for a damaged box: nobody can tell them apart. */
export async function openWithPassword(box: PasswordBox, password: string): Promise<string | null> {
  const [salt, iv, sealed] = [fromHex(box.saltHex), fromHex(box.ivHex), fromHex(box.ctHex)];
  if (!salt || !iv || !sealed) return null;
  const key = await deriveAesKey(password, salt);
  try {
    return fromUtf8(new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed)));
  } catch {
    return null;
  }
}

/** A box as stored. */
export function readPasswordBox(value: unknown): PasswordBox | null {
  const { saltHex, ivHex, ctHex } = readFields(value) ?? {};
  return typeof saltHex === 'string' && typeof ivHex === 'string' && typeof ctHex === 'string'
    ? { saltHex, ivHex, ctHex }
    : null;
}
