/** Stores received chunks of large files, still encrypted, and the manifests that are needed to join them. */
import { createStores, sharedIdb } from '../../device/idb';
import { readFields } from '../../foundation/readers';
import { type FileManifest, isValidManifest, readManifest } from '../../protocol/fileOffer';

const P2P_CHUNKS_STORE = 'file_chunks';
const P2P_MANIFESTS_STORE = 'file_manifests';
const open = sharedIdb('halvex-p2p-files-v1', 1, createStores(P2P_CHUNKS_STORE, P2P_MANIFESTS_STORE));

const chunkKey = (fileId: string, index: number) => `${fileId}_${index}`;
/**
 * The range of database keys of a file's chunks. It contains no chunks of other files, because no file id begins with the id of another
 * file.
 */
const chunksOf = (fileId: string) => IDBKeyRange.bound(`${fileId}_`, `${fileId}_\uffff`);

/** Runs a database transaction. Resolves when the transaction has finished, because nothing is certain to be stored before that. */
async function transact<T>(
  mode: IDBTransactionMode,
  work: (chunks: IDBObjectStore, manifests: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  // With the durability 'relaxed', writing does not wait for the disk, so it is faster. A chunk that is lost in a power cut is requested
  // again.
  const begin = async () =>
    (await open()).transaction([P2P_CHUNKS_STORE, P2P_MANIFESTS_STORE], mode, { durability: 'relaxed' });
  // If the database connection was closed meanwhile, open a new one and try once more.
  const transaction = await begin().catch((error) => {
    if (error?.name !== 'InvalidStateError') throw error;
    return begin();
  });
  return new Promise((resolve, reject) => {
    const request = work(transaction.objectStore(P2P_CHUNKS_STORE), transaction.objectStore(P2P_MANIFESTS_STORE));
    transaction.oncomplete = () => resolve(request.result);
    transaction.onabort = () => reject(transaction.error ?? new Error('The transaction was aborted'));
  });
}

export const P2pFileStore = {
  async saveManifest(manifest: FileManifest): Promise<void> {
    await transact('readwrite', (_, manifests) => manifests.put(manifest, manifest.fileId));
  },

  async getManifest(fileId: string): Promise<FileManifest | null> {
    const fields = readFields(await transact<unknown>('readonly', (_, manifests) => manifests.get(fileId)));
    const manifest = fields && readManifest(fields);
    return manifest && isValidManifest(manifest) ? manifest : null;
  },

  async saveChunk(fileId: string, index: number, text: string): Promise<void> {
    await transact('readwrite', (chunks) => chunks.put(text, chunkKey(fileId, index)));
  },

  /** Reads chunks of a file in the order of `indices`, with null for missing ones. */
  async getChunks(fileId: string, indices: readonly number[]): Promise<(string | null)[]> {
    const requests: IDBRequest<unknown>[] = [];
    await transact('readonly', (chunks) => {
      for (const index of indices) requests.push(chunks.get(chunkKey(fileId, index)));
      return requests.at(-1)!;
    });
    return requests.map(({ result }) => (typeof result === 'string' && result ? result : null));
  },

  /** Finds out which chunks of a file are stored. Reads only the database keys, not the chunks. */
  async getDownloadedChunkIndices(fileId: string, totalChunks: number): Promise<Set<number>> {
    const keys = await transact('readonly', (chunks) => chunks.getAllKeys(chunksOf(fileId)));
    const indices = keys.map((key) => Number(String(key).slice(fileId.length + 1)));
    return new Set(indices.filter((index) => Number.isInteger(index) && index >= 0 && index < totalChunks));
  },

  /** Deletes all chunks of a file, and its manifest. Never rejects. */
  async clearFileStorage(fileId: string): Promise<void> {
    await transact('readwrite', (chunks, manifests) => {
      chunks.delete(chunksOf(fileId));
      return manifests.delete(fileId);
    }).catch((error) => console.warn('[P2pFileTransfer] not removed', error));
  },
};

export type P2pFileStore = typeof P2pFileStore;
