/**
 * The cryptographic algorithms, each with its standard. In the crypto core, only this file, `curves.ts` and `pbkdf2.ts`
 * call a crypto library. Their functions never pass on a library's own error text.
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

/**
 * Compares bytes. Only for public values, because it stops at the first difference, so its duration reveals where that
 * is.
 */
export const equal = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length === b.length && a.every((byte, i) => byte === b[i]);

export const concat = (...parts: readonly Uint8Array[]): Bytes => concatBytes(...parts) as Bytes;

/** SHA-2 (FIPS 180-4). */
export const sha256 = (data: Uint8Array): Bytes => nobleSha256(data);
export const sha512 = (data: Uint8Array): Bytes => nobleSha512(data);

/** HMAC (RFC 2104) with SHA-256. */
export const hmac = (key: Uint8Array, data: Uint8Array): Bytes => nobleHmac(nobleSha256, key, data);

/** HKDF (RFC 5869) with SHA-256. Without a salt, 32 zero bytes are used. */
export const hkdf = (input: Uint8Array, salt: Uint8Array | undefined, info: string | Uint8Array, length: number) =>
  nobleHkdf(nobleSha256, input, salt, typeof info === 'string' ? utf8(info) : info, length) as Bytes;

/** Lengths in bytes for ML-KEM-768 (FIPS 203). The 64-byte seed is the short form of the secret key. */
export const ML_KEM_BYTES = { seed: 64, publicKey: 1184, ciphertext: 1088 } as const;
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
/**
 * The shared secret that `encapsulate` put into the ciphertext. If the ciphertext was changed, the result is another
 * secret, not an error.
 */
export const decapsulate = (secretKey: Uint8Array, ciphertext: Uint8Array): Bytes =>
  ml_kem768.decapsulate(ciphertext, secretKey) as Bytes;

/** Length of a key (32 bytes) and a nonce (12 bytes) for ChaCha20-Poly1305 (RFC 8439). Each pair encrypts one text only. */
export const CHACHA20_KEY_AND_NONCE_BYTES = 44;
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
