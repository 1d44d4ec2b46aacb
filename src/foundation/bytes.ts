/**
 * Converts bytes to hex, base64 and UTF-8 text and back. Also has secure random values and hashes. Decoders return null for invalid input.
 */
import { sha256 } from '@noble/hashes/sha2.js';

export type Bytes = Uint8Array<ArrayBuffer>;

const HEX_BY_BYTE = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

/** Bytes as lower-case hex digits. */
export function toHex(bytes: Uint8Array): string {
  let text = '';
  for (const byte of bytes) text += HEX_BY_BYTE[byte];
  return text;
}

/** The value of a hex digit: the low four bits of its character code, plus 9 for the letters. */
const digitAt = (text: string, at: number): number => {
  const code = text.charCodeAt(at);
  return (code & 15) + (code > 57 ? 9 : 0);
};

/** Decodes upper-case and lower-case hex digits. */
export function fromHex(text: string): Bytes | null {
  if (text.length % 2 || !/^[0-9a-f]*$/i.test(text)) return null;
  const bytes = new Uint8Array(text.length / 2);
  for (let i = 0; i < bytes.length; i++) bytes[i] = (digitAt(text, 2 * i) << 4) | digitAt(text, 2 * i + 1);
  return bytes;
}

export const utf8 = (text: string): Bytes => new TextEncoder().encode(text);

/**
 * Encodes and decodes base64 without padding (RFC 4648). `lastTwo` are the last two characters of the alphabet, in which standard and
 * URL-safe base64 differ. `btoa` and `atob` are slower, and need a string with one character per byte.
 */
function base64Coder(lastTwo: string) {
  const alphabet = utf8(`ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789${lastTwo}`);
  const values = new Uint8Array(256).fill(64);
  for (let i = 0; i < 64; i++) values[alphabet[i]!] = i;

  return {
    encode(bytes: Uint8Array): string {
      const letters = new Uint8Array(Math.ceil((bytes.length * 4) / 3));
      for (let i = 0; i < letters.length; i++) {
        // The next six bits of the data, which may span two bytes.
        const at = Math.floor((6 * i) / 8);
        const two = (bytes[at]! << 8) | (bytes[at + 1] ?? 0);
        letters[i] = alphabet[(two >> (10 - ((6 * i) & 7))) & 63]!;
      }
      return new TextDecoder().decode(letters);
    },

    decode(text: string): Bytes | null {
      const bytes = new Uint8Array(Math.floor((text.length * 3) / 4));
      let bits = 0;
      let at = 0;
      for (let i = 0; i < text.length; i++) {
        const value = values[text.charCodeAt(i)] ?? 64;
        if (value === 64) return null;
        bits = ((bits << 6) | value) & 0xffffff;
        if (i % 4) bytes[at++] = bits >> (6 - 2 * (i % 4));
      }
      // Unused bits at the end must be 0, so that each byte sequence has only one valid encoding.
      const spare = [0, 64, 15, 3][text.length % 4]!;
      return spare === 64 || bits & spare ? null : bytes;
    },
  };
}
const standard = base64Coder('+/');
const urlSafe = base64Coder('-_');

/** Newer browsers have base64 built in, which is faster: encoding a megabyte in JavaScript blocks the page noticeably. */
type BuiltIn = { toBase64?(): string };
const builtIn = Uint8Array as { fromBase64?(text: string, options: { lastChunkHandling: 'strict' }): Bytes };

/** Encodes bytes as standard base64, with padding. */
export const toBase64 = (bytes: Uint8Array): string =>
  (bytes as BuiltIn).toBase64?.() ?? standard.encode(bytes) + '='.repeat((3 - (bytes.length % 3)) % 3);

export function fromBase64(text: string): Bytes | null {
  if (text.length % 4) return null;
  const plain = text.replace(/={1,2}$/, '');
  if (!builtIn.fromBase64) return standard.decode(plain);
  try {
    const bytes = builtIn.fromBase64(text, { lastChunkHandling: 'strict' });
    // The browser's decoder ignores spaces. Refuse a text with spaces: it has fewer bytes than its length says.
    return bytes.length === Math.floor((plain.length * 3) / 4) ? bytes : null;
  } catch {
    return null;
  }
}

/** Encodes bytes as URL-safe base64, without padding. */
export const toBase64Url = urlSafe.encode;
export const fromBase64Url = urlSafe.decode;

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
  // `getRandomValues` fills at most 65,536 bytes per call.
  for (let i = 0; i < length; i += 65_536) crypto.getRandomValues(bytes.subarray(i, i + 65_536));
  return bytes;
}

export const randomHex = (byteCount = 16): string => toHex(randomBytes(byteCount));

/** A uniform random integer from 0 to `maxExclusive` - 1. Draws that would make small numbers more likely are repeated. */
export function randomIntBelow(maxExclusive: number): number {
  if (!Number.isInteger(maxExclusive) || maxExclusive < 1 || maxExclusive > 0xffff_ffff)
    throw new Error(`Invalid maxExclusive: ${maxExclusive}`);
  const limit = Math.floor(2 ** 32 / maxExclusive) * maxExclusive;
  for (;;) {
    const draw = new DataView(randomBytes(4).buffer).getUint32(0);
    if (draw < limit) return draw % maxExclusive;
  }
}

export const bytesOf = (data: string | Uint8Array) => (typeof data === 'string' ? utf8(data) : data);

/** A SHA-256 hash, computed synchronously. Use `sha256HexAsync` for data that may be large, because this blocks the page. */
export const sha256Hex = (data: string | Uint8Array): string => toHex(sha256(bytesOf(data)));

export const sha256HexAsync = async (data: string | Bytes): Promise<string> =>
  toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', typeof data === 'string' ? utf8(data) : data)));

/**
 * The checksum of a chunk of a file or account that one device sends directly to another. It is not a CRC, although the fields that contain
 * it are named `crc32` and `chunkCrc`.
 */
export function checksum32(text: string): number {
  let sum = 0xffff_ffff;
  for (let i = 0; i < text.length; i++) sum = (sum >>> 8) ^ ((sum ^ text.charCodeAt(i)) & 0xff);
  return ~sum >>> 0;
}
