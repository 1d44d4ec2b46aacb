/**
 * Who somebody is. Everything follows from one seed: an Ed25519 key, whose hash is the DID, and an X25519 key for
 * handshakes, which the Ed25519 key signs. Two keys, since one key should serve one purpose.
 */
import { type Bytes, fromHex, toHex } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { CoreError } from './CoreError';
import { frame } from './frame';
import { agreementKeys, hkdf, type KeyPair, sign, signingKeys, verifies } from './primitives';

export type Identity = { did: Did; seed: Bytes; signing: KeyPair; agreement: KeyPair; agreementSignature: Bytes };

export const signingKeysFromSeed = (seed: Uint8Array): KeyPair =>
  signingKeys(hkdf(seed, undefined, 'halvex/identitykey/ed25519/1', 32));

export function identityFromSeed(seed: Bytes): Identity {
  const signing = signingKeysFromSeed(seed);
  const agreement = agreementKeys(hkdf(seed, undefined, 'halvex/identity-dh/x25519/1', 32));
  return {
    did: didFromIdentityKey(signing.public),
    seed,
    signing,
    agreement,
    agreementSignature: sign(signing, frame('halvex/dhkey/1', agreement.public)),
  };
}

export const ownsAgreementKey = (identityKey: Uint8Array, agreementKey: Uint8Array, signature: Uint8Array): boolean =>
  verifies(signature, frame('halvex/dhkey/1', agreementKey), identityKey);

/** The text in which a secret key is shown, scanned and typed: the seed in hex, 32 bytes or, from older accounts, 64. */
export const seedToText = (seed: Uint8Array): string => `0x${toHex(seed)}`;

/** Takes no half of a key, and no nothing: either would make an account that others can guess. */
export function seedFromText(text: string): Bytes {
  const digits = text
    .trim()
    .replace(/^0x/i, '')
    .replace(/^quor_sec_/i, '');
  const seed = /^([0-9a-f]{64}){1,2}$/i.test(digits) ? fromHex(digits) : null;
  if (!seed) throw new CoreError('invalid key or nonce length');
  return seed;
}

/** Proves whose account this is, to the gateway of that DID only. That a gateway bears its DID rightly is not checked here. */
export const signLogin = (identity: Identity, challenge: string, gatewayDid: string, timeMs: number): string =>
  toHex(sign(identity.signing, frame('halvex/auth/1', challenge, gatewayDid, timeMs)));
