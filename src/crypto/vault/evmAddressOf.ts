/** The wallet address that belongs to a recovery phrase. Loaded only when an account is made or restored. */
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { keccak_256 } from '@noble/hashes/sha3.js';
import { HDKey } from '@scure/bip32';
import { toHex, utf8 } from '../../foundation/bytes';
import { pbkdf2 } from './pbkdf2';

const WALLET_PATH = "m/44'/60'/0'/0/0";

/** Upper-case letters are the checksum (EIP-55). */
function eip55Address(digits: string): string {
  const hash = toHex(keccak_256(utf8(digits)));
  const letters = [...digits].map((digit, i) => (Number.parseInt(hash[i]!, 16) >= 8 ? digit.toUpperCase() : digit));
  return `0x${letters.join('')}`;
}

export async function evmAddressOf(phrase: string): Promise<string> {
  const seed = await pbkdf2(phrase.normalize('NFKD'), utf8('mnemonic'), 2_048, { hash: 'SHA-512', bits: 512 });
  const { publicKey } = HDKey.fromMasterSeed(seed).derive(WALLET_PATH);
  if (!publicKey) throw new Error('Failed to derive HD key');
  const point = secp256k1.Point.fromBytes(publicKey).toBytes(false);
  return eip55Address(toHex(keccak_256(point.subarray(1)).subarray(-20)));
}
