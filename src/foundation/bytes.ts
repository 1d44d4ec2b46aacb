/** Bytes as texts and back, secure random values, hashes. Decoders answer null for anything that is not exactly in form. */
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';

export type Bytes = Uint8Array<ArrayBuffer>;

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

/** Lower-case. */
export function toHex(bytes: Uint8Array): string {
  let text = '';
  for (const byte of bytes) text += HEX[byte];
  return text;
}

/** Takes both letter cases. */
export function fromHex(text: string): Bytes | null {
  if (text.length % 2 || !/^[0-9a-f]*$/i.test(text)) return null;
  const bytes = new Uint8Array(text.length / 2);
  for (let i = 0; i < bytes.length; i++) bytes[i] = Number.parseInt(text.slice(2 * i, 2 * i + 2), 16);
  return bytes;
}

/** Standard base64 with fill. */
export function toBase64(bytes: Uint8Array): string {
  let binary = '';
  // More arguments at once than this overflow the stack.
  for (let i = 0; i < bytes.length; i += 32_768) binary += String.fromCharCode(...bytes.subarray(i, i + 32_768));
  return btoa(binary);
}

export function fromBase64(text: string): Bytes | null {
  if (text.length % 4 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) return null;
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i);
  // Spare bits at the end must be 0, so that equal bytes have one text only.
  const rest = bytes.length % 3;
  return rest && toBase64(bytes.subarray(-rest)) !== text.slice(-4) ? null : bytes;
}

/** Without fill. */
export const toBase64Url = (bytes: Uint8Array): string =>
  toBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');

export function fromBase64Url(text: string): Bytes | null {
  if (!/^[A-Za-z0-9_-]*$/.test(text)) return null;
  const standard = text.replaceAll('-', '+').replaceAll('_', '/');
  return fromBase64(standard.padEnd(Math.ceil(text.length / 4) * 4, '='));
}

export const utf8 = (text: string): Bytes => new TextEncoder().encode(text);

export function fromUtf8(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

export function randomBytes(length: number): Bytes {
  if (!globalThis.crypto?.getRandomValues) throw new Error('CSPRNG_UNAVAILABLE: a secure random generator is required');
  const bytes = new Uint8Array(length);
  // The generator fills at most 65,536 bytes a call.
  for (let i = 0; i < length; i += 65_536) crypto.getRandomValues(bytes.subarray(i, i + 65_536));
  return bytes;
}

export const randomHex = (byteCount = 16): string => toHex(randomBytes(byteCount));

/** Uniform from 0 to `maxExclusive` - 1: draws that would favour small values are drawn again. */
export function randomIntBelow(maxExclusive: number): number {
  if (!Number.isInteger(maxExclusive) || maxExclusive < 1 || maxExclusive > 0xffff_ffff)
    throw new Error(`Invalid maxExclusive: ${maxExclusive}`);
  const limit = Math.floor(2 ** 32 / maxExclusive) * maxExclusive;
  for (;;) {
    const draw = new DataView(randomBytes(4).buffer).getUint32(0);
    if (draw < limit) return draw % maxExclusive;
  }
}

const bytesOf = (data: string | Uint8Array) => (typeof data === 'string' ? utf8(data) : data);

/** Blocks while it works: for anything that may be large use `sha256HexAsync`. */
export const sha256Hex = (data: string | Uint8Array): string => toHex(sha256(bytesOf(data)));

export const sha256HexAsync = async (data: string | Bytes): Promise<string> =>
  toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', typeof data === 'string' ? utf8(data) : data)));

export const hmacSha256Hex = (key: string | Uint8Array, message: string | Uint8Array): string =>
  toHex(hmac(sha256, bytesOf(key), bytesOf(message)));

/** Sent as "crc32" with every chunk of a direct transfer, though it is not that: each step keeps 24 bits and mixes in one unit. */
export function checksum32(text: string): number {
  let sum = 0xffff_ffff;
  for (let i = 0; i < text.length; i++) sum = (sum >>> 8) ^ ((sum ^ text.charCodeAt(i)) & 0xff);
  return ~sum >>> 0;
}
