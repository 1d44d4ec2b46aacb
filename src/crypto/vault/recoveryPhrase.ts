/** Twelve words from which a whole account follows. Everything here is the same on every device. */
import { generateMnemonic, validateMnemonic } from '@scure/bip39';
import { wordlist } from '@scure/bip39/wordlists/english.js';
import { toHex, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { seedFromText, seedToText, signingKeysFromSeed } from '../core/identity';
import { pbkdf2 } from './pbkdf2';

const SEED_DERIVATION_SALT = 'Kelpworth lux v3';

export const generate12Words = (): string => generateMnemonic(wordlist, 128);

/** Words as people copy them, with numbers, commas and line breaks between them. */
export const sanitizeMnemonic = (text: string): string =>
  text
    .replace(/[^a-z]+/gi, ' ')
    .trim()
    .toLowerCase();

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

/** A 64-digit seed, or one of 128 from older accounts. */
const PRIVATE_KEY = /^(0x)?(quor_sec_)?([0-9a-f]{64}){1,2}$/i;
export const isPrivateKey = (text: string): boolean => PRIVATE_KEY.test(text.trim());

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
