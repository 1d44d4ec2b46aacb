/**
 * The Double Ratchet (section 3 of its public description): a chain of message keys each way, and a fresh key
 * agreement with every change of direction, after which a thief who only listens is shut out again. Pure: each
 * operation gives the next state, and who could not use the result keeps the old one.
 */
import type { Bytes } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { type Chain, chainCodec, isSkipped, skippedCodec, skipTo, step, takeKey } from './chain';
import { bytes, count, list, optional, record, type Value } from './codec';
import { agree, agreementKeys } from './curves';
import { equal, hkdf, type KeyPair, keyPair, type RandomBytes } from './primitives';

export const headerCodec = record({
  /** The sender's present ratchet key. */
  dh: bytes(32),
  /** How many messages its chain before this one had. */
  pn: count,
  n: count,
});
export type Header = Value<typeof headerCodec>;

export const ratchetCodec = record({
  root: bytes(32),
  /** Null from the peer's new key until we answer it: ours is made only then, and the old one is of no more use. */
  own: optional(keyPair),
  peer: optional(bytes(32)),
  sending: optional(chainCodec),
  receiving: optional(chainCodec),
  previousCount: count,
  skipped: list(skippedCodec),
});
export type Ratchet = Value<typeof ratchetCodec>;

const fresh = { own: null, peer: null, sending: null, receiving: null, previousCount: 0, skipped: [] };

/** B's prekey serves as B's first ratchet key. */
export const ratchetOfA = (root: Bytes, prekeyB: Bytes): Ratchet => ({ ...fresh, root, peer: prekeyB });
export const ratchetOfB = (root: Bytes, prekeyB: KeyPair): Ratchet => ({ ...fresh, root, own: prekeyB });

export function nextToSend(
  ratchet: Ratchet,
  random: RandomBytes,
): { ratchet: Ratchet; header: Header; messageKey: Bytes } {
  let { own, root, sending } = ratchet;
  if (!own || !sending) {
    // A session can be sent on only after something was agreed with the peer's key.
    if (!ratchet.peer) throw new CryptoError('session not established');
    own = agreementKeys(random(32));
    [root, sending] = turnRoot(root, agree(own.secret, ratchet.peer));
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
  // A peer makes a new key only in answer to a new one of ours.
  if (!own) throw new CryptoError('decryption failure or authentication tag mismatch');
  const kept = peer && receiving ? skipTo(receiving, pn, peer, skipped).skipped : skipped;
  const [root, chain] = turnRoot(ratchet.root, agree(own.secret, dh));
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

/** Section 5.2, KDF_RK. */
function turnRoot(root: Bytes, agreed: Bytes): [root: Bytes, chain: Chain] {
  const output = hkdf(agreed, root, 'halvex/dr/root/1', 64);
  return [output.slice(0, 32), { key: output.slice(32), n: 0 }];
}
