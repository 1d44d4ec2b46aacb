/** A person who downloads files. The simulated people who offer these files answer each request immediately. */
import { expect, onTestFinished, test, vi } from 'vitest';
import { checksum32, randomHex, sha256Hex, utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import { keepQuiet } from '../../gateway/testing/quiet';
import { type FileManifest, fileIdOf, parseWirePacket } from '../../protocol/fileOffer';
import { BEA, CAL, T } from '../testing/fixtures';
import { encryptChunk } from './chunkCipher';
import { createFileDownloads } from './fileDownloads';
import { memoryFileStore } from './testing/memoryFileStore';
import type { TransferProgress } from './transferProgress';
import { joinFile } from './wholeFile';

keepQuiet();
const TEST_FILE_CONTENT = 'a film of the wedding';

/**
 * Each call draws a new random key, but the file id comes from size and checksum. Two offers
 * therefore name the same file while their chunks are encrypted with different keys.
 */
function offerFrom(senderDid: Did): FileManifest {
  const fileChecksum = sha256Hex(TEST_FILE_CONTENT);
  return {
    ...{
      fileId: fileIdOf(TEST_FILE_CONTENT.length, fileChecksum),
      fileName: 'film.mp4',
      fileSize: TEST_FILE_CONTENT.length,
    },
    ...{ mimeType: 'video/mp4', chunkSize: 65_536, totalChunks: 1, fileChecksum, encryptionKeyHex: randomHex(32) },
    ...{ senderDid, senderNickname: '', createdAt: T },
  };
}

function receiver(offers: readonly FileManifest[]) {
  const store = memoryFileStore();
  const shown: TransferProgress['status'][] = [];
  // Each chunk request with the person it went to. An empty list is the receipt sent after the
  // chunks were joined.
  const asked: [Did, readonly number[]][] = [];
  const downloads = createFileDownloads({
    store,
    worker: { join: (manifest) => joinFile(manifest, store, () => {}) },
    sender: {
      async send(did, text) {
        const packet = parseWirePacket(text);
        if (!packet || packet === 'unknown' || packet.type !== 'CHUNK_REQUEST') return true;
        expect(packet.senderDid).toBe(did);
        asked.push([did, packet.payload.requestedIndices]);
        const offer = offers.find(({ senderDid }) => senderDid === did);
        // A receipt requests no chunks, so it gets no answer.
        if (offer && packet.payload.requestedIndices.length) {
          const { fileId, encryptionKeyHex } = offer;
          const encryptedBase64 = await encryptChunk(utf8(TEST_FILE_CONTENT), encryptionKeyHex, fileId, 0);
          const payload = { chunkIndex: 0, totalChunks: 1, encryptedBase64, crc32: checksum32(encryptedBase64) };
          // Not awaited, so a request counts as sent before its chunk is stored, and `start` can
          // resolve before the download is complete. That is why the test below polls for
          // 'completed'.
          void downloads.takeChunk(did, fileId, payload);
        }
        return true;
      },
    },
    openLink: () => {},
    isOnline: () => true,
    hasRoomFor: async () => true,
    now: Date.now,
    show: ({ status }) => void shown.push(status),
  });
  return { store, downloads, shown, asked };
}

test('a file offered by two people is downloaded once, and opens from either offer', async () => {
  const [bea, cal] = [offerFrom(BEA), offerFrom(CAL)];
  const { downloads, shown, asked } = receiver([bea, cal]);
  await downloads.start(bea, BEA);
  await expect.poll(() => shown.at(-1)).toBe('completed');

  // Forget the downloaded file in memory, as after a reload.
  downloads.leave();
  // Cal's offer comes first because its key does not fit the stored chunks: they can only be
  // joined with the stored manifest, which has Bea's key. Leaving after each pass drops the joined
  // file, so the second offer is also read from the store.
  for (const offer of [cal, bea]) {
    expect(await (await downloads.wholeFile(offer)).text()).toBe(TEST_FILE_CONTENT);
    downloads.leave();
  }
  // The one stored chunk completes the file, so Bea's manifest is kept and the file is joined
  // without a request for chunks. Cal still gets the receipt, since he is the peer of this
  // download.
  await downloads.start(cal, CAL);
  expect([shown.at(-1), asked]).toEqual([
    'completed',
    [
      [BEA, [0]],
      [BEA, []],
      [CAL, []],
    ],
  ]);
});

test.each(['leave', 'forget'] as const)(
  'a download that ends right after it began stores nothing (ended by the method "%s")',
  async (end) => {
    const offer = offerFrom(BEA);
    const { store, downloads, asked } = receiver([offer]);
    // Not awaited yet: the download is registered, but still waits for the store. Ending it now
    // aborts it before its manifest is saved or a chunk is requested.
    const starting = downloads.start(offer, BEA);
    await downloads[end](offer.fileId);
    await starting;
    expect([await store.getManifest(offer.fileId), asked]).toEqual([null, []]);
  },
);

test('on a slow connection, a download does not fail, and requests its missing chunks only one more time', async () => {
  // This must come before `receiver`, which picks up `Date.now` when it is called.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // Sixteen chunks fit exactly into one request, so no second batch can add to the count of
  // requests.
  const offer = { ...offerFrom(BEA), fileSize: 16 * 4_096, chunkSize: 4_096, totalChunks: 16 };
  const { downloads, shown, asked } = receiver([]);
  await downloads.start(offer, BEA);
  for (let index = 0; index < 15; index++) {
    // The first timeout is 4 s, so the batch is requested again at 4 s, before chunk 0 arrives at
    // 6 s. That chunk raises the timeout to 2 × 6 = 12 s, and later gaps of 6 s stay below it. The
    // last chunk is left out, so the file is never joined.
    await vi.advanceTimersByTimeAsync(6_000);
    const encryptedBase64 = await encryptChunk(utf8('a'), offer.encryptionKeyHex, offer.fileId, index);
    const payload = { chunkIndex: index, totalChunks: 16, encryptedBase64, crc32: checksum32(encryptedBase64) };
    await downloads.takeChunk(BEA, offer.fileId, payload);
  }
  expect([shown.at(-1), asked.length]).toEqual(['transferring', 2]);
});
