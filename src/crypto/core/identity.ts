/**
 * A person's identity. One seed gives both keys: an Ed25519 key, whose hash is the DID, and an X25519 key for
 * handshakes, signed by the Ed25519 key. There are two, because one key should serve one purpose.
 */
import { type Bytes, fromHex, toHex } from '../../foundation/bytes';
import { didFromIdentityKey, normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { agreementKeys, sign, signingKeys, verifies } from './curves';
import { frame } from './frame';
import { hkdf, type KeyPair } from './primitives';
import { signingSecretOf } from './seed';

export type Identity = { did: Did; seed: Bytes; signing: KeyPair; agreement: KeyPair; agreementSignature: Bytes };

export function identityFromSeed(seed: Bytes): Identity {
  const signing = signingKeys(signingSecretOf(seed));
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

/**
 * Signs a login. The signature is valid only for the gateway with this DID. Whether the gateway really owns that DID is
 * not checked here.
 */
export const signLogin = (identity: Identity, challenge: string, gatewayDid: string, timeMs: number): string =>
  toHex(sign(identity.signing, frame('halvex/auth/1', challenge, gatewayDid, timeMs)));

const commitFrame = (text: string) => frame('halvex/group-commit/1', text);

/** Signs a group commit, so that members and the gateway can verify who made it. */
export const signCommit = (identity: Identity, text: string): string =>
  toHex(sign(identity.signing, commitFrame(text)));

/**
 * Whether the person with this DID signed the group commit `text`. `identityKey` and `signature` are hex text from
 * outside, and may be invalid.
 */
export function isCommitOf(did: Did, text: string, identityKey: string, signature: string): boolean {
  const [key, signed] = [fromHex(identityKey), fromHex(signature)];
  if (key?.length !== 32 || signed?.length !== 64 || didFromIdentityKey(key) !== normalizeDid(did)) return false;
  return verifies(signed, commitFrame(text), key);
}
