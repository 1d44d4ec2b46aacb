/**
 * How two people who never spoke agree on a secret while one of them is away: an authenticated key agreement (X3DH)
 * with a post-quantum secret mixed in, as in PQXDH. A writes first; B published a bundle.
 */
import type { Bytes } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import type { Bundle } from './bundle';
import { SUITE } from './codec';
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
  KEM,
  type KeyPair,
  kemKeys,
  type RandomBytes,
  sha256,
} from './primitives';

/** The transcript names the session; the root key starts its ratchet. */
type Agreed = { transcript: Bytes; root: Bytes };

/** The first bytes of the transcript, by which messages name their session. */
export const tagOf = (transcript: Bytes): Bytes => transcript.slice(0, 8);

/** A's side. The opening is what B needs, and goes with every message until B has answered. */
export function openHandshake(
  { signing, agreement, agreementSignature }: Identity,
  bundle: Bundle,
  random: RandomBytes,
): Agreed & { opening: Bytes } {
  const ephemeral = agreementKeys(random(32));
  // At random, so that two people who hold the same bundle seldom pick the same.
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
    OPENING,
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

/** B's side. The one-time key is to be marked as used once the message has proved genuine. */
export function acceptHandshake(
  { signing, agreement }: Identity,
  prekeys: Prekeys,
  sender: Did,
  opening: Bytes,
): Agreed & { prekey: KeyPair; oneTime: OneTimeKey; peerKey: Bytes } {
  const [identityA, agreementA, signature, prekey, oneTime, ephemeral, kemCiphertext] = unframe(OPENING, opening, [
    32,
    32,
    64,
    32,
    32,
    32,
    KEM.ciphertext,
  ]);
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
  // It opened a session before, which is gone: a second one would show its messages again.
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

const OPENING = 'halvex/opening/1';

type Side = { identity: Bytes; agreement: Bytes };
/**
 * Everything public that went in. Bound into the root key and every message, it makes sure that both sides mean the
 * same two people and the same keys, whoever carried them.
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
  return sha256(frame('halvex/handshake/1', SUITE, ...sides, ...keys));
}

/** X3DH, section 2.2: 32 bytes of value 255 lead, so that the input is no valid point of the curve. */
const rootOf = (transcript: Bytes, secrets: readonly Bytes[]): Bytes =>
  hkdf(concat(new Uint8Array(32).fill(0xff), ...secrets), undefined, transcript, 32);
