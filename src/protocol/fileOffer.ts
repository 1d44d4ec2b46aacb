/** What two devices tell each other about a file that goes from one to the other: the offer, and the packets after it. */
import { readNickname } from '../foundation/nickname';
import {
  type Fields,
  numberInRange,
  parseFields,
  readDid,
  readFields,
  readFileId,
  readLine,
  readList,
  readNumber,
  readText,
  readTime,
} from '../foundation/readers';
import type { Did, FileId, Time } from '../foundation/records';
import { MOST_OF_A_NAME } from './media';

/** What the receiver of a direct file transfer needs to ask for the chunks, check and decrypt them. */
export type FileManifest = {
  fileId: FileId;
  fileName: string;
  fileSize: number;
  mimeType: string;
  chunkSize: number;
  totalChunks: number;
  fileChecksum: string;
  encryptionKeyHex: string;
  senderDid: Did;
  senderNickname: string;
  createdAt: Time;
};

export const P2P_CHUNK_SIZE = 65_536;
const [LEAST_CHUNK, MOST_CHUNK] = [4_096, 1_048_576];
const MOST_CHUNKS = 1_000_000;
/** In one request. Ours ask for 16. */
const MOST_ASKED = 1_024;

/** It follows from the content, so whoever has the same file knows it, too: it opens nothing. */
export const fileIdOf = (size: number, checksum: string): FileId => `hv_p2p_${size}_${checksum.slice(0, 16)}`;
/** An empty file has one chunk, too. */
export const chunkCountOf = (size: number, chunkSize: number): number => Math.max(1, Math.ceil(size / chunkSize));

const text = (value: unknown) => readText(value) ?? '';
const number = (value: unknown) => readNumber(value) ?? 0;

/** What is missing is empty or 0. */
export const readManifest = (fields: Fields): FileManifest => ({
  fileId: readFileId(fields.fileId) ?? '',
  fileName: readLine(fields.fileName, MOST_OF_A_NAME) ?? '',
  fileSize: number(fields.fileSize),
  mimeType: text(fields.mimeType),
  chunkSize: number(fields.chunkSize),
  totalChunks: number(fields.totalChunks),
  fileChecksum: text(fields.fileChecksum),
  encryptionKeyHex: text(fields.encryptionKeyHex),
  senderDid: readDid(fields.senderDid) ?? '',
  senderNickname: readNickname(fields.senderNickname) ?? '',
  createdAt: readTime(fields.createdAt) ?? 0,
});

/** Whether its figures fit together. Nothing counts up to what another one says, or stores anything under its name. */
export function isSoundManifest(manifest: FileManifest): boolean {
  const { fileId, fileSize, chunkSize, totalChunks, fileChecksum, encryptionKeyHex } = manifest;
  return (
    Number.isSafeInteger(fileSize) &&
    fileSize >= 0 &&
    Number.isInteger(chunkSize) &&
    numberInRange(chunkSize, LEAST_CHUNK, MOST_CHUNK) !== null &&
    totalChunks === chunkCountOf(fileSize, chunkSize) &&
    totalChunks <= MOST_CHUNKS &&
    /^[0-9a-f]{64}$/.test(fileChecksum) &&
    /^[0-9a-f]{64}$/i.test(encryptionKeyHex) &&
    fileId === fileIdOf(fileSize, fileChecksum)
  );
}

const VERSION = 'v1';

type Packets = {
  /** The receiver asks for chunks. */
  CHUNK_REQUEST: { requestedIndices: readonly number[] };
  /** `crc32` is the `checksum32` of the text, which holds the encrypted chunk. */
  CHUNK_PAYLOAD: { chunkIndex: number; totalChunks: number; encryptedBase64: string; crc32: number };
  /** Either side has stopped. */
  TRANSFER_ABORT: Record<never, never>;
};
type Kind = keyof Packets;
/** `senderDid` is whoever offered the file, whichever side speaks, and empty in an abort. */
export type WirePacket = {
  [K in Kind]: { type: K; fileId: FileId; senderDid: Did; payload: Packets[K] };
}[Kind];

export const encodeWirePacket = ({ type, fileId, senderDid, payload }: WirePacket, now: number): string =>
  JSON.stringify({ version: VERSION, type, fileId, senderDid, seq: now, payload });

const PAYLOADS: { [K in Kind]: (fields: Fields) => Packets[K] | null } = {
  CHUNK_REQUEST({ requestedIndices }) {
    const indices = readList(requestedIndices, MOST_ASKED, (index) => (Number.isSafeInteger(index) ? index : null));
    return indices ? { requestedIndices: indices as number[] } : null;
  },
  CHUNK_PAYLOAD({ chunkIndex, totalChunks, encryptedBase64, crc32 }) {
    if (typeof encryptedBase64 !== 'string' || !Number.isSafeInteger(chunkIndex)) return null;
    return {
      chunkIndex: chunkIndex as number,
      totalChunks: number(totalChunks),
      encryptedBase64,
      crc32: number(crc32),
    };
  },
  TRANSFER_ABORT: () => ({}),
};

/** Null for a text that is no packet; "unknown" for one that says nothing that is understood here, and is no message either. */
export function parseWirePacket(json: string): WirePacket | 'unknown' | null {
  // Every message that arrives is asked.
  if (!json.startsWith('{') || !json.includes('"fileId"')) return null;
  const fields = parseFields(json);
  const [type, senderDid] = [readText(fields?.type), readText(fields?.senderDid)];
  if (fields?.version !== VERSION || type === undefined || senderDid === undefined) return null;
  const fileId = readFileId(fields.fileId);
  const payload = Object.hasOwn(PAYLOADS, type) && PAYLOADS[type as Kind](readFields(fields.payload) ?? {});
  return fileId && payload ? ({ type, fileId, senderDid, payload } as WirePacket) : 'unknown';
}
