/** Large files that go directly from one device to another: the offer in the chat, and the packets that follow it. */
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
import { MAX_FILE_NAME_LENGTH } from './media';

/** What a receiver needs to request, verify and decrypt the chunks of a file. */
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

/** Large files are sent from device to device in chunks of this many bytes. */
export const P2P_CHUNK_SIZE = 65_536;
const [MIN_CHUNK_BYTES, MAX_CHUNK_BYTES] = [4_096, 1_048_576];
const MAX_CHUNKS_PER_FILE_SENT_BETWEEN_DEVICES = 1_000_000;
/** How many chunks of a file one packet can request. */
const MAX_FILE_CHUNKS_PER_REQUEST = 1_024;

/**
 * The id of a file follows from its content. Anybody who has the same file knows the id, so it must not give access to
 * anything.
 */
export const fileIdOf = (size: number, checksum: string): FileId => `hv_p2p_${size}_${checksum.slice(0, 16)}`;
/** The number of chunks of a file; 1 for an empty file. */
export const chunkCountOf = (size: number, chunkSize: number): number => Math.max(1, Math.ceil(size / chunkSize));

const text = (value: unknown) => readText(value) ?? '';
const number = (value: unknown) => readNumber(value) ?? 0;

/** Reads the description of an offered file. Missing fields become empty texts or 0. */
export const readManifest = (fields: Fields): FileManifest => ({
  fileId: readFileId(fields.fileId) ?? '',
  fileName: readLine(fields.fileName, MAX_FILE_NAME_LENGTH) ?? '',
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

/**
 * Whether size, chunks, id and checksum fit together. Without this check, a peer could claim so many chunks that this device would be busy
 * for hours, or make it store a file under the id of another file.
 */
export function isValidManifest(manifest: FileManifest): boolean {
  const { fileId, fileSize, chunkSize, totalChunks, fileChecksum, encryptionKeyHex } = manifest;
  return (
    Number.isSafeInteger(fileSize) &&
    fileSize >= 0 &&
    Number.isInteger(chunkSize) &&
    numberInRange(chunkSize, MIN_CHUNK_BYTES, MAX_CHUNK_BYTES) !== null &&
    totalChunks === chunkCountOf(fileSize, chunkSize) &&
    totalChunks <= MAX_CHUNKS_PER_FILE_SENT_BETWEEN_DEVICES &&
    /^[0-9a-f]{64}$/.test(fileChecksum) &&
    /^[0-9a-f]{64}$/i.test(encryptionKeyHex) &&
    fileId === fileIdOf(fileSize, fileChecksum)
  );
}

const FILE_TRANSFER_PACKET_VERSION = 'v1';

type Packets = {
  /** The packet by which the receiver requests chunks of the file. */
  CHUNK_REQUEST: { requestedIndices: readonly number[] };
  /** An encrypted chunk. `crc32` is the checksum of its base64 text. */
  CHUNK_PAYLOAD: { chunkIndex: number; totalChunks: number; encryptedBase64: string; crc32: number };
  /** The packet by which one of the two devices stops the file transfer. */
  TRANSFER_ABORT: Record<never, never>;
};
type Kind = keyof Packets;
/**
 * A packet of a file transfer. `senderDid` is the person who offered the file, in packets of both directions; it is
 * empty in an abort.
 */
export type WirePacket = {
  [K in Kind]: { type: K; fileId: FileId; senderDid: Did; payload: Packets[K] };
}[Kind];

export const encodeWirePacket = ({ type, fileId, senderDid, payload }: WirePacket, now: number): string =>
  JSON.stringify({ version: FILE_TRANSFER_PACKET_VERSION, type, fileId, senderDid, seq: now, payload });

const PAYLOAD_READERS: { [K in Kind]: (fields: Fields) => Packets[K] | null } = {
  CHUNK_REQUEST({ requestedIndices }) {
    const indices = readList(requestedIndices, MAX_FILE_CHUNKS_PER_REQUEST, (index) =>
      Number.isSafeInteger(index) ? index : null,
    );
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

/**
 * Reads a packet of a file transfer. Null if the text is a chat message; "unknown" for a packet that this app does not understand, which
 * must not be shown as a message.
 */
export function parseWirePacket(json: string): WirePacket | 'unknown' | null {
  // Whether the text looks like a packet of a file transfer. It is not parsed, because every received message is
  // checked like this.
  if (!json.startsWith('{') || !json.includes('"fileId"')) return null;
  const fields = parseFields(json);
  const [type, senderDid] = [readText(fields?.type), readText(fields?.senderDid)];
  if (fields?.version !== FILE_TRANSFER_PACKET_VERSION || type === undefined || senderDid === undefined) return null;
  const fileId = readFileId(fields.fileId);
  const payload =
    Object.hasOwn(PAYLOAD_READERS, type) && PAYLOAD_READERS[type as Kind](readFields(fields.payload) ?? {});
  return fileId && payload ? ({ type, fileId, senderDid, payload } as WirePacket) : 'unknown';
}
