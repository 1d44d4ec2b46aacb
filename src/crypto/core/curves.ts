/**
 * The curves, from libsodium: in WebAssembly, which is fast, and takes the same time for every secret. Nobody but the
 * crypto worker imports this. What the page needs of a seed is in `seed.ts`.
 */
import sodium from 'libsodium-wrappers';
import type { Bytes } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { attempt, concat, type KeyPair } from './primitives';

/** The library has to be compiled first. Whoever uses the core waits for this once; until then all below fails. */
export const curvesReady: Promise<void> = sodium.ready.catch(() => {
  throw new CryptoError('crypto engine missing');
});

/** RFC 7748, X25519. */
export const agreementKeys = (secret: Bytes): KeyPair => ({
  secret,
  public: sodium.crypto_scalarmult_base(secret) as Bytes,
});

/** RFC 7748, section 6.1. Points of small order, which give 0 for every secret, are refused. */
export const agree = (secret: Uint8Array, publicKey: Uint8Array): Bytes =>
  attempt(
    'decryption failure or authentication tag mismatch',
    () => sodium.crypto_scalarmult(secret, publicKey) as Bytes,
  );

/** RFC 8032, Ed25519. */
export const signingKeys = (secret: Bytes): KeyPair => ({
  secret,
  public: sodium.crypto_sign_seed_keypair(secret).publicKey as Bytes,
});
/** The public key goes into the signature: with a wrong one beside it, two signatures would give the secret away. */
export const sign = (keys: KeyPair, message: Uint8Array): Bytes =>
  sodium.crypto_sign_detached(message, concat(keys.secret, keys.public)) as Bytes;
/** Strict: only canonical points and numbers, and no point of small order, with which one signature could fit many messages. */
export const verifies = (signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean =>
  sodium.crypto_sign_verify_detached(signature, message, publicKey);
