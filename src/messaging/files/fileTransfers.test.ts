import { expect, test } from 'vitest';
import type { FileManifest } from '../../protocol/fileOffer';
import { messagingStore } from '../testing/fixtures';
import { createFileTransfers } from './fileTransfers';
import { memoryFileStore } from './testing/memoryFileStore';
import type { TransferProgress } from './transferProgress';

test('a file that has arrived, and cannot be put together any more, can be fetched again', async () => {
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
  await expect(transfers.save({ fileId: 'film' } as FileManifest)).rejects.toThrow('Missing chunk');
  expect(store.get().fileTransfers.film?.status).toBe('error');
});
