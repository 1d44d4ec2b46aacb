import { expect, test } from 'vitest';
import { createCryptoEngine } from '../core/CryptoEngine';
import {
  deriveDid,
  deriveDidFromSeedHex,
  deriveKeys,
  generate12Words,
  isValidMnemonic,
  readSecret,
} from './recoveryPhrase';
import { sanitizeMnemonic } from './secretText';

const PHRASE = 'test test test test test test test test test test test junk';

test('a phrase gives its wallet address, and one seed however it is typed', async () => {
  const keys = await deriveKeys(PHRASE);
  // The first account that development chains hand out.
  expect(keys.evmAddress).toBe('0xf39Fd6e51aad88F6F4ce6aB8827279cffFb92266');
  expect(keys.quorSeedHex).toMatch(/^0x[0-9a-f]{64}$/);
  expect(await deriveKeys(` ${PHRASE.toUpperCase()}\n`)).toEqual(keys);
  expect(await deriveKeys(PHRASE.replace(' ', '  '))).not.toEqual(keys);
});

test('the crypto core gives a seed the same DID', async () => {
  const phrase = generate12Words();
  const { quorSeedHex } = await deriveKeys(phrase);
  const engine = createCryptoEngine({ random: (length) => new Uint8Array(length), now: () => 0 });
  const { did } = JSON.parse(engine.import_private_key(quorSeedHex, 'Ann'));
  expect(await deriveDid(phrase)).toBe(did);
  expect(deriveDidFromSeedHex(quorSeedHex.slice(2))).toBe(did);
});

test.each<[what: string, text: string, valid: boolean]>([
  ['as it was shown', PHRASE, true],
  ['in upper case with line breaks', PHRASE.toUpperCase().replaceAll(' ', '\n'), true],
  ['one word short', PHRASE.slice(5), false],
  ['a word that is in no list', PHRASE.replace('junk', 'jnuk'), false],
  ['a wrong checksum', PHRASE.replace('junk', 'test'), false],
])('a phrase %s', (_what, text, valid) => {
  expect(isValidMnemonic(text)).toBe(valid);
});

test('what people type or scan is a phrase, a private key or nothing', async () => {
  const { quorSeedHex, evmAddress } = await deriveKeys(PHRASE);
  const numbered = PHRASE.split(' ').map((word, i) => `${i + 1}. ${word}`);
  expect(sanitizeMnemonic(numbered.join(',\n'))).toBe(PHRASE);
  expect(await readSecret(numbered.join('\n'))).toMatchObject({ mnemonic: PHRASE, quorSeedHex, evmAddress });
  const key = { mnemonic: '', quorSeedHex, did: await deriveDid(PHRASE) };
  expect(await readSecret(`0xquor_sec_${quorSeedHex.slice(2).toUpperCase()}`)).toMatchObject(key);
  for (const text of ['', 'hello', quorSeedHex.slice(0, -1), 'test '.repeat(12)])
    expect(await readSecret(text)).toBe(null);
});
