/**
 * The handshake by which two devices get a shared secret while one of them is offline: an authenticated key agreement
 * (X3DH) with a post-quantum secret, as in PQXDH. A writes first; B has published a key bundle.
 */
import type { Bytes } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import type { Bundle } from './bundle';
import { REQUIRED_CIPHER_SUITE } from './codec';
import { agree, agreementKeys } from './curves';
import { frame, unframe } from './frame';
import { type Identity, ownsAgreementKey } from './identity';
import { findSecrets, type OneTimeKey, type Prekeys } from './prekeys';
import {
  concat,
  decapsulate,
  encapsulate,
  equal,
  hkdf,
  type KeyPair,
  kemKeys,
  ML_KEM_BYTES,
  type RandomBytes,
  sha256,
} from './primitives';

/**
 * The result of a handshake: the hash of everything public in it, which identifies the session, and the root key, with
 * which its ratchet begins.
 */
type Agreed = { transcript: Bytes; root: Bytes };

/** The first 8 bytes of the hash that identifies the session. Each message names its session by them. */
export const tagOf = (transcript: Bytes): Bytes => transcript.slice(0, 8);

/**
 * Begins a handshake as A, the person who writes first. `opening` contains what B needs to complete it, and is sent
 * with every message until B has answered.
 */
export function openHandshake(
  { signing, agreement, agreementSignature }: Identity,
  bundle: Bundle,
  random: RandomBytes,
): Agreed & { opening: Bytes } {
  const ephemeral = agreementKeys(random(32));
  // Pick the one-time key at random, because other people get the same key bundle, and should use other keys from it.
  const choice = new DataView(random(4).buffer).getUint32(0) % bundle.one_time_keys.length;
  const oneTime = bundle.one_time_keys[choice]!;
  const kem = encapsulate(bundle.kem_key, random);

  const transcript = transcriptOf({
    a: { identity: signing.public, agreement: agreement.public },
    b: { identity: bundle.identity_key, agreement: bundle.agreement_key },
    prekey: bundle.prekey,
    kemKey: bundle.kem_key,
    oneTime,
    ephemeral: ephemeral.public,
    kemCiphertext: kem.ciphertext,
  });
  const root = rootOf(transcript, [
    agree(agreement.secret, bundle.prekey),
    agree(ephemeral.secret, bundle.agreement_key),
    agree(ephemeral.secret, bundle.prekey),
    agree(ephemeral.secret, oneTime),
    kem.secret,
  ]);
  const opening = frame(
    FIRST_HANDSHAKE_MESSAGE_LABEL,
    signing.public,
    agreement.public,
    agreementSignature,
    bundle.prekey,
    oneTime,
    ephemeral.public,
    kem.ciphertext,
  );
  return { transcript, root, opening };
}

/**
 * Completes the handshake as B, who published the key bundle. The one-time key is not marked as used here, but only
 * after the message was authenticated.
 */
export function acceptHandshake(
  { signing, agreement }: Identity,
  prekeys: Prekeys,
  sender: Did,
  opening: Bytes,
): Agreed & { prekey: KeyPair; oneTime: OneTimeKey; peerKey: Bytes } {
  const [identityA, agreementA, signature, prekey, oneTime, ephemeral, kemCiphertext] = unframe(
    FIRST_HANDSHAKE_MESSAGE_LABEL,
    opening,
    [32, 32, 64, 32, 32, 32, ML_KEM_BYTES.ciphertext],
  );
  if (didFromIdentityKey(identityA) !== sender || !ownsAgreementKey(identityA, agreementA, signature))
    throw new CryptoError('signature verification failed');
  const secrets = findSecrets(prekeys, prekey, oneTime);
  if (!secrets) throw new CryptoError('session not established');

  const { medium, single } = secrets;
  const kem = kemKeys(medium.kemSeed);
  const transcript = transcriptOf({
    a: { identity: identityA, agreement: agreementA },
    b: { identity: signing.public, agreement: agreement.public },
    prekey,
    kemKey: kem.public,
    oneTime,
    ephemeral,
    kemCiphertext,
  });
  // This handshake already began a session, which was deleted since. If it were accepted again, messages of that
  // session could be shown a second time.
  if (single.tags.some((tag) => equal(tag, tagOf(transcript)))) throw new CryptoError('session not established');
  const root = rootOf(transcript, [
    agree(medium.agreement.secret, agreementA),
    agree(agreement.secret, ephemeral),
    agree(medium.agreement.secret, ephemeral),
    agree(single.keys.secret, ephemeral),
    decapsulate(kem.secret, kemCiphertext),
  ]);
  return { transcript, root, prekey: medium.agreement, oneTime: single, peerKey: identityA };
}

const FIRST_HANDSHAKE_MESSAGE_LABEL = 'halvex/opening/1';

type Side = { identity: Bytes; agreement: Bytes };
/**
 * The hash of everything public in the handshake. It is part of the root key and of every message. So two devices can
 * only talk if both mean the same two people and the same keys.
 */
function transcriptOf(p: {
  a: Side;
  b: Side;
  prekey: Bytes;
  kemKey: Bytes;
  oneTime: Bytes;
  ephemeral: Bytes;
  kemCiphertext: Bytes;
}): Bytes {
  const sides = [p.a.identity, p.a.agreement, p.b.identity, p.b.agreement];
  const keys = [p.prekey, p.kemKey, p.oneTime, p.ephemeral, p.kemCiphertext];
  return sha256(frame('halvex/handshake/1', REQUIRED_CIPHER_SUITE, ...sides, ...keys));
}

/** Derives the root key. 32 bytes of 0xff come first, so that the input is never a valid curve point (X3DH, section 2.2). */
const rootOf = (transcript: Bytes, secrets: readonly Bytes[]): Bytes =>
  hkdf(concat(new Uint8Array(32).fill(0xff), ...secrets), undefined, transcript, 32);
