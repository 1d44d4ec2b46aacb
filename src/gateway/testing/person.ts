import { identityFromSeed, signLogin } from '../../crypto/core/identity';
import { randomBytes, randomHex, toHex } from '../../foundation/bytes';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { AuthSigner } from '../GatewayClient';
import '../../crypto/core/testing/ready';

/** A person with their own keys, who can log in and write messages. */
export function createPerson(seed = randomBytes(32)) {
  const identity = identityFromSeed(seed);
  const { did } = identity;
  const identity_key = toHex(identity.signing.public);
  const sign: AuthSigner = async (challenge, gatewayDid, ts) => ({
    did,
    identity_key,
    signature: signLogin(identity, challenge, gatewayDid, ts),
    ts,
  });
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
