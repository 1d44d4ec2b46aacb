/**
 * AES-GCM (NIST SP 800-38D) of any length. The platform's own takes a text as a whole and gives it back as a whole; here it goes
 * through in pieces, to the same bytes: the platform encrypts in counter mode, and the tag is reckoned along the way.
 */
import { GHASH } from '@noble/ciphers/_polyval.js';
import type { Bytes } from '../../foundation/bytes';
import { evenPieces, type Pieces, piecesOf } from './pieces';

const BLOCK_BYTES = 16;
const TAG_BYTES = 16;
export const IV_BYTES = 12;

/** A key of 32 bytes, and an iv that it is never used with again. */
export type Secret = { key: Bytes; iv: Bytes };

async function createCipher({ key, iv }: Secret) {
  const aes = await crypto.subtle.importKey('raw', key, 'AES-CTR', false, ['encrypt']);
  const run = async (counter: Bytes, text: Bytes) =>
    new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CTR', counter, length: 32 }, aes, text));
  /** The tag has the first block, and the text all from the second. */
  function counterAt(block: number): Bytes {
    const counter = new Uint8Array(BLOCK_BYTES);
    counter.set(iv);
    new DataView(counter.buffer).setUint32(IV_BYTES, block);
    return counter;
  }
  const zeros = new Uint8Array(BLOCK_BYTES);
  const [hashKey, mask] = [await run(zeros, zeros), await run(counterAt(1), zeros)];

  return {
    /** Encrypts, and decrypts. All pieces but the last are whole blocks. */
    async *apply(pieces: Pieces): AsyncGenerator<Bytes> {
      let block = 2;
      for await (const piece of pieces) {
        yield await run(counterAt(block), piece);
        block += piece.length / BLOCK_BYTES;
      }
    },
    /** Reckons the tag of the encrypted pieces, which it takes one by one. */
    createTag() {
      const hash = new GHASH(hashKey);
      let bytes = 0;
      return {
        add(sealed: Bytes) {
          hash.update(sealed);
          bytes += sealed.length;
        },
        end(): Bytes {
          const lengths = new Uint8Array(BLOCK_BYTES);
          new DataView(lengths.buffer).setBigUint64(8, BigInt(bytes) * 8n);
          return hash
            .update(lengths)
            .digest()
            .map((byte, i) => byte ^ mask[i]!);
        },
      };
    },
  };
}

/** The sealed text, and after it the tag. */
export async function* sealPieces(secret: Secret, text: Pieces): AsyncGenerator<Bytes> {
  const cipher = await createCipher(secret);
  const tag = cipher.createTag();
  for await (const sealed of cipher.apply(evenPieces(text))) {
    tag.add(sealed);
    yield sealed;
  }
  yield tag.end();
}

/** Null unless all of it is as it was sealed: nothing is read before that is known. */
export async function openPieces(secret: Secret, file: Blob): Promise<Pieces | null> {
  const cipher = await createCipher(secret);
  const sealed = file.slice(0, Math.max(0, file.size - TAG_BYTES));
  const tag = cipher.createTag();
  for await (const piece of piecesOf(sealed)) tag.add(piece);
  const expected = tag.end();
  const found = new Uint8Array(await file.slice(sealed.size).arrayBuffer());
  return found.length === TAG_BYTES && found.every((byte, i) => byte === expected[i])
    ? cipher.apply(piecesOf(sealed))
    : null;
}
