/**
 * Files in the browser's private file system, for content that is too large for a database record. Some browsers have no such files, or let
 * pages only read them.
 */
import type { DirectoryName } from './persistedNames';

export type PrivateFiles = ReturnType<typeof privateFiles>;

const root = async () => navigator.storage.getDirectory();

/** If a page was closed while it wrote a file, the browser refuses to delete the file for a moment, so deleting is retried. */
const FILE_DELETION_RETRY_DELAYS_MS = [0, 100, 300, 900];

async function removeEntry(
  open: () => Promise<FileSystemDirectoryHandle>,
  name: string,
  options?: FileSystemRemoveOptions,
): Promise<void> {
  for (const delayMs of FILE_DELETION_RETRY_DELAYS_MS) {
    if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
    try {
      return await (await open()).removeEntry(name, options);
    } catch (error) {
      if ((error as Error | null)?.name !== 'NoModificationAllowedError') return;
    }
  }
}

/**
 * Reads and writes the files of one directory. A file never changes after it was written, so a name always means the same content. No
 * function fails: a file that could not be stored has to be downloaded again.
 */
export function privateFiles(directory: DirectoryName) {
  const open = async (create: boolean) => (await root()).getDirectoryHandle(directory, { create });
  const lockOf = (name: string) => `${directory}/${name}`;
  /** The opened directory is kept, because dozens of photos may be looked up at once. */
  let lastOpened: ReturnType<typeof open> | undefined;

  /** Returns a reference to the file. Its bytes are only read when they are used. */
  async function find(name: string): Promise<Blob | null> {
    try {
      lastOpened ??= open(false);
      const file = await (await (await lastOpened).getFileHandle(name)).getFile();
      // An empty file is still being written, or its page was closed before the file was complete.
      return file.size ? file : null;
    } catch {
      // The directory may have been deleted and created again, so open it anew for the next file.
      lastOpened = undefined;
      return null;
    }
  }

  async function write(name: string, content: Blob): Promise<void> {
    const file = await (await open(true)).getFileHandle(name, { create: true });
    const writer = await file.createWritable();
    // Discard an incomplete file, so that only complete ones can be found.
    await writer.write(content).catch(async (error) => {
      await writer.abort().catch(() => undefined);
      throw error;
    });
    await writer.close();
  }

  return {
    find,

    /** Stores a file. False if that failed. An existing file is not written again, because tabs that are reading it would fail. */
    write: (name: string, content: Blob): Promise<boolean> =>
      Promise.resolve()
        .then(() =>
          navigator.locks.request(lockOf(name), async () => {
            if (!(await find(name))) await write(name, content);
            return true;
          }),
        )
        .catch(() => false),

    /** Deletes a file, once no tab is writing it any more. Otherwise the file would appear after it was deleted, and stay for good. */
    remove: (name: string): Promise<void> =>
      Promise.resolve()
        .then(() => navigator.locks.request(lockOf(name), () => removeEntry(() => open(false), name)))
        .catch(() => undefined),
  };
}

/** Deletes a directory with all its files. Never fails. */
export const deleteDirectory = (directory: DirectoryName): Promise<void> =>
  removeEntry(root, directory, { recursive: true });
