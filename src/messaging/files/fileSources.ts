/** The sending side: files that the user offers, and what is asked of them. They are read where they lie, a chunk at a time. */
import { type Bytes, checksum32 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { encodeWirePacket, type FileManifest } from '../../protocol/fileOffer';
import { encryptChunk } from './chunkCipher';
import type { PacketSender, Way } from './packetSender';

/** Later it is sent again: the gateway may have had to drop it, or the other device had no room for it. */
const ARRIVES_WITHIN_MS = 10_000;

export type Source = { manifest: FileManifest; file: Blob };

/** What one person is being sent of one file. */
type Serving = {
  did: Did;
  source: Source;
  /** Asked for, and not yet sent. */
  queue: number[];
  /** What is on its way, with the time at which it left. */
  sent: Map<number, { way: Way; at: number }>;
  isRunning: boolean;
};

type Deps = {
  sender: Pick<PacketSender, 'send' | 'sendChunk'>;
  now(): number;
  /** The file cannot be read any more: it was changed or moved. */
  lost(fileId: string): void;
  /** How much of it somebody has: from 0 to 1. */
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
          // Without a connection the rest would pile up. It is asked for again.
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
      // Unless the user has meanwhile chosen it where it lies now.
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

    /** Whoever is being served hears that it is over. */
    remove(fileId: string): void {
      sources.delete(fileId);
      for (const serving of drop(({ source }) => source.manifest.fileId === fileId)) void abortFor(serving);
    },

    /** Whoever asked may have it. What is on its way to them already is not sent once more. */
    serve(did: Did, fileId: string, indices: readonly number[]): void {
      const source = sources.get(fileId)!;
      let serving = [...servings].find((one) => sameDid(one.did, did) && one.source.manifest.fileId === fileId);
      // Offered again meanwhile.
      if (!serving || serving.source !== source) {
        if (serving) servings.delete(serving);
        serving = { did, source, queue: [], sent: new Map(), isRunning: false };
        servings.add(serving);
      }
      const { sent, queue } = serving;
      for (const [index, { at }] of sent) if (now() - at > ARRIVES_WITHIN_MS) sent.delete(index);
      const { totalChunks } = source.manifest;
      const wanted = new Set(indices.filter((index) => index >= 0 && index < totalChunks));
      // The first that is missing is always asked for; nothing is when all has arrived.
      fetched(did, fileId, Math.min(totalChunks, ...wanted) / totalChunks);
      // Whatever is no longer asked for has arrived.
      for (const index of sent.keys()) if (!wanted.has(index)) sent.delete(index);
      queue.splice(0, queue.length, ...[...wanted].filter((index) => !sent.has(index)));
      void run(serving);
    },

    /** They want no more. */
    stop: (did: Did, fileId: string): void =>
      void drop((serving) => sameDid(serving.did, did) && serving.source.manifest.fileId === fileId),

    /** What went over the link may be lost. */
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
