/**
 * AES-GCM (NIST SP 800-38D) for texts of any length, in pieces. The browser's own AES-GCM needs the whole text in one piece. So this uses
 * the browser's counter mode (AES-CTR) and computes the authentication tag itself, with the same result.
 */
import { GHASH } from '@noble/ciphers/_polyval.js';
import type { Bytes } from '../../foundation/bytes';
import { evenPieces, type Pieces, piecesOf } from './pieces';

const AES_BLOCK_BYTES = 16;
const BACKUP_FILE_AUTHENTICATION_TAG_BYTES = 16;
export const BACKUP_ENCRYPTION_IV_BYTES = 12;

/** `key` has 32 bytes. Never encrypt twice with the same key and `iv`. */
export type Secret = { key: Bytes; iv: Bytes };

async function createCipher({ key, iv }: Secret) {
  const aes = await crypto.subtle.importKey('raw', key, 'AES-CTR', false, ['encrypt']);
  const run = async (counter: Bytes, text: Bytes) =>
    new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CTR', counter, length: 32 }, aes, text));
  /** The AES-CTR counter of a block. Block 1 masks the tag, and the text begins at block 2. */
  function counterAt(block: number): Bytes {
    const counter = new Uint8Array(AES_BLOCK_BYTES);
    counter.set(iv);
    new DataView(counter.buffer).setUint32(BACKUP_ENCRYPTION_IV_BYTES, block);
    return counter;
  }
  const zeros = new Uint8Array(AES_BLOCK_BYTES);
  const [hashKey, mask] = [await run(zeros, zeros), await run(counterAt(1), zeros)];

  return {
    /** Encrypts or decrypts, which is the same in counter mode. Only the last piece may end with an incomplete block. */
    async *apply(pieces: Pieces): AsyncGenerator<Bytes> {
      let block = 2;
      for await (const piece of pieces) {
        yield await run(counterAt(block), piece);
        block += piece.length / AES_BLOCK_BYTES;
      }
    },
    /** Computes the authentication tag from the encrypted pieces. */
    createTag() {
      const hash = new GHASH(hashKey);
      let bytes = 0;
      return {
        add(sealed: Bytes) {
          hash.update(sealed);
          bytes += sealed.length;
        },
        end(): Bytes {
          const lengths = new Uint8Array(AES_BLOCK_BYTES);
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

/** Yields the encrypted text, followed by the authentication tag. */
export async function* sealPieces(secret: Secret, text: Pieces): AsyncGenerator<Bytes> {
  const cipher = await createCipher(secret);
  const tag = cipher.createTag();
  for await (const sealed of cipher.apply(evenPieces(text))) {
    tag.add(sealed);
    yield sealed;
  }
  yield tag.end();
}

/** Decrypts a file after checking its authentication tag. Null if the key is wrong or the file was changed. */
export async function openPieces(secret: Secret, file: Blob): Promise<Pieces | null> {
  const cipher = await createCipher(secret);
  const sealed = file.slice(0, Math.max(0, file.size - BACKUP_FILE_AUTHENTICATION_TAG_BYTES));
  const tag = cipher.createTag();
  for await (const piece of piecesOf(sealed)) tag.add(piece);
  const expected = tag.end();
  const found = new Uint8Array(await file.slice(sealed.size).arrayBuffer());
  return found.length === BACKUP_FILE_AUTHENTICATION_TAG_BYTES && found.every((byte, i) => byte === expected[i])
    ? cipher.apply(piecesOf(sealed))
    : null;
}
