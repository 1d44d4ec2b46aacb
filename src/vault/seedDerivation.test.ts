/*
 * Pins down how a recovery phrase turns into a wallet address, a private key and a DID, using
 * fixed examples. Any change to these results would lead existing users to a different account, so
 * the expected values must stay as they are. Derivation and validation are tested apart, because
 * deriving keys does not check the phrase.
 */
import { expect, test } from 'vitest';
import {
  deriveDid,
  deriveDidFromSeedHex,
  deriveKeys,
  eip55Address,
  evmAddressFromMnemonic,
  generate12Words,
  isValidMnemonic,
} from './seedDerivation';

const phrase = `${'abandon '.repeat(11)}about`;
const seed = '0xcad65a42f947b8ad60834a5a56d9999b31deb7ee4d2de47634c99122fbe8f8db';
const address = '0x9858EfFD232B4033E47d90003D41EC34EcaEda94';
const did = 'did:quor:6ba8b859ba0e827383220b02a6bb5dba';

test('a recovery phrase always gives the same wallet address, private key and DID, no matter how it is typed', async () => {
  expect(await deriveKeys(phrase)).toEqual({ evmAddress: address, quorSeedHex: seed });
  expect(await deriveKeys(`  ${phrase.toUpperCase()}\n`)).toEqual({ evmAddress: address, quorSeedHex: seed });
  expect(await deriveDid(phrase)).toBe(did);
  expect(evmAddressFromMnemonic(phrase)).toBe(address);
  expect(deriveDidFromSeedHex(seed)).toBe(did);
  // The key is also accepted without 0x and with spaces around it.
  expect(deriveDidFromSeedHex(` ${seed.slice(2)} `)).toBe(did);
});

test('any text gives a private key, so a recovery phrase with a second space between two words gives another key', async () => {
  // Only the first space is doubled. Case and outer spaces are evened out before the derivation,
  // but inner spaces are not, so callers such as `readSecret` clean the text first.
  const { quorSeedHex } = await deriveKeys(phrase.replace(' ', '  '));
  expect(quorSeedHex).toMatch(/^0x[0-9a-f]{64}$/);
  expect(quorSeedHex).not.toBe(seed);
});

// The last three are one digit short, one byte too long, and of the right length but with a letter
// that is no hex digit.
test.each(['', '0x', seed.slice(0, -1), `${seed}00`, `g${seed.slice(3)}`])(
  'deriving a DID from the malformed private key %j fails',
  (text) => {
    expect(() => deriveDidFromSeedHex(text)).toThrow('invalid key or nonce length');
  },
);

// Two correctly written wallet addresses from the EIP-55 standard.
test.each(['0x5aAeb6053F3E94C9b9A09f33669435E7Ef1BeAed', '0xdbF03B407c01E7cD3CBea99509d93f8DDDC8C6FB'])(
  'a wallet address gets the right upper and lower case letters, which are its checksum: %s',
  (published) => expect(eip55Address(published.slice(2).toLowerCase())).toBe(published),
);

// Validation forgives extra spaces between words, which derivation does not. The refused phrases
// have a wrong checksum, eleven words, thirteen words, and a word that is not in the list.
test.each([
  [phrase, true],
  [`  ${phrase.toUpperCase().replaceAll(' ', '   ')} `, true],
  ['abandon '.repeat(12), false],
  [phrase.replace('abandon ', ''), false],
  [`abandon ${phrase}`, false],
  [phrase.replace('about', 'halvex'), false],
  ['', false],
])('a recovery phrase is valid only with twelve words of the list and the right checksum: %j (%s)', (text, valid) => {
  expect(isValidMnemonic(text)).toBe(valid);
});

test('new recovery phrases are valid and random', () => {
  const [a, b] = [generate12Words(), generate12Words()];
  expect([isValidMnemonic(a), isValidMnemonic(b), a !== b]).toEqual([true, true, true]);
});
