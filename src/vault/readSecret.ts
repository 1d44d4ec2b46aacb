import { seedFromText, seedToText } from '../crypto/core/seed';
import type { Did } from '../foundation/records';
import { isPrivateKey, sanitizeMnemonic } from './secretText';
import { deriveDidFromSeedHex, deriveKeys, isValidMnemonic } from './seedDerivation';

export type AccountKeys = { mnemonic: string; evmAddress: string; quorSeedHex: string; did: Did };

/** Derives the account's keys from its recovery phrase, or from the private key of an account without one. Null if the text is neither. */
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
