/**
 * Encrypts the chunks of a file for sending and storing: AES-256-GCM with the key of the file and a new IV. File id and index are
 * authenticated, so chunks cannot be swapped. The result is base64 of IV, ciphertext and tag.
 */
import { type Bytes, fromBase64, fromHex, randomBytes, toBase64, utf8 } from '../../foundation/bytes';

const AES_GCM_IV_BYTES = 12;

/** Reads an encryption key from 64 hex digits, in upper or lower case. */
export function p2pKeyFromHex(hex: string): Bytes {
  const key = fromHex(hex.replace(/^0x/i, ''));
  if (key?.length !== 32) throw new Error('P2pFileTransfer requires a valid 256-bit hex key');
  return key;
}

/** A cache: the last imported encryption key, because all chunks of a file have the same one. */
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
  const iv = randomBytes(AES_GCM_IV_BYTES);
  const sealed = new Uint8Array(await crypto.subtle.encrypt(parameters(iv, fileId, index), key, plain));
  const whole = new Uint8Array(AES_GCM_IV_BYTES + sealed.length);
  whole.set(iv);
  whole.set(sealed, AES_GCM_IV_BYTES);
  return toBase64(whole);
}

/** Decrypts a chunk of a file. Throws for a wrong key, file or index, and for damaged data. */
export async function decryptChunk(text: string, keyHex: string, fileId = '', index = 0): Promise<Bytes> {
  const key = await importKey(keyHex, 'decryption');
  const whole = fromBase64(text);
  if (!whole) throw new Error('invalid base64');
  const iv = whole.slice(0, AES_GCM_IV_BYTES);
  const sealed = whole.subarray(AES_GCM_IV_BYTES);
  return new Uint8Array(await crypto.subtle.decrypt(parameters(iv, fileId, index), key, sealed));
}
