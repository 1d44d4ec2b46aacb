/** Converts files of hundreds of megabytes in pieces, because a whole file would fill the page's memory and block the page. */
import { type Bytes, fromBase64, toBase64 } from '../../foundation/bytes';

/**
 * Long files are processed in pieces of this size. It is a multiple of 16 and of 3, so that a piece has only whole AES blocks and whole
 * base64 groups.
 */
const BACKUP_PROCESSING_PIECE_BYTES = 240_000;
const BASE64_LENGTH_OF_BACKUP_PIECE = (BACKUP_PROCESSING_PIECE_BYTES / 3) * 4;
const JOIN_SMALL_BACKUP_PIECES_UP_TO_BYTES = 2_000_000;
const BACKUP_PIECES_PER_FILE_READ = 10;

/**
 * The pieces of a long file. Use each piece before you ask for the next one, which may be written into the same buffer. Buffers are reused,
 * because browsers free old ones slowly.
 */
export type Pieces = AsyncIterable<Bytes>;

/** Yields the bytes of `pieces` in new pieces of equal length. Only the last one can be shorter. */
export async function* evenPieces(pieces: Pieces, pieceBytes = BACKUP_PROCESSING_PIECE_BYTES): AsyncGenerator<Bytes> {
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

export async function* encodeUtf8(texts: AsyncIterable<string>): AsyncGenerator<Bytes> {
  const bytes = new Uint8Array(BACKUP_PROCESSING_PIECE_BYTES);
  const encoder = new TextEncoder();
  for await (const text of texts)
    for (let at = 0; at < text.length; ) {
      const { read, written } = encoder.encodeInto(at ? text.slice(at) : text, bytes);
      yield bytes.subarray(0, written);
      at += read;
    }
}

export async function* decodeUtf8(pieces: Pieces): AsyncGenerator<string> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  for await (const piece of pieces) yield decoder.decode(piece, { stream: true });
  yield decoder.decode();
}

/**
 * Yields a file in pieces. Several pieces are read at the same time, because waiting for the browser takes longer than processing a piece.
 */
export async function* piecesOf(file: Blob, pieceBytes = BACKUP_PROCESSING_PIECE_BYTES): AsyncGenerator<Bytes> {
  const mostBytes = pieceBytes * BACKUP_PIECES_PER_FILE_READ;
  for (let from = 0; from < file.size; from += mostBytes) {
    const read = new Uint8Array(await file.slice(from, from + mostBytes).arrayBuffer());
    for (let at = 0; at < read.length; at += pieceBytes) yield read.subarray(at, at + pieceBytes);
  }
}

/**
 * Collects pieces in a Blob, which browsers keep outside the page's memory. Small pieces are joined first, because each part of a Blob
 * takes time.
 */
export async function blobOf(pieces: Pieces): Promise<Blob> {
  const parts: Blob[] = [];
  for await (const piece of evenPieces(pieces, JOIN_SMALL_BACKUP_PIECES_UP_TO_BYTES)) parts.push(new Blob([piece]));
  return new Blob(parts);
}

export async function* encodeBase64(pieces: Pieces): AsyncGenerator<Bytes> {
  const letters = new Uint8Array(BASE64_LENGTH_OF_BACKUP_PIECE);
  const encoder = new TextEncoder();
  for await (const piece of evenPieces(pieces))
    yield letters.subarray(0, encoder.encodeInto(toBase64(piece), letters).written);
}

/** Decodes a base64 file into another file. Null if it is not valid base64. */
export async function decodeBase64(letters: Blob): Promise<Blob | null> {
  let isBase64 = true;
  async function* bytes() {
    for await (const piece of piecesOf(letters, BASE64_LENGTH_OF_BACKUP_PIECE)) {
      const read = fromBase64(new TextDecoder().decode(piece));
      isBase64 = read !== null;
      if (!read) return;
      yield read;
    }
  }
  const file = await blobOf(bytes());
  return isBase64 ? file : null;
}
