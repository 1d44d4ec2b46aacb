/**
 * The seed, from which all keys of an account are derived. The page uses this file, too, when no crypto worker is
 * running yet.
 */
import { type Bytes, fromHex, toHex } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { hkdf } from './primitives';

/** The secret part of the Ed25519 key whose hash is the DID. */
export const signingSecretOf = (seed: Uint8Array): Bytes => hkdf(seed, undefined, 'halvex/identitykey/ed25519/1', 32);

/** The seed as text for showing, scanning and typing: 32 or 64 bytes in hex. */
export const seedToText = (seed: Uint8Array): string => `0x${toHex(seed)}`;

/** Refuses incomplete and empty keys, because anybody could guess them and open the account. */
export function seedFromText(text: string): Bytes {
  const digits = text
    .trim()
    .replace(/^0x/i, '')
    .replace(/^quor_sec_/i, '');
  const seed = /^([0-9a-f]{64}){1,2}$/i.test(digits) ? fromHex(digits) : null;
  if (!seed) throw new CryptoError('invalid key or nonce length');
  return seed;
}
