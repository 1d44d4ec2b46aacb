/**
 * Derives from a recovery phrase the account's private key, its DID and a wallet address. The phrase is not checked here: any text gives a
 * key, so check typed phrases with `isValidMnemonic` first.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { pbkdf2 } from '@noble/hashes/pbkdf2.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { keccak_256 } from '@noble/hashes/sha3.js';
import { HDKey } from '@scure/bip32';
import { generateMnemonic, validateMnemonic } from '@scure/bip39';
import { wordlist } from '@scure/bip39/wordlists/english.js';
import { seedFromText, seedToText, signingSecretOf } from '../crypto/core/seed';
import { toHex, utf8 } from '../foundation/bytes';
import { didFromIdentityKey } from '../foundation/did';
import type { Did } from '../foundation/records';

const SEED_DERIVATION_SALT = 'Kelpworth lux v3';
const RECOVERY_PHRASE_HASH_ROUNDS = 2048;
const ETHEREUM_ADDRESS_DERIVATION_PATH = "m/44'/60'/0'/0/0";

const normalize = (phrase: string): string => phrase.trim().toLowerCase();

/** 12 English words as defined by BIP39, with 128 random bits. */
export const generate12Words = (): string => generateMnemonic(wordlist, 128);

export function isValidMnemonic(text: string): boolean {
  const words = normalize(text).split(/\s+/);
  return words.length === 12 && validateMnemonic(words.join(' '), wordlist);
}

export async function deriveKeys(phrase: string): Promise<{ evmAddress: string; quorSeedHex: string }> {
  const text = normalize(phrase);
  const evmAddress = evmAddressFromMnemonic(text);
  const key = await crypto.subtle.importKey('raw', utf8(text), 'PBKDF2', false, ['deriveBits']);
  const salt = utf8(SEED_DERIVATION_SALT);
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-512', salt, iterations: RECOVERY_PHRASE_HASH_ROUNDS },
    key,
    256,
  );
  return { evmAddress, quorSeedHex: seedToText(new Uint8Array(bits)) };
}

/**
 * Derives the DID from the seed of the private key, like the crypto worker, but without its large library, which the page would have to
 * load.
 */
export const deriveDidFromSeedHex = (seedText: string): Did =>
  didFromIdentityKey(ed25519.getPublicKey(signingSecretOf(seedFromText(seedText))));

export const deriveDid = async (phrase: string): Promise<Did> =>
  deriveDidFromSeedHex((await deriveKeys(phrase)).quorSeedHex);

export function evmAddressFromMnemonic(phrase: string): string {
  // Derives the seed as defined by BIP39. The function of the `bip39` package is not used, because it refuses texts that are no valid
  // phrase.
  const seed = pbkdf2(sha512, utf8(phrase.normalize('NFKD')), utf8('mnemonic'), {
    c: RECOVERY_PHRASE_HASH_ROUNDS,
    dkLen: 64,
  });
  const { privateKey } = HDKey.fromMasterSeed(seed).derive(ETHEREUM_ADDRESS_DERIVATION_PATH);
  if (!privateKey) throw new Error('Failed to derive HD key');
  const point = secp256k1.getPublicKey(privateKey, false);
  return eip55Address(toHex(keccak_256(point.subarray(1)).subarray(-20)));
}

/** In a wallet address, upper and lower case of the letters are a checksum (EIP-55). */
export function eip55Address(digits: string): string {
  const hash = toHex(keccak_256(utf8(digits)));
  return `0x${Array.from(digits, (digit, i) => (Number.parseInt(hash[i]!, 16) >= 8 ? digit.toUpperCase() : digit)).join('')}`;
}
