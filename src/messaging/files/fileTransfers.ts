/**
 * Large files that go from device to device. Only the leading tab receives signals, so it does all the work. The other tabs tell it what
 * the user does, and show what it reports. Every tab keeps the files that the user offers, so an offer outlives the tab in which the file
 * was chosen.
 */
import type { StorageQuota } from '../../device/storageQuota';
import { createTabChannel } from '../../device/tabChannel';
import type { Store } from '../../foundation/app';
import { randomHex } from '../../foundation/bytes';
import { includesDid, normalizeDid, sameDid } from '../../foundation/did';
import { entryOf } from '../../foundation/entryOf';
import type { ChatMessage, Did } from '../../foundation/records';
import { saveFile } from '../../foundation/saveFile';
import { translate } from '../../foundation/translate';
import { withoutLocation } from '../../foundation/withoutLocation';
import type { DirectLinks } from '../../gateway/direct/directLink';
import {
  chunkCountOf,
  type FileManifest,
  fileIdOf,
  isValidManifest,
  P2P_CHUNK_SIZE,
  parseWirePacket,
} from '../../protocol/fileOffer';
import { safeMimeType } from '../../protocol/media';
import { messageContent } from '../../protocol/messageContent';
import { encodeP2pFileOffer } from '../../protocol/structuredBody';
import { messagesOf } from '../conversations';
import type { MessageSender } from '../sending/messageSender';
import type { SendControl } from '../sending/sendControl';
import { isConnected, type Session } from '../session';
import { createFileDownloads } from './fileDownloads';
import { createFileSources, type Source } from './fileSources';
import type { P2pFileStore } from './fileStore';
import type { FileWorker } from './fileWorker';
import { createPacketSender } from './packetSender';
import { isInThread, type OfferedFile, type TransferProgress } from './transferProgress';

const FILE_TRANSFERS_TAB_CHANNEL_NAME = 'halvex-file-transfers-v1';
/**
 * A person who has requested no chunk of a file for this long is no longer shown as receiving it. Their app may have been closed, which it
 * cannot report.
 */
const STOP_SHOWING_FILE_RECEIVER_AFTER_NO_REQUEST_FOR_MS = 120_000;

/** The messages about file transfers that the tabs of one device send each other. */
type Post =
  | { type: 'source'; source: Source; offered: OfferedFile }
  /** The offered file cannot be read any more, so all tabs withdraw it. */
  | { type: 'lost'; fileId: string }
  /** Sent by a new tab. The other tabs answer with the file transfers that they know. */
  | { type: 'opened' }
  /** Sent by the leading tab when a file transfer makes progress. */
  | { type: 'progress'; progress: TransferProgress }
  | { type: 'fetched'; fileId: string; did: Did; share: number | null }
  /** Asks the leading tab to download a file. */
  | { type: 'download'; manifest: FileManifest; peerDid: Did }
  | { type: 'pause'; fileId: string };

type Deps = {
  store: Store;
  services: {
    session: Pick<Session, 'gateway'> | null;
    sendControl: SendControl;
    messageSender: Pick<MessageSender, 'mayAttach' | 'send'>;
    p2pDirectMesh: DirectLinks;
    stateSaver: { caughtUp(): Promise<boolean> };
  };
  fileStore: P2pFileStore;
  worker: FileWorker;
  hasRoomFor: typeof StorageQuota.hasRoomFor;
  now(): number;
};

const FILE_NOT_OFFERED: OfferedFile = { dids: [], fetched: {} };

const offerIn = (message: ChatMessage): FileManifest | undefined => {
  const { card } = message.text.includes('p2p_file_offer_v1') ? messageContent(message) : {};
  return card?.type === 'p2p_file_offer_v1' ? card.manifest : undefined;
};

const ownOfferOf = (fileId: string) => (message: ChatMessage) => message.isSelf && offerIn(message)?.fileId === fileId;
const othersOfferOf = (fileId: string) => (message: ChatMessage) =>
  !message.isSelf && offerIn(message)?.fileId === fileId;

export function createFileTransfers({ store, services, fileStore, worker, hasRoomFor, now }: Deps) {
  const { post, join } = createTabChannel<Post>(FILE_TRANSFERS_TAB_CHANNEL_NAME);
  const leads = () => store.get().isCryptoLeader;

  const sender = createPacketSender({ services, now });
  const sources = createFileSources({
    ...{ sender, now },
    lost(fileId) {
      withdraw(fileId);
      post({ type: 'lost', fileId });
    },
    fetched: tellFetched,
  });
  const downloads = createFileDownloads({
    ...{ store: fileStore, worker, sender, hasRoomFor, now },
    openLink: (did) => void services.p2pDirectMesh.ensureDirectConnection(did),
    isOnline: (did) => isConnected(store.get(), services.session) || services.p2pDirectMesh.isDirectConnected(did),
    show(progress) {
      keepProgress(progress);
      post({ type: 'progress', progress });
    },
  });

  const keepProgress = (progress: TransferProgress) =>
    store.set('fileTransfers', (all) => ({ ...all, [progress.fileId]: progress }));

  const setOffered = (fileId: string, offered: OfferedFile) =>
    store.set('offeredFiles', ({ [fileId]: _, ...others }) =>
      offered.dids.length ? { ...others, [fileId]: offered } : others,
    );

  const fetchEnds = new Map<string, ReturnType<typeof setTimeout>>();

  /** Notes how much of an offered file a person has received. A `share` of null means that they have stopped. */
  function noteFetched(did: Did, fileId: string, share: number | null) {
    const key = `${fileId} ${did}`;
    clearTimeout(fetchEnds.get(key));
    const offered = entryOf(store.get().offeredFiles, fileId);
    if (!offered) return;
    const { [did]: _, ...others } = offered.fetched;
    setOffered(fileId, { ...offered, fetched: share === null ? others : { ...others, [did]: share } });
    if (share !== null && share < 1)
      fetchEnds.set(
        key,
        setTimeout(() => noteFetched(did, fileId, null), STOP_SHOWING_FILE_RECEIVER_AFTER_NO_REQUEST_FOR_MS),
      );
  }

  function tellFetched(did: Did, fileId: string, share: number | null) {
    noteFetched(did, fileId, share);
    post({ type: 'fetched', did, fileId, share });
  }

  function withdraw(fileId: string) {
    sources.remove(fileId);
    setOffered(fileId, FILE_NOT_OFFERED);
  }

  function keepSource(source: Source, { dids, fetched }: OfferedFile) {
    const { fileId } = source.manifest;
    const known = entryOf(store.get().offeredFiles, fileId) ?? FILE_NOT_OFFERED;
    // If the user offers a file twice, the later choice counts, because the file may have been moved.
    if (source.manifest.createdAt > (sources.get(fileId)?.manifest.createdAt ?? 0)) sources.add(source);
    setOffered(fileId, { ...known, dids: [...known.dids, ...dids.filter((did) => !includesDid(known.dids, did))] });
    for (const [did, share] of Object.entries(fetched)) if (!(did in known.fetched)) noteFetched(did, fileId, share);
  }

  const isOfferedTo = (did: Did, fileId: string) =>
    entryOf(store.get().offeredFiles, fileId)?.dids.some((threadDid) =>
      isInThread(store.get().groups, threadDid, did),
    ) === true;

  /**
   * Downloads that this tab has asked the leading tab to begin, until the leading tab reports their progress. If this tab becomes the
   * leading tab before that, it begins these downloads itself.
   */
  const requested = new Map<string, { manifest: FileManifest; peerDid: Did }>();

  function download(manifest: FileManifest, peerDid: Did) {
    if (leads()) return void downloads.start(manifest, peerDid);
    requested.set(manifest.fileId, { manifest, peerDid });
    post({ type: 'download', manifest, peerDid });
  }

  function hear(message: Post) {
    if (message.type === 'source') keepSource(message.source, message.offered);
    else if (message.type === 'fetched') noteFetched(message.did, message.fileId, message.share);
    else if (message.type === 'lost') withdraw(message.fileId);
    else if (message.type === 'progress') {
      requested.delete(message.progress.fileId);
      if (!leads()) keepProgress(message.progress);
    } else if (message.type === 'opened') {
      const { fileTransfers, offeredFiles } = store.get();
      for (const source of sources.all())
        post({ type: 'source', source, offered: entryOf(offeredFiles, source.manifest.fileId) ?? FILE_NOT_OFFERED });
      if (leads()) for (const progress of Object.values(fileTransfers)) post({ type: 'progress', progress });
    } else if (leads()) {
      if (message.type === 'download') void downloads.start(message.manifest, message.peerDid);
      if (message.type === 'pause') downloads.pause(message.fileId);
    }
  }

  /** Continues the file downloads of the former leading tab. */
  async function takeOver() {
    for (const { manifest, peerDid } of requested.values()) void downloads.start(manifest, peerDid);
    requested.clear();
    for (const { fileId, status } of Object.values(store.get().fileTransfers)) {
      if (status !== 'transferring' && status !== 'assembling') continue;
      const manifest = await fileStore.getManifest(fileId).catch(() => null);
      if (manifest && leads()) void downloads.start(manifest, manifest.senderDid);
    }
  }

  async function createManifest(did: Did, file: File, tell?: (share: number) => void): Promise<FileManifest> {
    const { myIdentity: me } = store.get();
    if (!me) throw new Error('No account is open');
    const fileChecksum = await worker.hash(file, tell);
    const fileId = fileIdOf(file.size, fileChecksum);
    const former = messagesOf(store.get().conversations, did).findLast(ownOfferOf(fileId));
    const known = sources.get(fileId)?.manifest ?? (former && offerIn(former));
    return {
      fileId,
      fileName: file.name,
      fileSize: file.size,
      mimeType: file.type || 'application/octet-stream',
      chunkSize: P2P_CHUNK_SIZE,
      totalChunks: chunkCountOf(file.size, P2P_CHUNK_SIZE),
      fileChecksum,
      // Keep the encryption key of an earlier offer of this file, so that people can use the chunks that they already have.
      encryptionKeyHex: known?.encryptionKeyHex ?? randomHex(32),
      senderDid: me.did,
      senderNickname: me.nickname,
      createdAt: now(),
    };
  }

  return {
    /**
     * Offers a file in the given conversation, even if the user has opened another conversation while the file was being read. Others can
     * download the file as long as the app is open. Returns false if the user may not write there; throws if the file cannot be read.
     */
    async offer(did: Did, chosen: File, tell?: (share: number) => void): Promise<boolean> {
      const { session } = services;
      const file = await withoutLocation(chosen);
      const manifest = await createManifest(did, file, tell);
      if (!session || services.session !== session) throw new Error('The account has been closed');
      if (!services.messageSender.mayAttach(did)) return false;
      const source = { manifest, file };
      const offered = { ...FILE_NOT_OFFERED, dids: [did] };
      keepSource(source, offered);
      post({ type: 'source', source, offered });
      await services.messageSender.send(did, { body: encodeP2pFileOffer(manifest) });
      return true;
    },

    /** Begins the download of a file, or continues one that has stopped. */
    startOrResumeDownload(manifest: FileManifest, peerDid: Did): void {
      if (isValidManifest(manifest)) download(manifest, normalizeDid(peerDid));
    },

    pauseTransfer(fileId: string): void {
      if (leads()) downloads.pause(fileId);
      else post({ type: 'pause', fileId });
    },

    /** Saves a received file for the user. If its chunks cannot be joined any more, the user can download it again. */
    async save(manifest: FileManifest): Promise<boolean> {
      const file = await downloads.wholeFile(manifest).catch((error) => {
        const progress = entryOf(store.get().fileTransfers, manifest.fileId);
        if (progress) keepProgress({ ...progress, status: 'error', errorMessage: translate('p2pFile.damaged') });
        throw error;
      });
      return saveFile(manifest.fileName, safeMimeType(manifest.mimeType), file);
    },

    /** Handles a packet of a file transfer. Returns false if the text is no such packet. Resolves after a chunk is stored. */
    async takeText(text: string, did: Did): Promise<boolean> {
      const packet = parseWirePacket(text);
      if (!packet) return false;
      if (packet === 'unknown') return true;
      const { type, fileId, senderDid, payload } = packet;
      // In a request for chunks, `senderDid` is the person who offers the file. In other packets it is the sender of the packet.
      if (type !== 'CHUNK_REQUEST' && senderDid && !sameDid(did, senderDid)) return true;
      if (type === 'CHUNK_PAYLOAD') await downloads.takeChunk(did, fileId, payload);
      else if (type === 'TRANSFER_ABORT') {
        downloads.takeAbort(did, fileId);
        sources.stop(did, fileId);
        tellFetched(did, fileId, null);
      } else if (sources.get(fileId) && isOfferedTo(did, fileId)) sources.serve(did, fileId, payload.requestedIndices);
      else console.warn('[P2pFileTransfer] CHUNK_REQUEST for unregistered file:', fileId);
      return true;
    },

    /** True if a file between the user and this person is offered or being transferred. */
    isSharedWith: (did: Did): boolean =>
      downloads.isRunningFrom(did) || Object.keys(store.get().offeredFiles).some((fileId) => isOfferedTo(did, fileId)),

    /** Deletes or withdraws the files of messages that were deleted, unsent or have expired. */
    async forget(gone: readonly ChatMessage[]): Promise<void> {
      const fileIds = new Set(gone.flatMap((message) => offerIn(message)?.fileId ?? []));
      if (!fileIds.size) return;
      if (!(await services.stateSaver.caughtUp())) return;
      const { conversations, overdue, offeredFiles } = store.get();
      for (const fileId of fileIds) {
        const left = [conversations, overdue].flatMap((all) => Object.values(all).flat());
        if (!left.some(othersOfferOf(fileId))) {
          store.set('fileTransfers', ({ [fileId]: _, ...others }) => others);
          requested.delete(fileId);
          void downloads.forget(fileId);
        }
        const offered = entryOf(offeredFiles, fileId);
        if (!offered) continue;
        const dids = offered.dids.filter((did) => messagesOf(conversations, did).some(ownOfferOf(fileId)));
        if (dids.length) setOffered(fileId, { ...offered, dids });
        else withdraw(fileId);
      }
    },

    /** Continues the file downloads of the former leading tab. Returns a function that stops them. */
    lead(): () => void {
      void takeOver();
      return downloads.leave;
    },

    /** Begins to exchange messages about file transfers with the user's other tabs. Returns a function that stops this. */
    start(): () => void {
      const leave = join(hear);
      post({ type: 'opened' });
      const stopWatching = services.p2pDirectMesh.onLinkChange((did, isOpen) => {
        if (isOpen) return;
        sources.linkLost(did);
        downloads.linkLost(did);
      });
      return () => {
        stopWatching();
        downloads.leave();
        requested.clear();
        sources.clear();
        for (const timer of fetchEnds.values()) clearTimeout(timer);
        store.set('fileTransfers', {});
        store.set('offeredFiles', {});
        leave();
      };
    },
  };
}

export type FileTransfers = ReturnType<typeof createFileTransfers>;

declare module '../../foundation/app' {
  interface Services {
    fileTransfers: FileTransfers;
  }
}
