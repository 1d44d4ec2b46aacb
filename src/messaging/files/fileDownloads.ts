/**
 * Receives large files. Chunks are requested in batches and stored encrypted as they arrive, so a transfer continues after a lost
 * connection or a reload. When all are there, they are joined and checked.
 */
import { StorageQuota } from '../../device/storageQuota';
import { checksum32 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { encodeWirePacket, type FileManifest, type WirePacket } from '../../protocol/fileOffer';
import { decryptChunk } from './chunkCipher';
import type { P2pFileStore } from './fileStore';
import type { FileWorker } from './fileWorker';
import type { PacketSender } from './packetSender';
import { createRate, type TransferProgress } from './transferProgress';

const FILE_CHUNKS_PER_REQUEST_TO_SENDER = 16;
const MIN_FILE_CHUNK_REQUEST_TIMEOUT_MS = 4_000;
const MAX_FILE_CHUNK_REQUEST_TIMEOUT_MS = 30_000;
const MAX_FILE_CHUNK_REQUEST_RETRIES = 3;
const DOWNLOAD_PROGRESS_UPDATE_INTERVAL_MS = 200;
/**
 * Stored chunks take a third more space than the file itself, because they are base64. To join them, the device needs space for the whole
 * file in addition.
 */
const BASE64_SIZE_FACTOR = 4 / 3;

type Download = {
  manifest: FileManifest;
  /** The person who offered the file. */
  peerDid: Did;
  /** 'preparing': the app is counting which chunks are already stored. */
  status: TransferProgress['status'] | 'preparing';
  /**
   * Which chunks of the file are stored. Kept in memory, because it would take longer to read this from the database for each chunk than to
   * receive the chunk.
   */
  stored: Set<number>;
  /** All chunks of the file before this index are stored. */
  firstMissing: number;
  /** Chunks of the file that were requested and have not arrived yet. */
  inFlight: Set<number>;
  retries: number;
  /**
   * When the last chunk arrived, and how long to wait for the next one before it is requested again. This timeout grows on slow
   * connections.
   */
  lastChunkAt: number;
  timeoutMs: number;
  timer?: ReturnType<typeof setTimeout>;
  rate: ReturnType<typeof createRate>;
  shownAt: number;
  /** Aborts the work on this download when it ends early, for example because the message with the file offer was deleted. */
  ending: AbortController;
};

const RUNNING_DOWNLOAD_STATES: ReadonlySet<Download['status']> = new Set(['preparing', 'transferring', 'assembling']);

type Payload = Extract<WirePacket, { type: 'CHUNK_PAYLOAD' }>['payload'];

type Deps = {
  store: P2pFileStore;
  worker: Pick<FileWorker, 'join'>;
  sender: Pick<PacketSender, 'send'>;
  /** Tries to open a direct connection to the person who offers the file. If this succeeds, the remaining chunks use it. */
  openLink(did: Did): void;
  /** False if this device is offline. Missing chunks then don't mean that the sender has gone. */
  isOnline(did: Did): boolean;
  hasRoomFor: typeof StorageQuota.hasRoomFor;
  now(): number;
  show(progress: TransferProgress): void;
};

export function createFileDownloads(deps: Deps) {
  const { store, sender, now } = deps;
  const downloads = new Map<string, Download>();
  /**
   * The downloaded file that was last joined from its chunks. Only this one is kept; other files are joined again when the user opens them.
   */
  let whole: { fileId: string; file: Blob } | null = null;

  const isRunning = ({ status }: Download) => RUNNING_DOWNLOAD_STATES.has(status);
  const isCurrent = (download: Download) => !download.ending.signal.aborted;

  function show(download: Download, changes: Partial<TransferProgress> = {}) {
    const { manifest, stored, status } = download;
    if (!isCurrent(download) || status === 'preparing') return;
    const { fileId, fileSize, chunkSize, totalChunks } = manifest;
    const share = stored.size / totalChunks;
    download.shownAt = now();
    deps.show({
      fileId,
      status,
      transferredBytes: Math.min(fileSize, stored.size * chunkSize),
      totalBytes: fileSize,
      percent: status === 'completed' ? 100 : Math.min(99, Math.round(share * 100)),
      speedKbps: 0,
      etaSeconds: 0,
      currentChunk: stored.size,
      totalChunks,
      ...changes,
    });
  }

  function showRate(download: Download) {
    const { manifest, stored, rate } = download;
    const perSecond = rate.count(stored.size);
    show(download, {
      speedKbps: Math.round((perSecond * manifest.chunkSize) / 1_024),
      etaSeconds: perSecond ? Math.ceil((manifest.totalChunks - stored.size) / perSecond) : 0,
    });
  }

  /** Stops a download until the user continues it. Stored chunks stay. */
  function stop(download: Download, status: TransferProgress['status'], errorMessage?: string) {
    clearTimeout(download.timer);
    download.inFlight.clear();
    download.status = status;
    show(download, { errorMessage });
  }

  function say(download: Download, packet: Pick<WirePacket, 'type' | 'payload'>) {
    const { manifest, peerDid } = download;
    const isAbort = packet.type === 'TRANSFER_ABORT';
    const whole = { ...packet, fileId: manifest.fileId, senderDid: isAbort ? '' : peerDid } as WirePacket;
    void sender.send(peerDid, encodeWirePacket(whole, now()));
  }

  /** Ends a download with an error. When the user tries again, missing chunks are requested once more. */
  function fail(download: Download, errorMessage: string) {
    if (download.status !== 'transferring') return;
    stop(download, 'error', errorMessage);
    say(download, { type: 'TRANSFER_ABORT', payload: {} });
  }

  function watch(download: Download) {
    clearTimeout(download.timer);
    download.timer = setTimeout(() => handleTimeout(download), download.timeoutMs);
  }

  function ask(download: Download) {
    deps.openLink(download.peerDid);
    watch(download);
    say(download, { type: 'CHUNK_REQUEST', payload: { requestedIndices: [...download.inFlight] } });
  }

  function askForNext(download: Download) {
    const { manifest, stored, inFlight } = download;
    inFlight.clear();
    while (stored.has(download.firstMissing)) download.firstMissing++;
    for (
      let index = download.firstMissing;
      index < manifest.totalChunks && inFlight.size < FILE_CHUNKS_PER_REQUEST_TO_SENDER;
      index++
    )
      if (!stored.has(index)) inFlight.add(index);
    ask(download);
  }

  function handleTimeout(download: Download) {
    const { fileId } = download.manifest;
    // While this device is offline, chunks that do not arrive don't count as a timeout.
    if (!deps.isOnline(download.peerDid)) return watch(download);
    if (download.retries >= MAX_FILE_CHUNK_REQUEST_RETRIES) {
      console.warn('[P2pFileTransfer] Transfer timed out after 3 retries for', fileId);
      return fail(download, translate('p2pFile.timeout'));
    }
    download.retries++;
    showRate(download);
    console.info(
      `[P2pFileTransfer] Timeout waiting for batch on ${fileId}, retry ${download.retries}/${MAX_FILE_CHUNK_REQUEST_RETRIES}`,
    );
    ask(download);
  }

  async function join(download: Download): Promise<void> {
    const { manifest, ending } = download;
    clearTimeout(download.timer);
    download.status = 'assembling';
    show(download);
    try {
      const file = await deps.worker.join(manifest, undefined, ending.signal);
      if (!isCurrent(download)) return;
      whole = { fileId: manifest.fileId, file };
      download.status = 'completed';
      show(download);
      // Tell the sender that all chunks have arrived, so their app may be closed.
      say(download, { type: 'CHUNK_REQUEST', payload: { requestedIndices: [] } });
    } catch (error) {
      if (!isCurrent(download)) return;
      console.warn('[P2pFileTransfer] The file could not be put together', error);
      // If joining the file has failed, damaged chunks were deleted, so find out again which ones are stored.
      download.stored.clear();
      await count(download).catch(() => undefined);
      download.firstMissing = 0;
      stop(download, 'error', translate('p2pFile.damaged'));
    }
  }

  /** How many bytes must be free to continue a download: for the missing chunks and for the joined file. 0 if no chunk is missing. */
  function roomNeeded({ manifest: { fileSize, chunkSize, totalChunks }, stored }: Download): number {
    const left = Math.max(0, fileSize - stored.size * chunkSize);
    return stored.size < totalChunks ? Math.ceil(left * BASE64_SIZE_FACTOR + fileSize) : 0;
  }

  /**
   * Adds all chunks of the file in the database to `stored`. Does not replace `stored`, because more chunks may arrive while the database
   * is read.
   */
  async function count({ manifest: { fileId, totalChunks }, stored }: Download) {
    for (const index of await store.getDownloadedChunkIndices(fileId, totalChunks)) stored.add(index);
  }

  /**
   * The stored manifest of a file, which has the key of its chunks. Several people may offer the same file, each with a key of their own.
   */
  async function storedManifest({ fileId, fileChecksum }: FileManifest): Promise<FileManifest | null> {
    const stored = await store.getManifest(fileId);
    return stored?.fileChecksum === fileChecksum ? stored : null;
  }

  /**
   * If chunks of the same file are stored from another person's offer, uses them if they are complete, and deletes them otherwise, because
   * their key is different.
   */
  async function makeRoomFor(download: Download) {
    const { manifest } = download;
    const { fileId, encryptionKeyHex } = manifest;
    const stored = await storedManifest(manifest);
    if (stored?.encryptionKeyHex === encryptionKeyHex) return;
    const isWhole =
      stored && (await store.getDownloadedChunkIndices(fileId, stored.totalChunks)).size === stored.totalChunks;
    if (isWhole) download.manifest = stored;
    else await store.clearFileStorage(fileId);
  }

  function end(fileId: string): Download | undefined {
    const download = downloads.get(fileId);
    if (!download) return undefined;
    clearTimeout(download.timer);
    downloads.delete(fileId);
    download.ending.abort(new Error('The transfer has ended'));
    return download;
  }

  const newDownload = (manifest: FileManifest, peerDid: Did, status: Download['status']): Download => ({
    ...{ manifest, peerDid, status, stored: new Set(), firstMissing: 0, inFlight: new Set(), retries: 0 },
    ...{
      lastChunkAt: now(),
      timeoutMs: MIN_FILE_CHUNK_REQUEST_TIMEOUT_MS,
      rate: createRate(now),
      shownAt: 0,
      ending: new AbortController(),
    },
  });

  /** Finds a download from before a reload, because chunks that were requested then may still arrive. */
  async function remember(fileId: string): Promise<Download | undefined> {
    const manifest = await store.getManifest(fileId).catch(() => null);
    if (!manifest || downloads.has(fileId)) return downloads.get(fileId);
    const download = newDownload(manifest, manifest.senderDid, 'paused');
    downloads.set(fileId, download);
    await count(download);
    return download;
  }

  async function keepChunk(download: Download, { chunkIndex: index, encryptedBase64 }: Payload): Promise<void> {
    const { fileId, encryptionKeyHex } = download.manifest;
    try {
      await decryptChunk(encryptedBase64, encryptionKeyHex, fileId, index);
    } catch {
      // The chunk cannot be decrypted, so it comes from another offer of the same file.
      return fail(download, translate('p2pFile.otherOffer'));
    }
    if (!isCurrent(download)) return;
    try {
      await store.saveChunk(fileId, index, encryptedBase64);
    } catch (error) {
      console.warn('[P2pFileTransfer] A chunk could not be stored', error);
      return fail(download, errorMessageFor(error, 'p2pFile.notStored'));
    }
    if (!isCurrent(download)) return;
    download.stored.add(index);
    download.inFlight.delete(index);
    download.retries = 0;
    download.timeoutMs = Math.min(
      Math.max(MIN_FILE_CHUNK_REQUEST_TIMEOUT_MS, 2 * (now() - download.lastChunkAt)),
      MAX_FILE_CHUNK_REQUEST_TIMEOUT_MS,
    );
    download.lastChunkAt = now();
    if (download.status !== 'transferring') return;
    if (download.stored.size >= download.manifest.totalChunks) return void join(download);
    if (download.inFlight.size) watch(download);
    else askForNext(download);
    if (now() - download.shownAt >= DOWNLOAD_PROGRESS_UPDATE_INTERVAL_MS) showRate(download);
  }

  return {
    /** Begins or continues the download of a file. Does nothing if it is running. */
    async start(manifest: FileManifest, peerDid: Did): Promise<void> {
      const { fileId, encryptionKeyHex } = manifest;
      const known = downloads.get(fileId);
      if (known && isRunning(known) && known.manifest.encryptionKeyHex === encryptionKeyHex) return;
      end(fileId);
      const download = newDownload(manifest, peerDid, 'preparing');
      downloads.set(fileId, download);
      try {
        await makeRoomFor(download);
        // Stop here if the message with the offer was deleted meanwhile, or if the user has signed out.
        if (!isCurrent(download)) return;
        await store.saveManifest(download.manifest);
        await count(download);
        const needed = roomNeeded(download);
        const hasRoom = !needed || (await deps.hasRoomFor(needed));
        if (!isCurrent(download) || download.status !== 'preparing') return;
        if (!hasRoom) {
          const size = StorageQuota.formatBytes(needed);
          return stop(download, 'error', translate('p2pFile.noRoom', { size }));
        }
      } catch (error) {
        return stop(download, 'error', errorMessageFor(error, 'p2pFile.notStored'));
      }
      download.status = 'transferring';
      showRate(download);
      if (download.stored.size >= download.manifest.totalChunks) await join(download);
      else askForNext(download);
    },

    /** Handles a received chunk of a file. Resolves when the chunk is stored. */
    async takeChunk(did: Did, fileId: string, payload: Payload): Promise<void> {
      const download = downloads.get(fileId) ?? (await remember(fileId));
      if (!download) return console.warn('[P2pFileTransfer] CHUNK_PAYLOAD for unknown manifest:', fileId);
      if (!sameDid(did, download.peerDid)) return console.warn('[P2pFileTransfer] Unauthorized chunk sender', did);
      const { chunkIndex, encryptedBase64, crc32 } = payload;
      const { totalChunks, chunkSize } = download.manifest;
      // Ignore duplicate chunks, and chunks that cannot be part of this file.
      if (chunkIndex < 0 || chunkIndex >= totalChunks || download.stored.has(chunkIndex)) return;
      if (encryptedBase64.length > 4 * Math.ceil((chunkSize + 28) / 3)) return;
      if (checksum32(encryptedBase64) !== crc32)
        return console.warn('[P2pFileTransfer] CRC mismatch for chunk', chunkIndex);
      await keepChunk(download, payload);
    },

    /** Called when the sender has stopped the transfer of a file. */
    takeAbort(did: Did, fileId: string): void {
      const download = downloads.get(fileId);
      if (download?.status === 'transferring' && sameDid(did, download.peerDid)) stop(download, 'canceled');
    },

    /** Called when the direct connection to a person has broken. Requests the chunks of files again that were on their way. */
    linkLost(did: Did): void {
      for (const download of downloads.values())
        if (download.status === 'transferring' && download.inFlight.size && sameDid(did, download.peerDid))
          ask(download);
    },

    pause(fileId: string): void {
      const download = downloads.get(fileId);
      if (download && download.status !== 'assembling' && isRunning(download)) stop(download, 'paused');
    },

    isRunningFrom: (did: Did): boolean =>
      [...downloads.values()].some((download) => isRunning(download) && sameDid(did, download.peerDid)),

    /** Ends a download and deletes its chunks, because the message with the offer is gone. The sender is told to stop. */
    async forget(fileId: string): Promise<void> {
      const download = end(fileId);
      if (download?.status === 'transferring') say(download, { type: 'TRANSFER_ABORT', payload: {} });
      if (whole?.fileId === fileId) whole = null;
      await store.clearFileStorage(fileId);
    },

    /** Returns the complete downloaded file. */
    async wholeFile(manifest: FileManifest): Promise<Blob> {
      const { fileId } = manifest;
      if (whole?.fileId !== fileId)
        whole = { fileId, file: await deps.worker.join((await storedManifest(manifest)) ?? manifest) };
      return whole.file;
    },

    /** Ends all downloads in this tab, because another tab continues them or the account is closed. */
    leave(): void {
      for (const fileId of [...downloads.keys()]) end(fileId);
      whole = null;
    },
  };
}
