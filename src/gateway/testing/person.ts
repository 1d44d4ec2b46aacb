import { ed25519 } from '@noble/curves/ed25519.js';
import { randomBytes, randomHex, toHex, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { AuthSigner } from '../GatewayClient';

const framed = (text: string) => {
  const bytes = utf8(text);
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, bytes.length);
  return [...length, ...bytes];
};

/** Somebody with keys of their own, who can log in and write. */
export function createPerson() {
  const secretKey = randomBytes(32);
  const publicKey = ed25519.getPublicKey(secretKey);
  const identity_key = toHex(publicKey);
  const did = didFromIdentityKey(publicKey);
  const sign: AuthSigner = async (challenge, gatewayDid, ts) => {
    const frame = Uint8Array.from(['halvex/auth/1', challenge, gatewayDid, String(ts)].flatMap(framed));
    return { did, identity_key, signature: toHex(ed25519.sign(frame, secretKey)), ts };
  };
  const write = (recipient_did: Did, text: string): CipherEnvelope => ({
    type: 'MESSAGE',
    sender_did: did,
    recipient_did,
    id: randomHex(),
    text,
  });
  return { did, identity_key, sign, write };
}
export type Person = ReturnType<typeof createPerson>;
