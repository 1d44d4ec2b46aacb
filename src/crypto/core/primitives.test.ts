/*
 * Checks the low-level building blocks of the crypto core against fixed values and against input
 * that they must refuse. Known results come first, then public keys and signatures in forms that a
 * lax library would accept, and then the safety number, the framing of bytes and the key chain.
 * The cases share the constants below, and apart from the key chain test, which carries its state
 * from one call to the next, they do not depend on an order of calls.
 */
import { expect, test } from 'vitest';
import { fromHex, toHex, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import { type Chain, type Skipped, takeKey } from './chain';
import { agree, sign, signingKeys, verifies } from './curves';
import { frame, unframe } from './frame';
import { hkdf, hmac, open, seal } from './primitives';
import { safetyNumber } from './safetyNumber';
import './testing/ready';

const hex = (digits: string) => fromHex(digits)!;
/**
 * Counts upwards from `from`. A Uint8Array wraps above 255, so a range has to end before that: the
 * highest one here, range(0xf0, 10), ends at 0xf9.
 */
const range = (from: number, length: number) => Uint8Array.from({ length }, (_, i) => from + i);

const signer = signingKeys(hex('9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60'));
const other = hex('3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c');
/**
 * 32 bytes of key (0x80 to 0x9f) followed by 12 bytes of nonce, the 44-byte layout that `seal` and
 * `open` split at byte 32.
 */
const box = Uint8Array.of(...range(0x80, 32), 7, 0, 0, 0, ...range(0x40, 8));
const sunscreen =
  "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.";

// The results are computed while this table is built, so an algorithm that throws stops the whole
// file from loading instead of failing one case. The HKDF case asks for 42 bytes, more than the 32
// of one SHA-256 block, so it also covers the second block. For ChaCha20-Poly1305 the last 16
// bytes are enough, because the tag depends on the complete ciphertext and on the additional data.
test.each([
  [
    'HKDF, RFC 5869, A.1',
    hkdf(new Uint8Array(22).fill(11), range(0, 13), range(0xf0, 10), 42),
    '3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865',
  ],
  [
    'HMAC, RFC 4231, 4.2',
    hmac(new Uint8Array(20).fill(11), utf8('Hi There')),
    'b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7',
  ],
  [
    'X25519, RFC 7748, 6.1',
    agree(
      hex('5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb'),
      hex('8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a'),
    ),
    '4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742',
  ],
  [
    'Ed25519, RFC 8032, 7.1, test 1',
    sign(signer, new Uint8Array()),
    'e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b',
  ],
  [
    'ChaCha20-Poly1305, RFC 8439, 2.8.2: the tag',
    seal(box, hex('50515253c0c1c2c3c4c5c6c7'), utf8(sunscreen)).slice(-16),
    '1ae10b594f09e26a7e902ecbd0600691',
  ],
])('each cryptographic algorithm gives the result that its standard names: %s', (_standard, result, expected) => {
  expect(toHex(result)).toBe(expected);
});

test('public keys of small order are refused, because they give the same secret to everybody', () => {
  // All points of small order (https://cr.yp.to/ecdh.html#validate): 0, 1, two of order 8, p - 1, p and p + 1.
  const smallOrderPoints = [
    '00'.repeat(32),
    `01${'00'.repeat(31)}`,
    'e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800',
    '5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157',
    ...['ec', 'ed', 'ee'].map((first) => `${first}${'ff'.repeat(30)}7f`),
  ];
  for (const point of smallOrderPoints)
    expect(() => agree(signer.secret, hex(point)), point).toThrow('decryption failure');
  // Three bytes are shorter than the 16-byte tag, so the library fails before it can compare
  // anything. The caller must still see the same error as for a wrong tag.
  expect(() => open(box, new Uint8Array(), new Uint8Array(3))).toThrow('decryption failure');
});

test('no signature is valid for a public key of small order', () => {
  // The y coordinates of all points of small order: 0, 1, p - 1, p and p + 1, and two of order 8.
  const smallOrder = [
    '00'.repeat(32),
    `01${'00'.repeat(31)}`,
    ...['ec', 'ed', 'ee'].map((first) => `${first}${'ff'.repeat(30)}7f`),
    '26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05',
    'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a',
  ];
  // A less strict verification would accept this signature for one message in eight, without any secret key.
  const fitsMany = Uint8Array.of(1, ...new Uint8Array(63));
  for (const point of smallOrder) {
    // The top bit of the last byte holds the sign of x. Each of the seven encodings is tried with
    // and without it, which gives 14 keys.
    for (const signBit of [0, 0x80]) {
      const key = hex(point).map((byte, i) => (i === 31 ? byte | signBit : byte));
      // This signature has the point with y = 1, the neutral element, and the number 0. The
      // equation then holds whenever hash times key is the neutral element: for a key of order 8,
      // when the hash is a multiple of 8. Among 100 messages, a lax check would accept about
      // twelve, so an empty list is no accident.
      const fitting = Array.from(range(0, 100)).filter((n) => verifies(fitsMany, Uint8Array.of(n), key));
      expect(fitting, toHex(key)).toEqual([]);
    }
  }
});

// The first two signatures share their first 32 bytes. Adding the order of the curve to the number
// leaves the product with the base point unchanged, so only a range check can tell them apart.
// Without it, anybody could turn one valid signature into a second one.
test.each([
  [
    'a signature that was not changed',
    true,
    'c77a03f5f6d94b0694a45c8eed19cea3af0a76030cde74f88bdc118598d82a273ce95dd5520916b5532100df4e0fd181eb9c00d19143325bc8012d939fb60605',
  ],
  [
    'a signature with the order of the curve added to its number',
    false,
    'c77a03f5f6d94b0694a45c8eed19cea3af0a76030cde74f88bdc118598d82a2729bd53326d6c280d2abef7812d09b096eb9c00d19143325bc8012d939fb60615',
  ],
  [
    'a signature with a point that is written as p + 1',
    false,
    'eeffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f05d76ece7c3e7a7a03e4785dfc6f5b553fc506964528e77f19eaab390405ba0a',
  ],
  [
    'a signature with a sign bit on a point that has no sign',
    false,
    '0100000000000000000000000000000000000000000000000000000000000080062cc88f64e6f5e68145b5935da01d1543921223a7c40b949040710be9084d0d',
  ],
])('a signature is only valid in its one correct form: %s (valid: %s)', (_form, valid, signature) => {
  expect(verifies(hex(signature), utf8('anything'), signer.public)).toBe(valid);
});

test('the safety number of two known keys is as expected, no matter which key comes first', () => {
  const [a, b] = [signer.public, other].map((identityKey) => ({ did: didFromIdentityKey(identityKey), identityKey }));
  const digits = '76539 78743 85875 48431 55479 24907 99690 04172 17040 24391 21151 91983';
  expect([safetyNumber(a!, b!), safetyNumber(b!, a!)]).toEqual([digits, digits]);
});

// The refused cases differ from the good one in a single respect each: a label of equal length,
// swapped lengths, a field too few, an empty field too many, a missing last byte, an extra byte,
// and no input.
test('values that were joined into bytes can only be read back with the right label and lengths', () => {
  const framed = frame('label', range(0, 2), range(9, 3));
  expect(toHex(framed)).toBe('000000056c6162656c000000020001000000030' + '90a0b');
  expect(unframe('label', framed, [2, 3])).toEqual([range(0, 2), range(9, 3)]);
  const refused: [string, Uint8Array, number[]][] = [
    ['lapel', framed, [2, 3]],
    ['label', framed, [3, 2]],
    ['label', framed, [2]],
    ['label', framed, [2, 3, 0]],
    ['label', framed.slice(0, -1), [2, 3]],
    ['label', Uint8Array.of(...framed, 0), [2, 3]],
    ['label', new Uint8Array(), []],
  ];
  for (const [label, bytes, lengths] of refused) expect(() => unframe(label, bytes, lengths)).toThrow('serialization');
});

test('a key chain keeps keys for 1,000 missing messages, gives each key once, and refuses a message if over 25,000 before it are missing', () => {
  const id = range(0, 8);
  const start: Chain = { key: range(0, 32), n: 0 };
  const inOrder = [0, 1, 2].map((n) => toHex(takeKey(start, [], n, id).messageKey));
  expect(new Set(inOrder).size).toBe(3);

  let state: { chain: Chain; skipped: readonly Skipped[] } = takeKey(start, [], 2, id);
  // The state is replaced only after `takeKey` returned. A refused message therefore leaves chain
  // and kept keys as they were, and the test can go on after each expected error.
  const take = (n: number) => {
    const { messageKey, ...rest } = takeKey(state.chain, state.skipped, n, id);
    state = rest;
    return toHex(messageKey);
  };
  expect([take(1), take(0)]).toEqual([inOrder[1], inOrder[0]]);
  expect(() => take(1)).toThrow('decryption failure');

  take(1_003);
  take(1_005);
  // First, messages 3 to 1,002 were missing, and then also 1,004. That is one too many, so the oldest kept key, number
  // 3, was deleted.
  expect(() => take(3)).toThrow('decryption failure');
  for (const n of [4, 1_004, 500, 1_002]) expect(take(n)).toMatch(/^[0-9a-f]{64}$/);
  expect(() => take(500)).toThrow('decryption failure');
  // The chain now stands at 1,006. Number 26,007 would leave 25,001 messages missing and is
  // refused, while 26,006 leaves exactly 25,000 and is accepted.
  expect(() => take(1_006 + 25_001)).toThrow('skipped-key window exceeded');
  expect(take(1_006 + 25_000)).toMatch(/^[0-9a-f]{64}$/);
});
