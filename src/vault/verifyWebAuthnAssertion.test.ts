/*
 * Builds a complete assertion with Node's own crypto and feeds it to the verifier, so no sensor or
 * browser prompt is needed. Each row of the table changes one part of an otherwise valid answer,
 * either before signing or after it, and states the verdict. The DER conversion is tested
 * separately with signatures written out by hand, because a generated signature has random lengths
 * and rarely hits a chosen edge case.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { expect, test } from 'vitest';
import { fromHex, toBase64, toBase64Url, utf8 } from '../foundation/bytes';
import { derToRawEcdsa, verifyWebAuthnAssertion } from './verifyWebAuthnAssertion';

const challenge = new Uint8Array(32).fill(7);
const expected = { challenge, origin: 'https://halvex.example', rpId: 'halvex.example' };
const clientData = { type: 'webauthn.get', origin: expected.origin, challenge: toBase64Url(challenge) };
/**
 * Copies first, so that the ArrayBuffer holds exactly these bytes. The buffer behind a Node Buffer
 * can be larger than the view on it.
 */
const buffer = (bytes: Uint8Array) => new Uint8Array(bytes).buffer;

/** Answers like a fingerprint sensor, with a signature by a new key. */
async function answer(
  keyType: 'ec' | 'rsa',
  changes: { client?: object; flags?: number; rpId?: string; late?: number },
) {
  const { privateKey, publicKey } =
    keyType === 'ec'
      ? generateKeyPairSync('ec', { namedCurve: 'P-256' })
      : generateKeyPairSync('rsa', { modulusLength: 2_048 });
  const digest = async (data: BufferSource) => new Uint8Array(await crypto.subtle.digest('SHA-256', data));
  const client = utf8(JSON.stringify({ ...clientData, ...changes.client }));
  const rpHash = await digest(utf8(changes.rpId ?? expected.rpId));
  // 32 bytes of hash, one byte of flags and a four-byte counter make 37, the shortest length the
  // verifier accepts. Flags 5 = 1 + 4: present and verified.
  const authenticator = new Uint8Array([...rpHash, changes.flags ?? 5, 0, 0, 0, 1]);
  const signature = sign('sha256', new Uint8Array([...authenticator, ...(await digest(client))]), privateKey);
  // Must come after signing: the last counter byte turns from 1 to 2, while the signature still
  // covers 1.
  authenticator[36]! += changes.late ?? 0;
  const key = {
    spkiBase64: toBase64(publicKey.export({ type: 'spki', format: 'der' })),
    alg: keyType === 'ec' ? -7 : -257,
  };
  return verifyWebAuthnAssertion(
    { clientDataJSON: buffer(client), authenticatorData: buffer(authenticator), signature: buffer(signature) },
    { ...expected, key },
  );
}

test.each<[what: string, changes: Parameters<typeof answer>[1], holds: boolean]>([
  ['a valid signature is accepted', {}, true],
  ['a signature for another site is refused', { client: { origin: 'https://evil.example' } }, false],
  ['a signature for another challenge is refused', { client: { challenge: toBase64Url(new Uint8Array(32)) } }, false],
  ['a signature from registering a fingerprint is refused', { client: { type: 'webauthn.create' } }, false],
  ['a signature for another domain is refused', { rpId: 'evil.example' }, false],
  ['a signature without a check of the finger or face is refused', { flags: 1 }, false],
  ['data that was changed after signing is refused', { late: 1 }, false],
])(
  'a biometric signature is accepted only if it was made for this site and this challenge: %s',
  async (_what, changes, holds) => {
    expect(await answer('ec', changes)).toBe(holds);
    // RSA repeats just the valid row. Five of the six refusals are decided before the verifier
    // looks at the key.
    if (holds) expect(await answer('rsa', changes)).toBe(holds);
  },
);

test('ECDSA signatures are converted from DER to two numbers of fixed length', () => {
  const bytes = (hex: string) => fromHex(hex)!;
  const [r, s] = ['ff'.repeat(32), 'ab'];
  const raw = bytes(r + s.padStart(64, '0'));
  // 0x21 announces 33 bytes: a zero, then the 32 of r. The single byte of s must end up in the
  // last place of 64.
  expect(derToRawEcdsa(bytes(`3026022100${r}0201${s}`))).toEqual(raw);
  expect(derToRawEcdsa(bytes(`308126022100${r}0201${s}`))).toEqual(raw);
  expect(derToRawEcdsa(raw)).toBe(raw);
  expect(() => derToRawEcdsa(bytes(`3026032100${r}0201${s}`))).toThrow('r marker');
  // Here the extra byte is ff instead of zero, so it counts as a digit and r has 33.
  expect(() => derToRawEcdsa(bytes(`30260221ff${r}0201${s}`))).toThrow('overflow');
  expect(() => derToRawEcdsa(bytes('3000'))).toThrow('Invalid DER ECDSA signature');
});
