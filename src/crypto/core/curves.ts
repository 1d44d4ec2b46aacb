/**
 * The elliptic curves, by libsodium in WebAssembly, which is fast and takes the same time for every secret. Only the
 * crypto worker imports this file. The page reads seeds with the much smaller `seed.ts`.
 */
import sodium from 'libsodium-wrappers';
import type { Bytes } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { attempt, concat, type KeyPair } from './primitives';

/** Settles when libsodium is compiled. Until then, all functions of this file fail. */
export const curvesReady: Promise<void> = sodium.ready.catch(() => {
  throw new CryptoError('crypto engine missing');
});

/** The key pair of a secret X25519 key (RFC 7748). */
export const agreementKeys = (secret: Bytes): KeyPair => ({
  secret,
  public: sodium.crypto_scalarmult_base(secret) as Bytes,
});

/**
 * The shared secret of two X25519 keys (RFC 7748, section 6.1). Refuses public keys of small order, which give 0 with
 * every secret key.
 */
export const agree = (secret: Uint8Array, publicKey: Uint8Array): Bytes =>
  attempt(
    'decryption failure or authentication tag mismatch',
    () => sodium.crypto_scalarmult(secret, publicKey) as Bytes,
  );

/** The key pair of a secret Ed25519 key (RFC 8032). */
export const signingKeys = (secret: Bytes): KeyPair => ({
  secret,
  public: sodium.crypto_sign_seed_keypair(secret).publicKey as Bytes,
});
/**
 * Signs with Ed25519. The public key is always that of the same pair: signing one message with two different public
 * keys would reveal the secret key.
 */
export const sign = (keys: KeyPair, message: Uint8Array): Bytes =>
  sodium.crypto_sign_detached(message, concat(keys.secret, keys.public)) as Bytes;
/**
 * Verifies an Ed25519 signature. Only canonical encodings are valid, and no public key of small order, because one
 * signature could then fit many messages.
 */
export const verifies = (signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean =>
  sodium.crypto_sign_verify_detached(signature, message, publicKey);
