/*
 * Checks two paths of `createFileTransfers` without a real database or worker: a tab that takes
 * over the lead while its download request is unanswered, and saving a file whose chunks cannot be
 * joined. Each test supplies only the services that its path needs.
 */
import { expect, test } from 'vitest';
import { type FileManifest, fileIdOf, P2P_CHUNK_SIZE } from '../../protocol/fileOffer';
import { BEA, messagingStore } from '../testing/fixtures';
import { createFileTransfers } from './fileTransfers';
import { memoryFileStore } from './testing/memoryFileStore';
import type { TransferProgress } from './transferProgress';

test('a tab that has asked the leading tab to begin a download, and then becomes the leading tab itself, begins this download', async () => {
  const store = messagingStore({ isCryptoLeader: false, fileTransfers: {}, offeredFiles: {} });
  const sent: string[] = [];
  const transfers = createFileTransfers({
    ...{ store, fileStore: memoryFileStore(), worker: {} as never, now: Date.now, hasRoomFor: async () => true },
    services: {
      async sendControl(_did: string, text: string) {
        sent.push(text);
        return { outcome: 'sent' };
      },
      p2pDirectMesh: {
        ensureDirectConnection: async () => {},
        sendDirect: () => false,
        isDirectConnected: () => false,
      },
    } as never,
  });
  const fileChecksum = 'ab'.repeat(32);
  // The id is derived from the same size and checksum as in the manifest, because
  // `startOrResumeDownload` silently ignores a manifest that is not valid.
  const fileId = fileIdOf(1, fileChecksum);
  transfers.startOrResumeDownload(
    {
      ...{ fileId, fileChecksum, fileName: 'film.mp4', fileSize: 1, mimeType: 'video/mp4', createdAt: 0 },
      ...{ chunkSize: P2P_CHUNK_SIZE, totalChunks: 1, encryptionKeyHex: fileChecksum, senderDid: BEA },
      senderNickname: 'Bea',
    },
    BEA,
  );
  // The tab does not lead yet, so it has only noted the download and posted it to the other tabs.
  expect(sent).toEqual([]);
  store.set('isCryptoLeader', true);
  // No tab has reported progress, so the download is still noted, and `lead` starts it.
  const leave = transfers.lead();
  await expect.poll(() => sent.length).toBe(1);
  expect(store.get().fileTransfers[fileId]?.status).toBe('transferring');
  leave();
});

test('if the chunks of a downloaded file cannot be joined any more, the user can download it again', async () => {
  // `save` marks a failure only on progress that already exists, so the store needs this entry.
  const progress = { fileId: 'film', status: 'completed' } as TransferProgress;
  const store = messagingStore({ fileTransfers: { film: progress }, offeredFiles: {} });
  const transfers = createFileTransfers({
    ...{ store, services: {} as never, fileStore: memoryFileStore(), now: Date.now, hasRoomFor: async () => true },
    worker: {
      hash: async () => '',
      join: async () => {
        throw new Error('Missing chunk 0 of 1 during assembly');
      },
    },
  });
  // The error still reaches the caller, in addition to the changed status.
  await expect(transfers.save({ fileId: 'film' } as FileManifest)).rejects.toThrow('Missing chunk');
  expect(store.get().fileTransfers.film?.status).toBe('error');
});
