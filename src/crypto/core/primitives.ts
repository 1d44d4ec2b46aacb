/**
 * The cryptographic building blocks, each with its standard. Nothing else in this folder calls a library, but for
 * `curves.ts` and the platform's PBKDF2 in `pbkdf2.ts`, and none of these lets a library's own message out.
 */
import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { hkdf as nobleHkdf } from '@noble/hashes/hkdf.js';
import { hmac as nobleHmac } from '@noble/hashes/hmac.js';
import { sha256 as nobleSha256, sha512 as nobleSha512 } from '@noble/hashes/sha2.js';
import { concatBytes } from '@noble/hashes/utils.js';
import { ml_kem768 } from '@noble/post-quantum/ml-kem.js';
import { type Bytes, utf8 } from '../../foundation/bytes';
import { CryptoError, type FailureText } from '../CryptoError';
import { bytes, record, type Value } from './codec';

export type RandomBytes = (length: number) => Bytes;

export const keyPair = record({ secret: bytes(32), public: bytes(32) });
export type KeyPair = Value<typeof keyPair>;

/** Compares only values that are public: it stops at the first difference. */
export const equal = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length === b.length && a.every((byte, i) => byte === b[i]);

export const concat = (...parts: readonly Uint8Array[]): Bytes => concatBytes(...parts) as Bytes;

/** FIPS 180-4. */
export const sha256 = (data: Uint8Array): Bytes => nobleSha256(data);
export const sha512 = (data: Uint8Array): Bytes => nobleSha512(data);

/** RFC 2104 with SHA-256. */
export const hmac = (key: Uint8Array, data: Uint8Array): Bytes => nobleHmac(nobleSha256, key, data);

/** RFC 5869 with SHA-256. No salt means 32 bytes of value 0. */
export const hkdf = (input: Uint8Array, salt: Uint8Array | undefined, info: string | Uint8Array, length: number) =>
  nobleHkdf(nobleSha256, input, salt, typeof info === 'string' ? utf8(info) : info, length) as Bytes;

/** FIPS 203, ML-KEM-768. The 64 bytes of seed are the secret key in its short form. */
export const KEM = { seed: 64, publicKey: 1184, ciphertext: 1088 } as const;
export const kemKeys = (seed: Uint8Array): KeyPair => {
  const { publicKey, secretKey } = ml_kem768.keygen(seed);
  return { public: publicKey as Bytes, secret: secretKey as Bytes };
};
export function encapsulate(publicKey: Uint8Array, random: RandomBytes): { ciphertext: Bytes; secret: Bytes } {
  const { cipherText, sharedSecret } = attempt('prekey bundle invalid: keys', () =>
    ml_kem768.encapsulate(publicKey, random(32)),
  );
  return { ciphertext: cipherText as Bytes, secret: sharedSecret as Bytes };
}
/** A changed ciphertext gives another secret, not an error. */
export const decapsulate = (secretKey: Uint8Array, ciphertext: Uint8Array): Bytes =>
  ml_kem768.decapsulate(ciphertext, secretKey) as Bytes;

/** RFC 8439, ChaCha20-Poly1305. A box is 32 bytes of key and 12 of nonce, used for one text only. */
export const BOX_LENGTH = 44;
const cipher = (box: Uint8Array, aad: Uint8Array) => chacha20poly1305(box.subarray(0, 32), box.subarray(32), aad);
export const seal = (box: Uint8Array, aad: Uint8Array, plain: Uint8Array): Bytes =>
  cipher(box, aad).encrypt(plain) as Bytes;
export const open = (box: Uint8Array, aad: Uint8Array, sealed: Uint8Array): Bytes =>
  attempt('decryption failure or authentication tag mismatch', () => cipher(box, aad).decrypt(sealed) as Bytes);

export function attempt<T>(failure: FailureText, step: () => T): T {
  try {
    return step();
  } catch {
    throw new CryptoError(failure);
  }
}
