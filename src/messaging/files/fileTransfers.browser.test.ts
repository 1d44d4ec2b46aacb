/** File transfers of two people over a simulated connection, with the real database, encryption and worker. */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { deleteIdbDatabase } from '../../device/idb';
import { type Bytes, sha256HexAsync } from '../../foundation/bytes';
import type { ChatMessage, Did } from '../../foundation/records';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale, translate } from '../../foundation/translate';
import { keepQuiet } from '../../gateway/testing/quiet';
import { encodeWirePacket, type FileManifest, parseWirePacket, type WirePacket } from '../../protocol/fileOffer';
import { parseStructuredBody } from '../../protocol/structuredBody';
import { appendMessages } from '../conversations';
import { BEA, CAL, ME, message, messagingStore, T } from '../testing/fixtures';
import { P2pFileStore } from './fileStore';
import { createFileTransfers } from './fileTransfers';
import { fileWorker } from './fileWorker';
import { p2pFileTexts } from './texts';

keepQuiet();
// The tests compare error messages with `translate(...)` and with literal text such as "5.8 MB",
// so the locale and the texts have to be set before each of them.
beforeEach(() => {
  setLocale('en');
  addTexts({ p2pFile: p2pFileTexts });
});
// All simulated people use the one real database, and a film of the same size gets the same file
// id in each test. Chunks left over from one test would count as already downloaded in the next.
afterEach(() => deleteIdbDatabase('halvex-p2p-files-v1'));

type Sent = { from: Did; to: Did; packet: WirePacket };

/**
 * Builds a network of its own for one test. Each person who joins gets a separate store and
 * separate transfers, but `P2pFileStore` and the worker are shared. A second call therefore acts
 * like a restart of the apps: what was in memory is gone, while stored chunks remain.
 */
function connect() {
  const wire = {
    log: [] as Sent[],
    /** Decides whether a packet arrives. If this returns false, the packet is lost. */
    passes: (_sent: Sent): boolean => true,
    // Lists the chunks that were sent to a person, in order, including those that `passes` lost on
    // the way. To count the chunks that arrived, use `storedOf`.
    chunksTo: (did: Did) =>
      wire.log.flatMap(({ to, packet }) =>
        to === did && packet.type === 'CHUNK_PAYLOAD' ? packet.payload.chunkIndex : [],
      ),
    // Each list of indices is wrapped in another array, because `flatMap` removes one level.
    // Without this, the requests would run together and the empty last request would vanish.
    requests: () =>
      wire.log.flatMap(({ packet }) => (packet.type === 'CHUNK_REQUEST' ? [packet.payload.requestedIndices] : [])),
  };
  const people = new Map<Did, ReturnType<typeof join>>();

  function join(did: Did) {
    const store = messagingStore({
      ...{ isCryptoLeader: true, gatewayStatus: 'ok', fileTransfers: {}, offeredFiles: {} },
      myIdentity: { did, nickname: did.slice(-1), createdAt: 0 },
    });
    // `hasRoomFor` reads this object at each call, so a test can change the free space after the
    // person has joined.
    const disk = { room: Number.POSITIVE_INFINITY };
    const transfers = createFileTransfers({
      store,
      services: {
        session: { gateway: { isReady: () => true } as never },
        messageSender: {
          mayAttach: () => true,
          // Puts the same message into both conversations, each stored under the other person's id
          // and with `isSelf` reversed. Someone who has not joined yet gets nothing, so everyone
          // must join before a file is offered.
          async send(to, { body }) {
            const own = message(T, body, { isSelf: true, senderDid: did });
            store.set('conversations', (all) => appendMessages(all, to, own));
            people.get(to)?.store.set('conversations', (all) => appendMessages(all, did, { ...own, isSelf: false }));
            return 'sent';
          },
        },
        // Logs the packet before `passes` decides about it, and reports 'sent' even for a lost
        // one. The sending side thus learns of a loss only through what the other side requests
        // later.
        async sendControl(to, text) {
          const packet = parseWirePacket(text) as WirePacket;
          const sent = { from: did, to, packet };
          wire.log.push(sent);
          // Deliver the packet a moment later, because the gateway confirms it before the receiver has it.
          if (wire.passes(sent)) setTimeout(() => void people.get(to)?.transfers.takeText(text, did));
          return { outcome: 'sent' };
        },
        p2pDirectMesh: {
          // There is never a direct link here, so packets go through `sendControl`, where the test
          // can log and drop them.
          ensureDirectConnection: async () => {},
          isDirectConnected: () => false,
          sendDirect: () => false,
          sendWhenRoom: async () => false,
          onInboundMessage: () => () => {},
          onLinkChange: () => () => {},
        },
        stateSaver: { caughtUp: async () => true },
      },
      fileStore: P2pFileStore,
      worker: fileWorker,
      hasRoomFor: async (bytes) => bytes <= disk.room,
      now: Date.now,
    });
    const person = {
      did,
      store,
      disk,
      transfers,
      /** The last file that the other person offered in this conversation. */
      offerFrom(other: Did): FileManifest {
        const [{ text }] = store.get().conversations[other]!.slice(-1) as [ChatMessage];
        const body = parseStructuredBody(text);
        return body?.type === 'p2p_file_offer_v1' ? body.manifest : (undefined as never);
      },
      progress: (manifest: FileManifest) => store.get().fileTransfers[manifest.fileId],
      receive: (manifest: FileManifest, from: Did) => transfers.startOrResumeDownload(manifest, from),
      /** Deletes a chat with all file offers in it. */
      deleteChat(other: Did) {
        // The conversations are emptied before `forget` runs, because `forget` keeps a file as
        // long as a remaining message still offers it.
        const gone = store.get().conversations[other]!;
        store.set('conversations', {});
        return transfers.forget(gone);
      },
    };
    people.set(did, person);
    return person;
  }
  return { wire, join };
}

/**
 * The pattern repeats every 251 bytes, which does not divide the chunk size. Chunk 0 begins with 0
 * and chunk 1 with 65,536 % 251 = 25, so joining chunks in the wrong order changes the checksum.
 * Equal sizes give equal contents, and so equal file ids.
 */
const bytesOfSize = (size: number): Bytes => Uint8Array.from({ length: size }, (_, i) => i % 251);
const film = (size: number) => new File([bytesOfSize(size)], 'film.mp4', { type: 'video/mp4' });
const DIRECT_FILE_TRANSFER_CHUNK_BYTES = 65_536;

/** Bea offers the user a file, by default one of 40 chunks. */
async function offered(size = 40 * DIRECT_FILE_TRANSFER_CHUNK_BYTES) {
  // Everyone joins before the offer is sent, and the manifest is taken from the message that the
  // user received, not from Bea's side.
  const { wire, join } = connect();
  const [bea, me, cal] = [join(BEA), join(ME), join(CAL)];
  await bea.transfers.offer(ME, film(size));
  return { wire, bea, me, cal, manifest: me.offerFrom(BEA) };
}
const storedOf = async ({ fileId, totalChunks }: FileManifest) =>
  (await P2pFileStore.getDownloadedChunkIndices(fileId, totalChunks)).size;
/** From here on, only the test moves the clock. */
function stopClock() {
  // Promises, the database and the worker still run in real time. Code that waits for a timer,
  // including the delivery of packets, goes on only when the test advances the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
}
/**
 * The end is excluded: `numbers(36, 39)` gives 36, 37 and 38.
 */
const numbers = (from: number, to: number) => Array.from({ length: to - from }, (_, i) => from + i);

// The sizes lie at the edges of a chunk: 65,536 bytes fill one exactly, and one byte more needs a
// second chunk. The largest, 16 chunks, still fits into a single request.
test.each([
  0,
  1,
  DIRECT_FILE_TRANSFER_CHUNK_BYTES,
  DIRECT_FILE_TRANSFER_CHUNK_BYTES + 1,
  16 * DIRECT_FILE_TRANSFER_CHUNK_BYTES,
])('a file of %i bytes arrives unchanged', async (size) => {
  const { me, bea, manifest, wire } = await offered(size);
  // The download is started twice on purpose. The second call must not cause another request,
  // which the exact list of requests below confirms.
  me.receive(manifest, BEA);
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)).toMatchObject({ status: 'completed', percent: 100 });
  // The last request names no chunks. This tells the sender that all have arrived.
  expect(wire.requests()).toEqual([numbers(0, manifest.totalChunks), []]);
  // Polled separately, because the empty request reaches Bea a moment after the download is
  // complete on the user's side.
  await expect.poll(() => bea.store.get().offeredFiles[manifest.fileId]?.fetched[ME]).toBe(1);
  expect(wire.chunksTo(ME)).toEqual(numbers(0, manifest.totalChunks));
  // The spy still calls the real function. It is there to get hold of the file that is handed to
  // the browser for saving.
  const save = vi.spyOn(URL, 'createObjectURL');
  onTestFinished(() => save.mockRestore());
  await me.transfers.save(manifest);
  const file = save.mock.calls[0]![0] as File;
  expect([file.name, file.type]).toEqual(['film.mp4', 'video/mp4']);
  expect(await sha256HexAsync(new Uint8Array(await file.arrayBuffer()))).toBe(await sha256HexAsync(bytesOfSize(size)));
});

test('a paused file transfer stays paused, and continues with the missing chunks after both apps were restarted', async () => {
  const { me, bea, manifest, wire } = await offered();
  wire.passes = ({ packet }) => packet.type !== 'CHUNK_PAYLOAD' || packet.payload.chunkIndex < 20;
  me.receive(manifest, BEA);
  await expect.poll(() => storedOf(manifest)).toBe(20);
  me.transfers.pauseTransfer(manifest.fileId);
  expect(me.progress(manifest)).toMatchObject({ status: 'paused', percent: 50 });
  // A chunk that was already on its way is stored, but the transfer stays paused.
  wire.passes = ({ packet }) => packet.type !== 'CHUNK_PAYLOAD' || packet.payload.chunkIndex === 39;
  // A paused download requests nothing itself, so the test hands Bea a request in the user's name.
  // Index 39 is named twice but adds one stored chunk, from 20 to 21.
  bea.transfers.takeText(
    encodeWirePacket(
      { type: 'CHUNK_REQUEST', fileId: manifest.fileId, senderDid: BEA, payload: { requestedIndices: [39, 39] } },
      T,
    ),
    ME,
  );
  await expect.poll(() => storedOf(manifest)).toBe(21);
  expect(me.progress(manifest)?.status).toBe('paused');

  const { wire: newWire, join } = connect();
  const [again, them] = [join(ME), join(BEA)];
  // Bea's new app finds her earlier offer in these conversations and reuses its encryption key.
  // With a new key, the 21 stored chunks would be of no use.
  them.store.set('conversations', bea.store.get().conversations);
  await them.transfers.offer(ME, film(40 * DIRECT_FILE_TRANSFER_CHUNK_BYTES));
  again.receive(again.offerFrom(BEA), BEA);
  await expect.poll(() => again.progress(manifest)?.status).toBe('completed');
  // Chunks 0 to 19 and 39 are stored, so 19 are missing. A request names at most 16 chunks: first
  // 20 to 35, then 36 to 38, and finally none.
  expect(newWire.requests()).toEqual([numbers(20, 36), numbers(36, 39), []]);
});

test('chunks from an earlier offer with another key are deleted and received again', async () => {
  const first = await offered(3 * DIRECT_FILE_TRANSFER_CHUNK_BYTES);
  first.wire.passes = ({ packet }) => packet.type !== 'CHUNK_PAYLOAD' || packet.payload.chunkIndex < 2;
  first.me.receive(first.manifest, BEA);
  await expect.poll(() => storedOf(first.manifest)).toBe(2);
  // This Bea has no earlier conversation, so her offer gets a new random key. The contents are the
  // same, so the file id is too, and the two old chunks lie under the keys of the new download.
  const { me, manifest, wire } = await offered(3 * DIRECT_FILE_TRANSFER_CHUNK_BYTES);
  expect(manifest.encryptionKeyHex).not.toBe(first.manifest.encryptionKeyHex);
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.status).toBe('completed');
  expect(wire.requests()[0]).toEqual([0, 1, 2]);
});

test('a third person can neither stop a file transfer, nor add chunks, nor get any', async () => {
  const { me, bea, cal, manifest, wire } = await offered();
  const { fileId } = manifest;
  // With an empty `senderDid`, `takeText` skips its comparison with the real sender, so such a
  // packet gets as far as the code that handles its type.
  const say = (packet: Pick<WirePacket, 'type' | 'payload'>, senderDid = '') =>
    encodeWirePacket({ ...packet, fileId, senderDid } as WirePacket, T);
  let isHalf = false;
  wire.passes = ({ packet }) => {
    if (packet.type === 'CHUNK_PAYLOAD' && packet.payload.chunkIndex === 20 && !isHalf) {
      // Set before the packets are handed over, so that they are injected once, in the middle of
      // the transfer. Chunk 30 has not been sent at this point.
      isHalf = true;
      const payload = { chunkIndex: 30, totalChunks: 40, encryptedBase64: 'AAAA', crc32: 0 };
      void me.transfers.takeText(say({ type: 'TRANSFER_ABORT', payload: {} }), CAL);
      void bea.transfers.takeText(say({ type: 'TRANSFER_ABORT', payload: {} }), CAL);
      void me.transfers.takeText(say({ type: 'CHUNK_PAYLOAD', payload }, CAL), CAL);
      // This packet names Bea but comes from Cal, so `takeText` drops it. The one before names Cal
      // correctly and has to be refused later, because the file is being downloaded from Bea.
      void me.transfers.takeText(say({ type: 'CHUNK_PAYLOAD', payload }, BEA), CAL);
      // In a request, `senderDid` names the person who offers the file, so this one passes that
      // check. It fails because the file was offered only to the user.
      void bea.transfers.takeText(say({ type: 'CHUNK_REQUEST', payload: { requestedIndices: [0] } }, BEA), CAL);
    }
    return true;
  };
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.status).toBe('completed');
  // `isHalf` is part of the check, because the test would prove nothing if the packets had never
  // been injected.
  expect([isHalf, wire.chunksTo(CAL), wire.chunksTo(ME)]).toEqual([true, [], numbers(0, 40)]);
  expect(cal.store.get().fileTransfers).toEqual({});
  expect([ME, CAL].map(bea.transfers.isSharedWith)).toEqual([true, false]);
});

test('if no chunk of a file arrives after four requests, the download stops and the user can retry', async () => {
  const { me, manifest, wire } = await offered();
  stopClock();
  wire.passes = ({ packet }) => packet.type !== 'CHUNK_PAYLOAD';
  me.receive(manifest, BEA);
  // The clock of the test stands still, so this polls until `check` passes.
  const soon = (check: () => void) =>
    vi.waitFor(() => vi.advanceTimersByTimeAsync(0).then(check), { interval: 0, timeout: 60_000 });
  const asked = (times: number) => soon(() => expect(wire.requests().length).toBe(times));
  await asked(1);
  // Encryption runs in real time, so the 16 chunks of the first request must be awaited before the
  // clock moves.
  await soon(() => expect(wire.chunksTo(ME).length).toBe(16));
  for (const times of [2, 3]) {
    await vi.advanceTimersByTimeAsync(4_000);
    await asked(times);
  }
  // The repeated requests did not make Bea send the same chunks again.
  expect(wire.chunksTo(ME).length).toBe(16);
  // Covers two more waits of four seconds: one until the fourth request, and one until the
  // download gives up.
  await vi.advanceTimersByTimeAsync(8_000);
  expect(me.progress(manifest)).toMatchObject({ status: 'error', errorMessage: translate('p2pFile.timeout') });
  vi.useRealTimers();
  wire.passes = () => true;
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.status).toBe('completed');
});

test('a file is downloaded only if the device has room for it, and the user can continue after a chunk could not be stored', async () => {
  const { me, manifest, wire } = await offered();
  me.disk.room = 10;
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)).toMatchObject({ status: 'error' });
  expect(me.progress(manifest)?.errorMessage).toBe(translate('p2pFile.noRoom', { size: '5.8 MB' }));
  // The room is checked before anything is requested, so not a single packet was sent.
  expect(wire.log).toEqual([]);

  me.disk.room = Number.POSITIVE_INFINITY;
  const saveChunk = vi.spyOn(P2pFileStore, 'saveChunk');
  // Restores the method even if a check fails before the call further down, because the other
  // tests use the same object.
  onTestFinished(() => saveChunk.mockRestore());
  saveChunk.mockImplementation(async () => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.errorMessage).toBe(translate('common.storageFull'));
  saveChunk.mockRestore();
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.status).toBe('completed');
});

test('deleting the message with a file offer deletes the received file and withdraws the offer', async () => {
  const { me, bea, manifest, wire } = await offered();
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.status).toBe('completed');
  await me.deleteChat(BEA);
  // `forget` does not wait until the chunks are deleted, so this has to poll.
  await expect.poll(() => storedOf(manifest)).toBe(0);
  expect([await P2pFileStore.getManifest(manifest.fileId), me.progress(manifest)]).toEqual([null, undefined]);

  await bea.deleteChat(ME);
  expect([bea.store.get().offeredFiles, bea.transfers.isSharedWith(ME)]).toEqual([{}, false]);
  const before = wire.chunksTo(ME).length;
  me.receive(manifest, BEA);
  // The finished download took four requests: 16, 16 and 8 chunks, then none. The fifth belongs to
  // the new attempt.
  await expect.poll(() => wire.requests().length).toBe(5);
  expect(wire.chunksTo(ME).length).toBe(before);
});

test('the sender sees when a person stops receiving a file: two minutes after the last request, or when that person deletes the chat', async () => {
  const { me, bea, manifest, wire } = await offered();
  stopClock();
  wire.passes = ({ packet }) => packet.type !== 'CHUNK_PAYLOAD' || packet.payload.chunkIndex < 20;
  // While the clock is faked, `vi.waitFor` advances it by `interval` before each check, here by 1
  // ms. Even a full minute of checks stays well below the two minutes after which a receiver
  // disappears.
  const patience = { interval: 1, timeout: 60_000 };
  const fetched = () => bea.store.get().offeredFiles[manifest.fileId]?.fetched;
  const isFetched = (share: number) =>
    vi.waitFor(async () => expect([fetched(), await storedOf(manifest)]).toEqual([{ [ME]: share }, 20]), patience);
  me.receive(manifest, BEA);
  // Bea learns the share from requests. The second request tells her that 16 chunks have arrived;
  // 4 more are stored after it, but no later request reports them.
  await isFetched(16 / 40);
  me.transfers.pauseTransfer(manifest.fileId);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(fetched()).toEqual({ [ME]: 16 / 40 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(fetched()).toEqual({});

  me.receive(manifest, BEA);
  // Resuming sends a new request, which now reports all 20 stored chunks.
  await isFetched(20 / 40);
  await me.deleteChat(BEA);
  await vi.waitFor(() => expect(fetched()).toEqual({}), patience);
});

test('if an offered file is changed on the disk, its transfer stops on both sides, and the user has to offer it again', async () => {
  const { me, bea, manifest } = await offered();
  // Mocked only after the offer, because the file has to be readable while its checksum is
  // calculated. Bea fails later, when she reads a chunk to send it.
  const slice = vi.spyOn(File.prototype, 'slice').mockImplementation(() => {
    throw new DOMException('changed', 'NotReadableError');
  });
  onTestFinished(() => slice.mockRestore());
  me.receive(manifest, BEA);
  await expect.poll(() => me.progress(manifest)?.status).toBe('canceled');
  expect(bea.store.get().offeredFiles).toEqual({});
});
