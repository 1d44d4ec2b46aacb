/** Sends large files that the user offers. Reads them in chunks, when other people request these. */
import { type Bytes, checksum32 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { encodeWirePacket, type FileManifest } from '../../protocol/fileOffer';
import { encryptChunk } from './chunkCipher';
import type { PacketSender, Way } from './packetSender';

/**
 * If a chunk of a file was sent longer ago than this and is requested again, it is sent again. The gateway may have lost it, or the
 * receiver's disk was full.
 */
const MIN_INTERVAL_BEFORE_RESENDING_FILE_CHUNK_MS = 10_000;

export type Source = { manifest: FileManifest; file: Blob };

/** The transfer of one file to one person. */
type Serving = {
  did: Did;
  source: Source;
  /** Chunks of a file that were requested and not sent yet. */
  queue: number[];
  /** Chunks that were sent, each with the time and whether it took the direct connection or the gateway. */
  sent: Map<number, { way: Way; at: number }>;
  isRunning: boolean;
};

type Deps = {
  sender: Pick<PacketSender, 'send' | 'sendChunk'>;
  now(): number;
  /** Called when an offered file cannot be read any more, because it was changed or moved. */
  lost(fileId: string): void;
  /** Called with the share of the file that a person has received, from 0 to 1. */
  fetched(did: Did, fileId: string, share: number): void;
};

export function createFileSources({ sender, now, lost, fetched }: Deps) {
  const sources = new Map<string, Source>();
  const servings = new Set<Serving>();

  const abortFor = ({ did, source }: Serving) =>
    sender.send(
      did,
      encodeWirePacket({ type: 'TRANSFER_ABORT', fileId: source.manifest.fileId, senderDid: '', payload: {} }, now()),
    );

  async function sealed({ manifest, file }: Source, index: number): Promise<string> {
    const { fileId, chunkSize, totalChunks, encryptionKeyHex, senderDid } = manifest;
    const plain: Bytes = new Uint8Array(await file.slice(index * chunkSize, (index + 1) * chunkSize).arrayBuffer());
    const encryptedBase64 = await encryptChunk(plain, encryptionKeyHex, fileId, index);
    const payload = { chunkIndex: index, totalChunks, encryptedBase64, crc32: checksum32(encryptedBase64) };
    return encodeWirePacket({ type: 'CHUNK_PAYLOAD', fileId, senderDid, payload }, now());
  }

  const isGone = (serving: Serving) => !servings.has(serving);

  async function serve(serving: Serving) {
    const { did, source, queue, sent } = serving;
    for (let index = queue.shift(); index !== undefined; index = queue.shift()) {
      const chunk = index;
      const leaving = { way: 'gateway' as Way, at: Number.POSITIVE_INFINITY };
      sent.set(chunk, leaving);
      const text = await sealed(source, chunk);
      if (isGone(serving)) return;
      const { way, hasArrived } = await sender.sendChunk(did, text);
      leaving.way = way;
      if (way === 'link') leaving.at = now();
      void hasArrived.then((isThere) => {
        if (isThere) leaving.at = now();
        else {
          // Without a connection, chunks would pile up, so the remaining ones are not sent. The receiver requests them again.
          if (sent.get(chunk) === leaving) sent.delete(chunk);
          queue.length = 0;
        }
      });
      if (isGone(serving)) return;
    }
  }

  async function run(serving: Serving) {
    if (serving.isRunning) return;
    serving.isRunning = true;
    try {
      await serve(serving);
    } catch (error) {
      const { fileId } = serving.source.manifest;
      console.warn('[P2pFileTransfer] The file can no longer be read', error);
      // Withdraw the offer of a file that cannot be read any more, unless the user has offered the file again from its new place.
      if (sources.get(fileId) === serving.source) lost(fileId);
    }
    serving.isRunning = false;
  }

  const drop = (isMeant: (serving: Serving) => boolean): Serving[] => {
    const dropped = [...servings].filter(isMeant);
    for (const serving of dropped) {
      serving.queue.length = 0;
      servings.delete(serving);
    }
    return dropped;
  };

  return {
    get: (fileId: string): Source | undefined => sources.get(fileId),
    all: (): Source[] => [...sources.values()],

    add(source: Source): void {
      sources.set(source.manifest.fileId, source);
    },

    /** Stops offering a file, and tells the people who are receiving it. */
    remove(fileId: string): void {
      sources.delete(fileId);
      for (const serving of drop(({ source }) => source.manifest.fileId === fileId)) void abortFor(serving);
    },

    /** Sends the requested chunks, except those that are on their way. The caller checks that this person may have the file. */
    serve(did: Did, fileId: string, indices: readonly number[]): void {
      const source = sources.get(fileId)!;
      let serving = [...servings].find((one) => sameDid(one.did, did) && one.source.manifest.fileId === fileId);
      // Begin a new transfer if this person has not requested the file before, or if the user has offered it again since.
      if (!serving || serving.source !== source) {
        if (serving) servings.delete(serving);
        serving = { did, source, queue: [], sent: new Map(), isRunning: false };
        servings.add(serving);
      }
      const { sent, queue } = serving;
      for (const [index, { at }] of sent)
        if (now() - at > MIN_INTERVAL_BEFORE_RESENDING_FILE_CHUNK_MS) sent.delete(index);
      const { totalChunks } = source.manifest;
      const wanted = new Set(indices.filter((index) => index >= 0 && index < totalChunks));
      // A request always names the first missing chunk of the file, so all before it have arrived. A request that names no chunk means that
      // all have.
      fetched(did, fileId, Math.min(totalChunks, ...wanted) / totalChunks);
      // If the receiver does not request a chunk any more, they have received it.
      for (const index of sent.keys()) if (!wanted.has(index)) sent.delete(index);
      queue.splice(0, queue.length, ...[...wanted].filter((index) => !sent.has(index)));
      void run(serving);
    },

    /** Ends the transfer of a file to a person who has stopped it. */
    stop: (did: Did, fileId: string): void =>
      void drop((serving) => sameDid(serving.did, did) && serving.source.manifest.fileId === fileId),

    /** After a direct connection was lost, the chunks that were sent over it may be sent again. */
    linkLost(did: Did): void {
      for (const serving of servings)
        if (sameDid(serving.did, did))
          for (const [index, { way }] of serving.sent) if (way === 'link') serving.sent.delete(index);
    },

    clear(): void {
      sources.clear();
      drop(() => true);
    },
  };
}
