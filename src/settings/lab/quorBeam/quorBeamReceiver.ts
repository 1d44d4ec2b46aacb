/** The receiver of a file: it collects the chunks and reports the progress. */
import { randomIntBelow } from '../../../foundation/bytes';
import type { Did } from '../../../foundation/records';

export const QUORBEAM_CHUNK_SIZE = 64 * 1_024;
/** The speed of a file transfer is measured at this interval. */
const FILE_TRANSFER_SPEED_MEASURING_INTERVAL_SECONDS = 0.5;

export type QuorBeamFileMetadata = {
  fileId: string;
  name: string;
  size: number;
  type: string;
  totalChunks: number;
  chunkSize: number;
  checksum: string;
  encrypted: true;
  senderDid: Did;
};

export type QuorBeamProgress = {
  fileId: string;
  chunksCompleted: number;
  totalChunks: number;
  bytesTransferred: number;
  totalBytes: number;
  speedBps: number;
  /** How much of the file has arrived, in percent. */
  progressPercent: number;
  status: 'transferring' | 'paused' | 'completed' | 'error';
};

export function createQuorBeamMetadata({ name, size, type }: File, senderDid: Did): QuorBeamFileMetadata {
  const random = Array.from({ length: 9 }, () => randomIntBelow(36).toString(36)).join('');
  const id = `${random}_${Date.now().toString(36)}`;
  return {
    ...{ name, size, type, senderDid },
    fileId: `beam_${id}`,
    totalChunks: Math.max(1, Math.ceil(size / QUORBEAM_CHUNK_SIZE)),
    chunkSize: QUORBEAM_CHUNK_SIZE,
    // A made-up value in place of the file's checksum, because this demonstration does not read the file.
    checksum: `sha256_${id}`,
    encrypted: true,
  };
}

export function createQuorBeamReceiver(metadata: QuorBeamFileMetadata, now = Date.now) {
  const { fileId, size, totalChunks, chunkSize } = metadata;
  const receivedChunks = new Map<number, Uint8Array<ArrayBuffer>>();
  let isPaused = false;
  let isCancelled = false;
  let last = { bytes: 0, at: now(), speedBps: 0 };

  const isComplete = () => receivedChunks.size === totalChunks;

  return {
    metadata,

    /** Accepts one chunk of the file. Returns true if the file is complete. */
    handleIncomingChunk(index: number, bytes: Uint8Array<ArrayBuffer>): boolean {
      if (isCancelled) return false;
      receivedChunks.set(index, bytes);
      return isComplete();
    },

    getProgress(): QuorBeamProgress {
      const bytesTransferred = Math.min(receivedChunks.size * chunkSize, size);
      const seconds = (now() - last.at) / 1_000;
      if (seconds >= FILE_TRANSFER_SPEED_MEASURING_INTERVAL_SECONDS) {
        const speedBps = Math.max(0, Math.round((bytesTransferred - last.bytes) / seconds));
        last = { bytes: bytesTransferred, at: now(), speedBps };
      }
      return {
        ...{ fileId, totalChunks, bytesTransferred, totalBytes: size, speedBps: last.speedBps },
        chunksCompleted: receivedChunks.size,
        progressPercent: Math.min(100, Math.round((bytesTransferred / (size || 1)) * 100)),
        status: isCancelled ? 'error' : isComplete() ? 'completed' : isPaused ? 'paused' : 'transferring',
      };
    },

    assembleFileBlob(): Blob {
      const parts = Array.from({ length: totalChunks }, (_, index) => {
        const chunk = receivedChunks.get(index);
        if (!chunk) throw new Error(`QuorBeam: Missing chunk #${index} during assembly`);
        return chunk;
      });
      return new Blob(parts, { type: metadata.type || 'application/octet-stream' });
    },

    pause(): void {
      isPaused = true;
    },
    resume(): void {
      isPaused = false;
    },
    /** Cancels the transfer: deletes the received chunks and ignores further ones. */
    cancel(): void {
      isCancelled = true;
      receivedChunks.clear();
    },
  };
}
