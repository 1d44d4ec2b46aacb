/**
 * Joins several values into bytes that are then signed, hashed or authenticated. Each value is written as its length
 * (32 bits, big-endian) and its bytes; numbers are written in decimal. Two different lists never give the same bytes.
 * The label in front says what the bytes are for, so a signature for one purpose is not valid for another.
 */
import { type Bytes, utf8 } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';

export function frame(label: string, ...fields: readonly (string | number | Uint8Array)[]): Bytes {
  const parts = [label, ...fields].map((field) => (field instanceof Uint8Array ? field : utf8(String(field))));
  const framed = new Uint8Array(parts.reduce((length, part) => length + 4 + part.length, 0));
  const view = new DataView(framed.buffer);
  let at = 0;
  for (const part of parts) {
    view.setUint32(at, part.length);
    framed.set(part, at + 4);
    at += 4 + part.length;
  }
  return framed;
}

/**
 * Returns the values that `frame` has joined. Fails if they were joined with another label, or if they do not have
 * these lengths.
 */
export function unframe<const L extends readonly number[]>(
  label: string,
  framed: Uint8Array,
  lengths: L,
): { [K in keyof L]: Bytes } {
  let at = 4 + utf8(label).length;
  const fields = lengths.map((length) => {
    at += 4 + length;
    return framed.slice(at - length, at);
  });
  // To check the label and the lengths, join the values again and compare the bytes.
  const again = frame(label, ...fields);
  if (at !== framed.length || again.some((byte, i) => byte !== framed[i]))
    throw new CryptoError('serialization failure');
  return fields as { [K in keyof L]: Bytes };
}
