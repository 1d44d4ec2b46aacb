/** Reads large files in parts, because a whole one may not fit into memory. Runs in a worker, because it can take minutes. */
import { sha256 } from '@noble/hashes/sha2.js';
import { type Bytes, toHex } from '../../foundation/bytes';
import type { FileManifest } from '../../protocol/fileOffer';
import { safeMimeType } from '../../protocol/media';
import { decryptChunk } from './chunkCipher';
import type { P2pFileStore } from './fileStore';

const FILE_BYTES_HASHED_PER_STEP = 4 * 1_048_576;
const FILE_CHUNKS_DECRYPTED_IN_PARALLEL = 16;

/** Reports the progress of a job on a file, from 0 to 1. */
export type ReportProgress = (share: number) => void;

/** The SHA-256 of a file in lower-case hex. Throws if the file was changed or moved since it was chosen. */
export async function hashFile(file: Blob, tell: ReportProgress): Promise<string> {
  const hash = sha256.create();
  const read = (at: number) => file.slice(at, at + FILE_BYTES_HASHED_PER_STEP).arrayBuffer();
  let next = read(0);
  for (let at = 0; at < file.size; at += FILE_BYTES_HASHED_PER_STEP) {
    const slice = await next;
    // Read the next part of the file while this one is hashed.
    next = read(at + FILE_BYTES_HASHED_PER_STEP);
    hash.update(new Uint8Array(slice));
    tell(Math.min(1, (at + FILE_BYTES_HASHED_PER_STEP) / file.size));
  }
  return toHex(hash.digest());
}

/** Decrypts and joins the stored chunks of a file. The browser decides whether the result is in memory or on the disk. */
export async function joinFile(
  { fileId, totalChunks, encryptionKeyHex, fileChecksum, mimeType }: FileManifest,
  store: Pick<P2pFileStore, 'getChunks' | 'clearFileStorage'>,
  tell: ReportProgress,
): Promise<Blob> {
  const hash = sha256.create();
  const parts: Blob[] = [];
  /** Deletes all chunks of a damaged file, so that the next attempt receives them again. */
  async function refuse(why: string): Promise<never> {
    await store.clearFileStorage(fileId);
    throw new Error(why);
  }
  async function read(first: number): Promise<Bytes[]> {
    const indices = Array.from(
      { length: Math.min(FILE_CHUNKS_DECRYPTED_IN_PARALLEL, totalChunks - first) },
      (_, i) => first + i,
    );
    const texts = await store.getChunks(fileId, indices);
    const missing = texts.indexOf(null);
    if (missing >= 0) throw new Error(`Missing chunk ${first + missing} of ${totalChunks} during assembly`);
    return Promise.all(texts.map((text, i) => decryptChunk(text!, encryptionKeyHex, fileId, first + i))).catch(() =>
      refuse('P2P chunk cannot be decrypted'),
    );
  }
  let next = read(0);
  for (let first = 0; first < totalChunks; first += FILE_CHUNKS_DECRYPTED_IN_PARALLEL) {
    const plain = await next;
    // Read the next chunks while the present ones are hashed.
    const following = first + FILE_CHUNKS_DECRYPTED_IN_PARALLEL;
    if (following < totalChunks) next = read(following);
    next.catch(() => 'met where it is awaited');
    for (const bytes of plain) hash.update(bytes);
    parts.push(new Blob(plain));
    tell(Math.min(1, following / totalChunks));
  }
  if (toHex(hash.digest()) !== fileChecksum) await refuse('P2P assembled file SHA-256 checksum mismatch');
  return new Blob(parts, { type: safeMimeType(mimeType) });
}
