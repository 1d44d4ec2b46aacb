/*
 * Checks that the two accepted kinds of secret lead to the same account, and that other text gives
 * null.
 */
import { expect, test } from 'vitest';
import { createCryptoEngine } from '../crypto/core/CryptoEngine';
import { readSecret } from './readSecret';
import { deriveKeys } from './seedDerivation';
import '../crypto/core/testing/ready';

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';

test('typed or scanned text is recognised as a recovery phrase, a private key or neither', async () => {
  const { quorSeedHex, evmAddress } = await deriveKeys(RECOVERY_PHRASE);
  // Fixed random bytes and a fixed time suffice, because the identity comes from the imported key.
  // The DID that the engine gives is the expected value below.
  const engine = createCryptoEngine({ random: (length) => new Uint8Array(length), now: () => 0 });
  const { did } = JSON.parse(engine.import_private_key(quorSeedHex, 'Ann'));
  // Gives text such as "1. TEST," with line breaks, as copied from a numbered list.
  const numbered = RECOVERY_PHRASE.split(' ').map((word, i) => `${i + 1}. ${word.toUpperCase()}`);
  expect(await readSecret(numbered.join(',\n'))).toEqual({ mnemonic: RECOVERY_PHRASE, quorSeedHex, evmAddress, did });
  const key = { mnemonic: '', evmAddress: '', quorSeedHex, did };
  expect(await readSecret(`0xquor_sec_${quorSeedHex.slice(2).toUpperCase()}`)).toEqual(key);
  // The third text is one digit short. The last has twelve words of the list, but a wrong
  // checksum.
  for (const text of ['', 'hello', quorSeedHex.slice(0, -1), 'test '.repeat(12)])
    expect(await readSecret(text)).toBe(null);
});
