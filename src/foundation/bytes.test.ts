import { expect, test } from 'vitest';
import {
  checksum32,
  fromBase64,
  fromBase64Url,
  fromHex,
  fromUtf8,
  randomBytes,
  randomHex,
  randomIntBelow,
  sha256Hex,
  sha256HexAsync,
  toBase64,
  toBase64Url,
  toHex,
  utf8,
} from './bytes';
import { hmacSha256Hex } from './hmacSha256Hex';

test('bytes encoded as hex, base64 or base64url decode to the same bytes', () => {
  for (const length of [0, 1, 2, 3, 4, 31, 100_001]) {
    const bytes = randomBytes(length);
    const copies = [fromHex(toHex(bytes)), fromBase64(toBase64(bytes)), fromBase64Url(toBase64Url(bytes))];
    for (const copy of copies) expect(Buffer.compare(copy!, bytes)).toBe(0);
  }
  expect(toBase64Url(Uint8Array.of(251, 255))).toBe('-_8');
  expect(fromUtf8(utf8('\ufeff你好 🔥'))).toBe('\ufeff你好 🔥');
});

test.each([
  ['hex with an odd number of digits', fromHex, 'abc'],
  ['hex with a letter beyond f', fromHex, '0g'],
  ['base64 without its padding', fromBase64, 'aGk'],
  ['base64 with padding in the middle', fromBase64, 'aG==aGk='],
  ['base64 with a space', fromBase64, 'aG k'],
  ['base64 whose unused last bits are not 0', fromBase64, 'aGl='],
  ['base64url with padding', fromBase64Url, 'aGk='],
  ['base64url with characters of standard base64', fromBase64Url, '+/8'],
  ['base64url with one character too many', fromBase64Url, 'aGkxa'],
])('decoding %s returns null', (_what, read, text) => {
  expect(read(text)).toBe(null);
});

test('decoding UTF-8 that ends in the middle of a character returns null', () =>
  expect(fromUtf8(utf8('你').subarray(0, 2))).toBe(null));

test('hashes match published test vectors', async () => {
  const abc = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
  expect([sha256Hex('abc'), sha256Hex(utf8('abc')), await sha256HexAsync('abc')]).toEqual([abc, abc, abc]);
  // Test case 2 of RFC 4231, which has test vectors for HMAC.
  expect(hmacSha256Hex('Jefe', 'what do ya want for nothing?')).toBe(
    '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843',
  );
  expect(['', 'abc', 'bac'].map(checksum32)).toEqual([0, 4_294_967_199, 4_294_967_199]);
});

test('random values have the requested length and range', () => {
  expect([randomHex().length, randomHex(8).length, randomIntBelow(1)]).toEqual([32, 16, 0]);
  const draws = new Set(Array.from({ length: 200 }, () => randomIntBelow(3)));
  expect([...draws].sort()).toEqual([0, 1, 2]);
  for (const bound of [0, 2.5, 2 ** 32]) expect(() => randomIntBelow(bound)).toThrow(`Invalid maxExclusive: ${bound}`);
});
