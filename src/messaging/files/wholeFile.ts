/** Work on a file as a whole, a part at a time, since it may be larger than the memory. Runs in a worker: it takes minutes. */
import { sha256 } from '@noble/hashes/sha2.js';
import { type Bytes, toHex } from '../../foundation/bytes';
import type { FileManifest } from '../../protocol/fileOffer';
import { safeMimeType } from '../../protocol/media';
import { decryptChunk } from './chunkCipher';
import type { P2pFileStore } from './fileStore';

const SLICE_BYTES = 4 * 1_048_576;
const CHUNKS_AT_ONCE = 16;

/** From 0 to 1. */
export type Tell = (share: number) => void;

/** SHA-256 in lower-case hex. Fails when the file has been changed or moved since it was chosen. */
export async function hashFile(file: Blob, tell: Tell): Promise<string> {
  const hash = sha256.create();
  const read = (at: number) => file.slice(at, at + SLICE_BYTES).arrayBuffer();
  let next = read(0);
  for (let at = 0; at < file.size; at += SLICE_BYTES) {
    const slice = await next;
    // The disk reads on meanwhile.
    next = read(at + SLICE_BYTES);
    hash.update(new Uint8Array(slice));
    tell(Math.min(1, (at + SLICE_BYTES) / file.size));
  }
  return toHex(hash.digest());
}

/** The stored chunks as one file, which lies where the browser keeps such: in memory or on the disk. */
export async function joinFile(
  { fileId, totalChunks, encryptionKeyHex, fileChecksum, mimeType }: FileManifest,
  store: Pick<P2pFileStore, 'getChunks' | 'clearFileStorage'>,
  tell: Tell,
): Promise<Blob> {
  const hash = sha256.create();
  const parts: Blob[] = [];
  /** What is damaged stays so: the next attempt begins anew. */
  async function refuse(why: string): Promise<never> {
    await store.clearFileStorage(fileId);
    throw new Error(why);
  }
  async function read(first: number): Promise<Bytes[]> {
    const indices = Array.from({ length: Math.min(CHUNKS_AT_ONCE, totalChunks - first) }, (_, i) => first + i);
    const texts = await store.getChunks(fileId, indices);
    const missing = texts.indexOf(null);
    if (missing >= 0) throw new Error(`Missing chunk ${first + missing} of ${totalChunks} during assembly`);
    return Promise.all(texts.map((text, i) => decryptChunk(text!, encryptionKeyHex, fileId, first + i))).catch(() =>
      refuse('P2P chunk cannot be decrypted'),
    );
  }
  let next = read(0);
  for (let first = 0; first < totalChunks; first += CHUNKS_AT_ONCE) {
    const plain = await next;
    // The following ones are read while these are hashed.
    const following = first + CHUNKS_AT_ONCE;
    if (following < totalChunks) next = read(following);
    next.catch(() => 'met where it is awaited');
    for (const bytes of plain) hash.update(bytes);
    parts.push(new Blob(plain));
    tell(Math.min(1, following / totalChunks));
  }
  if (toHex(hash.digest()) !== fileChecksum) await refuse('P2P assembled file SHA-256 checksum mismatch');
  return new Blob(parts, { type: safeMimeType(mimeType) });
}
