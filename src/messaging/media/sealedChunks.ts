/** Encrypts files for the gateway: in chunks, each with AES-256-GCM, the key of the file and an IV of its own. */
import { type Bytes, fromHex, randomHex, sha256HexAsync } from '../../foundation/bytes';
import type { MediaDescriptor } from '../../foundation/records';
import { MEDIA_CHUNK_BYTES, MEDIA_MAX_CHUNKS } from '../../protocol/media';

/** The encryption key of a file, and one IV for each chunk, in hex. */
export type Sealing = { key: string; ivs: string[] };
type Refs = { cids: readonly string[]; ivs: readonly string[] };

/** Creates the encryption key and IVs for a file of this size. An empty file has one chunk, too. */
export const newSealing = (size: number): Sealing => ({
  key: randomHex(32),
  ivs: Array.from({ length: Math.max(1, Math.ceil(size / MEDIA_CHUNK_BYTES)) }, () => randomHex(12)),
});

async function cipher(key: string, iv: string, use: 'encrypt' | 'decrypt') {
  const [keyBytes, ivBytes] = [fromHex(key), fromHex(iv)];
  if (!keyBytes || !ivBytes) throw new Error('invalid hex');
  const imported = await crypto.subtle.importKey('raw', keyBytes, 'AES-GCM', false, [use]);
  return [{ name: 'AES-GCM', iv: ivBytes }, imported] as const;
}

/** Reads and encrypts one chunk of a file. */
export async function sealChunk(file: Blob, { key, ivs }: Sealing, index: number): Promise<Bytes> {
  const plain = await file.slice(index * MEDIA_CHUNK_BYTES, (index + 1) * MEDIA_CHUNK_BYTES).arrayBuffer();
  return new Uint8Array(await crypto.subtle.encrypt(...(await cipher(key, ivs[index]!, 'encrypt')), plain));
}

/** Decrypts one chunk of a file. Throws for a damaged chunk or a wrong key. */
export async function openChunk(sealed: Bytes, key: string, iv: string): Promise<Bytes> {
  return new Uint8Array(await crypto.subtle.decrypt(...(await cipher(key, iv, 'decrypt')), sealed));
}

/** The id of a whole file: that of its only chunk, or a hash of all chunk ids in order. */
const wholeCid = async (cids: readonly string[]): Promise<string> =>
  cids.length === 1 ? cids[0]! : sha256HexAsync(cids.join(','));

/** Creates the description of an uploaded file that is sent in a message. */
export async function describeMedia(
  { mime, size, name, w, h }: Pick<MediaDescriptor, 'mime' | 'size' | 'name' | 'w' | 'h'>,
  { key, ivs }: Sealing,
  cids: string[],
): Promise<MediaDescriptor> {
  const whole = { type: 'media_v1', cid: await wholeCid(cids), mime, size, name, key, iv: ivs[0]! } as const;
  return { ...whole, ...(cids.length > 1 && { cids, ivs }), ...(w && h && { w, h }) };
}

const normalCid = (cid: string) => cid.trim().toLowerCase();

/** The ids and IVs of a file's chunks, in order. Throws if these do not fit together or do not match the id of the whole file. */
export async function chunksOf({ cid, iv, cids = [cid], ivs = [iv] }: MediaDescriptor): Promise<Refs> {
  if (cids.length > MEDIA_MAX_CHUNKS) throw new Error(`media_v1 exceeds max chunk limit (${MEDIA_MAX_CHUNKS})`);
  if (cids.length !== ivs.length) throw new Error('media_v1 cids/ivs length mismatch');
  if (normalCid(await wholeCid(cids)) !== normalCid(cid)) throw new Error('media_v1 CID mismatch');
  return { cids: cids.map(normalCid), ivs };
}
