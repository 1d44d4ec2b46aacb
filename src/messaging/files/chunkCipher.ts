/**
 * How a chunk travels and is stored: AES-256-GCM with the file's own key and a fresh IV, bound to its file and its place, so that
 * none can take the place of another. As standard base64 of IV, ciphertext and tag.
 */
import { type Bytes, fromBase64, fromHex, randomBytes, toBase64, utf8 } from '../../foundation/bytes';

const IV_BYTES = 12;

/** 32 bytes from 64 hex digits in either case. */
export function p2pKeyFromHex(hex: string): Bytes {
  const key = fromHex(hex.replace(/^0x/i, ''));
  if (key?.length !== 32) throw new Error('P2pFileTransfer requires a valid 256-bit hex key');
  return key;
}

/** One file has thousands of chunks under the same key. */
let last: { hex: string; key: Promise<CryptoKey> } | null = null;

function importKey(hex: string, use: string): Promise<CryptoKey> {
  if (!globalThis.crypto?.subtle) throw new Error(`WebCrypto AES-GCM required for P2P chunk ${use}`);
  if (last?.hex !== hex) {
    const key = crypto.subtle.importKey('raw', p2pKeyFromHex(hex), 'AES-GCM', false, ['encrypt', 'decrypt']);
    last = { hex, key };
  }
  return last.key;
}

const parameters = (iv: Bytes, fileId: string, index: number) => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8(`${fileId}:${index}`),
});

export async function encryptChunk(plain: Bytes, keyHex: string, fileId = '', index = 0): Promise<string> {
  const key = await importKey(keyHex, 'encryption');
  const iv = randomBytes(IV_BYTES);
  const sealed = new Uint8Array(await crypto.subtle.encrypt(parameters(iv, fileId, index), key, plain));
  const whole = new Uint8Array(IV_BYTES + sealed.length);
  whole.set(iv);
  whole.set(sealed, IV_BYTES);
  return toBase64(whole);
}

/** Fails for another key, file or place, and for damaged bytes. */
export async function decryptChunk(text: string, keyHex: string, fileId = '', index = 0): Promise<Bytes> {
  const key = await importKey(keyHex, 'decryption');
  const whole = fromBase64(text);
  if (!whole) throw new Error('invalid base64');
  const iv = whole.slice(0, IV_BYTES);
  const sealed = whole.subarray(IV_BYTES);
  return new Uint8Array(await crypto.subtle.decrypt(parameters(iv, fileId, index), key, sealed));
}
