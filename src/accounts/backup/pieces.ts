/** Files of some hundred megabytes, a piece at a time: no memory of a page holds them, and none of the steps halts it. */
import { type Bytes, fromBase64, toBase64 } from '../../foundation/bytes';

/** Whole blocks of AES, and of base64. */
const PIECE_BYTES = 240_000;
const LETTERS = (PIECE_BYTES / 3) * 4;
const BLOB_BYTES = 2_000_000;
const READ_AT_ONCE = 10;

/** Each may be written over once the next one is asked for: browsers are slow to clear away what was used once. */
export type Pieces = AsyncIterable<Bytes>;

/** The same bytes, cut anew: all pieces but the last are equally long. */
export async function* evenPieces(pieces: Pieces, pieceBytes = PIECE_BYTES): AsyncGenerator<Bytes> {
  const next = new Uint8Array(pieceBytes);
  let length = 0;
  for await (const piece of pieces)
    for (let at = 0; at < piece.length; ) {
      const part = piece.subarray(at, at + pieceBytes - length);
      next.set(part, length);
      at += part.length;
      length += part.length;
      if (length < pieceBytes) continue;
      yield next;
      length = 0;
    }
  if (length) yield next.subarray(0, length);
}

export async function* inUtf8(texts: AsyncIterable<string>): AsyncGenerator<Bytes> {
  const bytes = new Uint8Array(PIECE_BYTES);
  const encoder = new TextEncoder();
  for await (const text of texts)
    for (let at = 0; at < text.length; ) {
      const { read, written } = encoder.encodeInto(at ? text.slice(at) : text, bytes);
      yield bytes.subarray(0, written);
      at += read;
    }
}

export async function* outOfUtf8(pieces: Pieces): AsyncGenerator<string> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  for await (const piece of pieces) yield decoder.decode(piece, { stream: true });
  yield decoder.decode();
}

/** Several are read at once: each time the page waits for the browser, longer than any step takes. */
export async function* piecesOf(file: Blob, pieceBytes = PIECE_BYTES): AsyncGenerator<Bytes> {
  const mostBytes = pieceBytes * READ_AT_ONCE;
  for (let from = 0; from < file.size; from += mostBytes) {
    const read = new Uint8Array(await file.slice(from, from + mostBytes).arrayBuffer());
    for (let at = 0; at < read.length; at += pieceBytes) yield read.subarray(at, at + pieceBytes);
  }
}

/** Browsers keep a blob outside the page, a large one on the disk. The page waits a moment for each. */
export async function blobOf(pieces: Pieces): Promise<Blob> {
  const parts: Blob[] = [];
  for await (const piece of evenPieces(pieces, BLOB_BYTES)) parts.push(new Blob([piece]));
  return new Blob(parts);
}

export async function* inBase64(pieces: Pieces): AsyncGenerator<Bytes> {
  const letters = new Uint8Array(LETTERS);
  const encoder = new TextEncoder();
  for await (const piece of evenPieces(pieces))
    yield letters.subarray(0, encoder.encodeInto(toBase64(piece), letters).written);
}

/** Null for anything but base64. */
export async function outOfBase64(letters: Blob): Promise<Blob | null> {
  let isBase64 = true;
  async function* bytes() {
    for await (const piece of piecesOf(letters, LETTERS)) {
      const read = fromBase64(new TextDecoder().decode(piece));
      isBase64 = read !== null;
      if (!read) return;
      yield read;
    }
  }
  const file = await blobOf(bytes());
  return isBase64 ? file : null;
}
