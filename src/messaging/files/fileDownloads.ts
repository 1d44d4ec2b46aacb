/**
 * The receiving side. Chunks are asked for in batches and stored as they come, still encrypted, so that neither a broken line nor a
 * reload begins anew. Once all are there, they are put together and checked.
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

const BATCH_SIZE = 16;
const SILENCE_MS = 4_000;
const LONGEST_SILENCE_MS = 30_000;
const MOST_RETRIES = 3;
const SHOWN_EVERY_MS = 200;
/** Base64 takes a third more than the file, and in the end the whole file lies beside it. */
const ROOM_FOR_CHUNKS = 4 / 3;

type Download = {
  manifest: FileManifest;
  /** Who offered it. */
  peerDid: Did;
  /** "preparing": what is here already is being counted. */
  status: TransferProgress['status'] | 'preparing';
  /** Which chunks are there, counted here since reading them would cost more than receiving them. */
  stored: Set<number>;
  /** All before this one are there. */
  firstMissing: number;
  /** Asked for, and not there yet. */
  inFlight: Set<number>;
  retries: number;
  /** When the last chunk came, and how long nothing may come before it counts as silence: on a slow line each takes its time. */
  heardAt: number;
  patienceMs: number;
  timer?: ReturnType<typeof setTimeout>;
  rate: ReturnType<typeof createRate>;
  shownAt: number;
  /** Ends with the message that offered it, or with the session. */
  ending: AbortController;
};

const RUNNING: ReadonlySet<Download['status']> = new Set(['preparing', 'transferring', 'assembling']);

type Payload = Extract<WirePacket, { type: 'CHUNK_PAYLOAD' }>['payload'];

type Deps = {
  store: P2pFileStore;
  worker: Pick<FileWorker, 'join'>;
  sender: Pick<PacketSender, 'send'>;
  /** The quicker way, for what follows. */
  openLink(did: Did): void;
  /** Whether silence may be the other side's. */
  isOnline(did: Did): boolean;
  hasRoomFor: typeof StorageQuota.hasRoomFor;
  now(): number;
  show(progress: TransferProgress): void;
};

export function createFileDownloads(deps: Deps) {
  const { store, sender, now } = deps;
  const downloads = new Map<string, Download>();
  /** The one that was put together last. Any other can be again. */
  let whole: { fileId: string; file: Blob } | null = null;

  const isRunning = ({ status }: Download) => RUNNING.has(status);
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

  /** Nothing goes on by itself from here. What has arrived stays. */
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

  /** Whatever is still on its way is asked for again when the user wants it. */
  function fail(download: Download, errorMessage: string) {
    if (download.status !== 'transferring') return;
    stop(download, 'error', errorMessage);
    say(download, { type: 'TRANSFER_ABORT', payload: {} });
  }

  function watch(download: Download) {
    clearTimeout(download.timer);
    download.timer = setTimeout(() => hearNothing(download), download.patienceMs);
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
    for (let index = download.firstMissing; index < manifest.totalChunks && inFlight.size < BATCH_SIZE; index++)
      if (!stored.has(index)) inFlight.add(index);
    ask(download);
  }

  function hearNothing(download: Download) {
    const { fileId } = download.manifest;
    // In a tunnel nobody can answer.
    if (!deps.isOnline(download.peerDid)) return watch(download);
    if (download.retries >= MOST_RETRIES) {
      console.warn('[P2pFileTransfer] Transfer timed out after 3 retries for', fileId);
      return fail(download, translate('p2pFile.timeout'));
    }
    download.retries++;
    showRate(download);
    console.info(`[P2pFileTransfer] Timeout waiting for batch on ${fileId}, retry ${download.retries}/${MOST_RETRIES}`);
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
      // So that the other side knows that its app may be closed.
      say(download, { type: 'CHUNK_REQUEST', payload: { requestedIndices: [] } });
    } catch (error) {
      if (!isCurrent(download)) return;
      console.warn('[P2pFileTransfer] The file could not be put together', error);
      // What was damaged is gone.
      download.stored.clear();
      await count(download).catch(() => undefined);
      download.firstMissing = 0;
      stop(download, 'error', translate('p2pFile.damaged'));
    }
  }

  /** In bytes. What is all here needs no more: it only has to be put together. */
  function roomNeeded({ manifest: { fileSize, chunkSize, totalChunks }, stored }: Download): number {
    const left = Math.max(0, fileSize - stored.size * chunkSize);
    return stored.size < totalChunks ? Math.ceil(left * ROOM_FOR_CHUNKS + fileSize) : 0;
  }

  /** Others may come meanwhile. */
  async function count({ manifest: { fileId, totalChunks }, stored }: Download) {
    for (const index of await store.getDownloadedChunkIndices(fileId, totalChunks)) stored.add(index);
  }

  /** Under which key it lies here: several people may offer the same file, each with a key of their own. */
  async function storedManifest({ fileId, fileChecksum }: FileManifest): Promise<FileManifest | null> {
    const stored = await store.getManifest(fileId);
    return stored?.fileChecksum === fileChecksum ? stored : null;
  }

  /** What came from another offer serves only once it is whole. */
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
    ...{ heardAt: now(), patienceMs: SILENCE_MS, rate: createRate(now), shownAt: 0, ending: new AbortController() },
  });

  /** From before a reload: chunks that were on their way then still come. */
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
      // Under another key, from an offer of the same file that is not this one.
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
    download.patienceMs = Math.min(Math.max(SILENCE_MS, 2 * (now() - download.heardAt)), LONGEST_SILENCE_MS);
    download.heardAt = now();
    if (download.status !== 'transferring') return;
    if (download.stored.size >= download.manifest.totalChunks) return void join(download);
    if (download.inFlight.size) watch(download);
    else askForNext(download);
    if (now() - download.shownAt >= SHOWN_EVERY_MS) showRate(download);
  }

  return {
    /** Goes on where it stopped. Nothing happens while it runs. */
    async start(manifest: FileManifest, peerDid: Did): Promise<void> {
      const { fileId, encryptionKeyHex } = manifest;
      const known = downloads.get(fileId);
      if (known && isRunning(known) && known.manifest.encryptionKeyHex === encryptionKeyHex) return;
      end(fileId);
      const download = newDownload(manifest, peerDid, 'preparing');
      downloads.set(fileId, download);
      try {
        await makeRoomFor(download);
        // Its message may be gone by now, or the account.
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

    /** Resolves once it is stored. */
    async takeChunk(did: Did, fileId: string, payload: Payload): Promise<void> {
      const download = downloads.get(fileId) ?? (await remember(fileId));
      if (!download) return console.warn('[P2pFileTransfer] CHUNK_PAYLOAD for unknown manifest:', fileId);
      if (!sameDid(did, download.peerDid)) return console.warn('[P2pFileTransfer] Unauthorized chunk sender', did);
      const { chunkIndex, encryptedBase64, crc32 } = payload;
      const { totalChunks, chunkSize } = download.manifest;
      // A repeat changes nothing, nor does what can be no chunk of this file.
      if (chunkIndex < 0 || chunkIndex >= totalChunks || download.stored.has(chunkIndex)) return;
      if (encryptedBase64.length > 4 * Math.ceil((chunkSize + 28) / 3)) return;
      if (checksum32(encryptedBase64) !== crc32)
        return console.warn('[P2pFileTransfer] CRC mismatch for chunk', chunkIndex);
      await keepChunk(download, payload);
    },

    /** Whoever offered it has stopped. */
    takeAbort(did: Did, fileId: string): void {
      const download = downloads.get(fileId);
      if (download?.status === 'transferring' && sameDid(did, download.peerDid)) stop(download, 'canceled');
    },

    /** What was on its way over the link is asked for again at once. */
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

    /** Its message is gone. The other side need not go on. */
    async forget(fileId: string): Promise<void> {
      const download = end(fileId);
      if (download?.status === 'transferring') say(download, { type: 'TRANSFER_ABORT', payload: {} });
      if (whole?.fileId === fileId) whole = null;
      await store.clearFileStorage(fileId);
    },

    /** All of it, as it was offered. */
    async wholeFile(manifest: FileManifest): Promise<Blob> {
      const { fileId } = manifest;
      if (whole?.fileId !== fileId)
        whole = { fileId, file: await deps.worker.join((await storedManifest(manifest)) ?? manifest) };
      return whole.file;
    },

    /** Another tab goes on, or nobody does. */
    leave(): void {
      for (const fileId of [...downloads.keys()]) end(fileId);
      whole = null;
    },
  };
}
