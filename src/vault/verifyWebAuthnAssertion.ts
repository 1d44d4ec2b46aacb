/** Checks on this device that its fingerprint or face sensor signed our challenge, as a server would do (W3C Web Authentication, 7.2). */
import { type Bytes, fromBase64Url, toBase64Url, utf8 } from '../foundation/bytes';
import { parseFields } from '../foundation/readers';

const WEBAUTHN_RS256_ALGORITHM_ID = -257;
/**
 * Bit masks for the flags byte, which follows the 32 bytes of the hash.
 */
const WEBAUTHN_USER_PRESENT_FLAG = 1;
const WEBAUTHN_USER_VERIFIED_FLAG = 4;

export type CredentialKey = { spkiBase64: string; alg: number };
export type Assertion = { clientDataJSON: ArrayBuffer; authenticatorData: ArrayBuffer; signature: ArrayBuffer };
type Expected = { challenge: Bytes; origin: string; rpId: string; key: CredentialKey };

const sha256 = async (data: BufferSource): Promise<Bytes> =>
  new Uint8Array(await crypto.subtle.digest('SHA-256', data));

/** Decodes base64url. Accepts standard base64, too. */
const base64UrlToBytes = (text: string) =>
  fromBase64Url(text.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, ''));

/**
 * Converts an ECDSA signature from the DER format of authenticators (RFC 3279, 2.2.3) to the format that browsers check: r followed by s.
 */
export function derToRawEcdsa(signature: Bytes, size = 32): Bytes {
  // At 64 bytes the signature counts as already converted, and the same array comes back, not a
  // copy.
  if (signature.length === 2 * size) return signature;
  // Eight bytes are the minimum: two for the sequence header, then marker, length and one digit
  // for each of r and s.
  if (signature.length < 8 || signature[0] !== 0x30) throw new Error('Invalid DER ECDSA signature');
  const lengthByte = signature[1]!;
  // A length byte below 0x80 is the length itself, so r starts at 2. Otherwise its low bits count
  // the length bytes that follow: 0x81 means one, so r starts at 3.
  let position = 2 + (lengthByte & 0x80 ? lengthByte & 0x7f : 0);
  const raw = new Uint8Array(2 * size);
  for (const [i, name] of ['r', 's'].entries()) {
    if (signature[position] !== 0x02) throw new Error(`Invalid DER ${name} marker`);
    const start = position + 2;
    // The end of this number is also where the marker of the next one is expected, so r has to be
    // read before s.
    position = start + signature[position + 1]!;
    let digits = signature.subarray(start, position);
    // DER puts a zero before a number whose top bit is set, to keep it positive. It isn't part of
    // the value. One digit is kept, so zero itself stays a byte.
    while (digits.length > 1 && digits[0] === 0) digits = digits.subarray(1);
    if (digits.length > size) throw new Error('ECDSA coordinate overflow');
    // Aligns to the right, and the zeros already in the array fill the rest. With size 32, an s of
    // one byte goes to 2 * 32 - 1 = 63.
    raw.set(digits, (i + 1) * size - digits.length);
  }
  return raw;
}

/** Whether the biometric signature is valid. Throws if the signature or the key is malformed. */
export async function verifyWebAuthnAssertion(assertion: Assertion, expected: Expected): Promise<boolean> {
  const { challenge, origin, rpId, key } = expected;
  const client = parseFields(new TextDecoder().decode(assertion.clientDataJSON));
  // The challenge is compared as base64url text without decoding, so it has to be spelled exactly
  // as toBase64Url spells it.
  if (client?.type !== 'webauthn.get' || client.origin !== origin || client.challenge !== toBase64Url(challenge))
    return false;

  const authenticator = new Uint8Array(assertion.authenticatorData);
  const rpHash = await sha256(utf8(rpId));
  // The length check comes first, so that the flags at index 32 exist. Bytes after the first 37
  // are allowed, and the signature covers them too.
  if (authenticator.length < 37 || rpHash.some((byte, i) => byte !== authenticator[i])) return false;
  if (!(authenticator[32]! & WEBAUTHN_USER_PRESENT_FLAG) || !(authenticator[32]! & WEBAUTHN_USER_VERIFIED_FLAG))
    return false;

  // The order matters, since the sensor signed this very sequence. The hash is taken from the
  // bytes as received: JSON that was parsed and written again could differ.
  const signed = new Uint8Array([...authenticator, ...(await sha256(assertion.clientDataJSON))]);
  const signature = new Uint8Array(assertion.signature);
  const spki = base64UrlToBytes(key.spkiBase64);
  // Text that can't be decoded gives false, while decoded bytes that aren't a key make importKey
  // reject.
  if (!spki) return false;
  if (key.alg === WEBAUTHN_RS256_ALGORITHM_ID) {
    const scheme = { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256' };
    const rsa = await crypto.subtle.importKey('spki', spki, scheme, false, ['verify']);
    return crypto.subtle.verify(scheme, rsa, signature, signed);
  }
  // Every algorithm except -257 is treated as ECDSA on P-256, so a key of another kind fails at
  // the import.
  const ecdsa = await crypto.subtle.importKey('spki', spki, { name: 'ECDSA', namedCurve: 'P-256' }, false, ['verify']);
  return crypto.subtle.verify({ name: 'ECDSA', hash: 'SHA-256' }, ecdsa, derToRawEcdsa(signature), signed);
}
