/**
 * The Double Ratchet (section 3 of its public description): a chain of message keys in each direction, and a new key
 * agreement whenever the direction changes. After that, a thief who copied the keys and only listens cannot decrypt any
 * more. All functions are pure: they return the next state and leave the former one unchanged.
 */
import type { Bytes } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { type Chain, chainCodec, isSkipped, skippedCodec, skipTo, step, takeKey } from './chain';
import { bytes, count, list, optional, record, type Value } from './codec';
import { agree, agreementKeys } from './curves';
import { equal, hkdf, type KeyPair, keyPair, type RandomBytes } from './primitives';

export const headerCodec = record({
  /** The ratchet key that the sender of this message uses now. */
  dh: bytes(32),
  /**
   * How many messages the sender encrypted with their previous chain. The receiver needs this number to keep the keys of those that have
   * not arrived yet.
   */
  pn: count,
  n: count,
});
export type Header = Value<typeof headerCodec>;

export const ratchetCodec = record({
  root: bytes(32),
  /**
   * Our ratchet key. When the peer's next ratchet key arrives, ours is deleted, because it is useless from then on. Our
   * next message creates a new one.
   */
  own: optional(keyPair),
  peer: optional(bytes(32)),
  sending: optional(chainCodec),
  receiving: optional(chainCodec),
  previousCount: count,
  skipped: list(skippedCodec),
});
export type Ratchet = Value<typeof ratchetCodec>;

const noKeysYet = { own: null, peer: null, sending: null, receiving: null, previousCount: 0, skipped: [] };

/** The first state of a session: for A, who began the handshake, and for B, whose prekey is B's first ratchet key. */
export const ratchetOfA = (root: Bytes, prekeyB: Bytes): Ratchet => ({ ...noKeysYet, root, peer: prekeyB });
export const ratchetOfB = (root: Bytes, prekeyB: KeyPair): Ratchet => ({ ...noKeysYet, root, own: prekeyB });

export function nextToSend(
  ratchet: Ratchet,
  random: RandomBytes,
): { ratchet: Ratchet; header: Header; messageKey: Bytes } {
  let { own, root, sending } = ratchet;
  if (!own || !sending) {
    // Without a ratchet key of the peer there is no shared secret to encrypt with.
    if (!ratchet.peer) throw new CryptoError('session not established');
    own = agreementKeys(random(32));
    [root, sending] = stepRootKey(root, agree(own.secret, ratchet.peer));
  }
  const { messageKey, next } = step(sending);
  return {
    ratchet: { ...ratchet, own, root, sending: next },
    header: { dh: own.public, pn: ratchet.previousCount, n: sending.n },
    messageKey,
  };
}

export function keyToOpen(ratchet: Ratchet, { dh, pn, n }: Header): { ratchet: Ratchet; messageKey: Bytes } {
  const isKnown = (ratchet.peer && ratchet.receiving && equal(ratchet.peer, dh)) || isSkipped(ratchet.skipped, n, dh);
  const turned = isKnown ? ratchet : takePeerKey(ratchet, dh, pn);
  const { messageKey, chain, skipped } = takeKey(turned.receiving!, turned.skipped, n, dh);
  return { ratchet: { ...turned, receiving: chain, skipped }, messageKey };
}

function takePeerKey(ratchet: Ratchet, dh: Bytes, pn: number): Ratchet {
  const { own, peer, receiving, sending, skipped } = ratchet;
  // The peer makes a new ratchet key only as an answer to a new one of ours, so this message is invalid.
  if (!own) throw new CryptoError('decryption failure or authentication tag mismatch');
  const kept = peer && receiving ? skipTo(receiving, pn, peer, skipped).skipped : skipped;
  const [root, chain] = stepRootKey(ratchet.root, agree(own.secret, dh));
  return {
    root,
    own: null,
    peer: dh,
    sending: null,
    receiving: chain,
    previousCount: sending?.n ?? 0,
    skipped: kept,
  };
}

/** Derives the next root key and a new chain (KDF_RK in section 5.2). */
function stepRootKey(root: Bytes, agreed: Bytes): [root: Bytes, chain: Chain] {
  const output = hkdf(agreed, root, 'halvex/dr/root/1', 64);
  return [output.slice(0, 32), { key: output.slice(32), n: 0 }];
}
