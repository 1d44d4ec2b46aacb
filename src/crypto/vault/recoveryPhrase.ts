/**
 * Twelve words from which a whole account follows, the same on every device. The word list and the curves weigh as much as all
 * screens of the gate: the page loads this file (and what imports it) when an account is made, restored or copied.
 */
import { generateMnemonic, validateMnemonic } from '@scure/bip39';
import { wordlist } from '@scure/bip39/wordlists/english.js';
import { toHex, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { seedFromText, seedToText, signingKeysFromSeed } from '../core/identity';
import { pbkdf2 } from './pbkdf2';
import { isPrivateKey, sanitizeMnemonic } from './secretText';

const SEED_DERIVATION_SALT = 'Kelpworth lux v3';

export const generate12Words = (): string => generateMnemonic(wordlist, 128);

/** Twelve words of the English list, with the right checksum. */
export function isValidMnemonic(text: string): boolean {
  const words = text.trim().toLowerCase().split(/\s+/);
  return words.length === 12 && validateMnemonic(words.join(' '), wordlist);
}

/** Takes the phrase as it stands but for the space around it: check and sanitise what was typed before. */
export async function deriveKeys(mnemonic: string): Promise<{ evmAddress: string; quorSeedHex: string }> {
  const phrase = mnemonic.trim().toLowerCase();
  const { evmAddressOf } = await import('./evmAddressOf');
  const seed = await pbkdf2(phrase, utf8(SEED_DERIVATION_SALT), 2_048, { hash: 'SHA-512' });
  return { evmAddress: await evmAddressOf(phrase), quorSeedHex: `0x${toHex(seed)}` };
}

export const deriveDidFromSeedHex = (seedHex: string): Did =>
  didFromIdentityKey(signingKeysFromSeed(seedFromText(seedHex)).public);

export const deriveDid = async (mnemonic: string): Promise<Did> =>
  deriveDidFromSeedHex((await deriveKeys(mnemonic)).quorSeedHex);

export type AccountKeys = { mnemonic: string; evmAddress: string; quorSeedHex: string; did: Did };

/** What follows from a phrase or, for an account without one, from its private key. Null when the text is neither. */
export async function readSecret(text: string): Promise<AccountKeys | null> {
  let keys = { mnemonic: '', evmAddress: '', quorSeedHex: '' };
  if (isPrivateKey(text)) {
    keys.quorSeedHex = seedToText(seedFromText(text));
  } else {
    const mnemonic = sanitizeMnemonic(text);
    if (!isValidMnemonic(mnemonic)) return null;
    keys = { mnemonic, ...(await deriveKeys(mnemonic)) };
  }
  return { ...keys, did: deriveDidFromSeedHex(keys.quorSeedHex) };
}
