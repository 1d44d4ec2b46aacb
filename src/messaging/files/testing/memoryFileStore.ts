/*
 * Keeps manifests and chunk texts in two maps behind the interface of the real store, with chunks
 * keyed by file id and index.
 */
import type { FileManifest } from '../../../protocol/fileOffer';
import type { P2pFileStore } from '../fileStore';

/** A file store in memory, for tests without a database. */
export function memoryFileStore(): P2pFileStore {
  const chunks = new Map<string, string>();
  const manifests = new Map<string, FileManifest>();
  const keysOf = (fileId: string) => [...chunks.keys()].filter((key) => key.startsWith(`${fileId}_`));
  return {
    saveManifest: async (manifest) => void manifests.set(manifest.fileId, manifest),
    getManifest: async (fileId) => manifests.get(fileId) ?? null,
    saveChunk: async (fileId, index, text) => void chunks.set(`${fileId}_${index}`, text),
    // A missing chunk gives null in its own place, which `joinFile` needs to work out its index.
    getChunks: async (fileId, indices) => indices.map((index) => chunks.get(`${fileId}_${index}`) ?? null),
    // For file id `abc`, the key `abc_12` gives 12.
    getDownloadedChunkIndices: async (fileId) =>
      new Set(keysOf(fileId).map((key) => Number(key.slice(fileId.length + 1)))),
    async clearFileStorage(fileId) {
      manifests.delete(fileId);
      for (const key of keysOf(fileId)) chunks.delete(key);
    },
  };
}
