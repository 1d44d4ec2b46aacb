/**
 * A key bundle: the public keys that a person publishes so that others can write to them. One signature covers all of
 * them, so nobody can replace or remove a single key.
 */
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import { bytes, hexBytes, list, parseJson, print, REQUIRED_CIPHER_SUITE, record, suite, type Value } from './codec';
import { sign, verifies } from './curves';
import { frame } from './frame';
import type { Identity } from './identity';
import { type Prekeys, unused } from './prekeys';
import { kemKeys, ML_KEM_BYTES } from './primitives';

const bundle = record({
  suite,
  identity_key: hexBytes(32),
  agreement_key: bytes(32),
  prekey: bytes(32),
  kem_key: bytes(ML_KEM_BYTES.publicKey),
  one_time_keys: list(bytes(32), 1_000),
  signature: bytes(64),
});
export type Bundle = Value<typeof bundle>;

const signedPart = (keys: Omit<Bundle, 'signature'>) =>
  frame('halvex/bundle/1', keys.suite, keys.agreement_key, keys.prekey, keys.kem_key, ...keys.one_time_keys);

export function printBundle(identity: Identity, own: Prekeys): string {
  const [newest] = own.prekeys;
  const keys = {
    suite: REQUIRED_CIPHER_SUITE,
    identity_key: identity.signing.public,
    agreement_key: identity.agreement.public,
    prekey: newest!.agreement.public,
    kem_key: kemKeys(newest!.kemSeed).public,
    one_time_keys: unused(own).map((key) => key.keys.public),
  } as const;
  return print(bundle, { ...keys, signature: sign(identity.signing, signedPart(keys)) });
}

/**
 * Reads a key bundle and checks that it belongs to `owner`. No trust on first use is needed, because a DID is the hash
 * of its identity key.
 */
export function readBundle(text: string, owner: Did): Bundle {
  let keys: Bundle;
  try {
    keys = bundle.read(parseJson(text));
  } catch (error) {
    const isOtherSuite =
      error instanceof CryptoError && error.message === 'handshake rejected: suite mismatch, no downgrade';
    if (isOtherSuite) throw error;
    throw new CryptoError('prekey bundle invalid: unreadable');
  }
  if (didFromIdentityKey(keys.identity_key) !== owner) throw new CryptoError('prekey bundle invalid: another identity');
  if (!verifies(keys.signature, signedPart(keys), keys.identity_key))
    throw new CryptoError('prekey bundle invalid: signature');
  if (!keys.one_time_keys.length) throw new CryptoError('prekey bundle invalid: no one-time keys');
  return keys;
}
