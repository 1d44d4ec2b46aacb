/**
 * The one way in which several values become bytes to be signed, hashed or authenticated: each as its length (32 bits,
 * big-endian) and its bytes, numbers in decimal. No two lists of values give the same bytes, and the label in front
 * keeps what was signed for one purpose from serving another.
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

/** The fields of a frame that has this label and exactly these lengths. */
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
  // Framing them again proves the label and the lengths that were written.
  const again = frame(label, ...fields);
  if (at !== framed.length || again.some((byte, i) => byte !== framed[i]))
    throw new CryptoError('serialization failure');
  return fields as { [K in keyof L]: Bytes };
}
