/** The seed that an account follows from. The page reads it too, before there is a worker. */
import { type Bytes, fromHex, toHex } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { hkdf } from './primitives';

/** The secret half of the Ed25519 key whose hash is the DID. */
export const signingSecretOf = (seed: Uint8Array): Bytes => hkdf(seed, undefined, 'halvex/identitykey/ed25519/1', 32);

/** The text in which a secret key is shown, scanned and typed: the seed in hex, 32 or 64 bytes. */
export const seedToText = (seed: Uint8Array): string => `0x${toHex(seed)}`;

/** Takes no half of a key, and no nothing: either would make an account that others can guess. */
export function seedFromText(text: string): Bytes {
  const digits = text
    .trim()
    .replace(/^0x/i, '')
    .replace(/^quor_sec_/i, '');
  const seed = /^([0-9a-f]{64}){1,2}$/i.test(digits) ? fromHex(digits) : null;
  if (!seed) throw new CryptoError('invalid key or nonce length');
  return seed;
}
