/**
 * Reads and writes files in the browser's private file system, for content that is too large for a database record. Some browsers have no
 * such file system, or only let pages read from it.
 */
import type { DirectoryName } from './persistedNames';

export type PrivateFiles = ReturnType<typeof privateFiles>;

const root = async () => navigator.storage.getDirectory();

/**
 * If a page was closed while it wrote a file, the browser refuses to delete the file for a moment. So deleting is tried again after these
 * pauses.
 */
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
 * Reads and writes the files of one folder. A file never changes after it was written, so a file name always stands for the same content.
 * None of these functions fails: if a file cannot be stored, the app downloads it again when it is needed.
 */
export function privateFiles(directory: DirectoryName) {
  const open = async (create: boolean) => (await root()).getDirectoryHandle(directory, { create });
  const lockOf = (name: string) => `${directory}/${name}`;
  /** The opened folder. It is kept for the next files, because a screen may ask for dozens of photos at the same time. */
  let lastOpened: ReturnType<typeof open> | undefined;

  /** Finds a file by its name. The content of the file is only read when it is used. */
  async function find(name: string): Promise<Blob | null> {
    try {
      lastOpened ??= open(false);
      const file = await (await (await lastOpened).getFileHandle(name)).getFile();
      // If the file is empty, another tab is still writing it, or was closed before the file was complete.
      return file.size ? file : null;
    } catch {
      // The folder may have been deleted and created again, so open it again for the next file.
      lastOpened = undefined;
      return null;
    }
  }

  async function write(name: string, content: Blob): Promise<void> {
    const file = await (await open(true)).getFileHandle(name, { create: true });
    const writer = await file.createWritable();
    // If writing fails, discard what was written. Otherwise the folder could contain a part of a file.
    await writer.write(content).catch(async (error) => {
      await writer.abort().catch(() => undefined);
      throw error;
    });
    await writer.close();
  }

  return {
    find,

    /**
     * Stores a file. Returns false if that failed. If the file exists already, it is not written again, because tabs that are reading it
     * would get an error.
     */
    write: (name: string, content: Blob): Promise<boolean> =>
      Promise.resolve()
        .then(() =>
          navigator.locks.request(lockOf(name), async () => {
            if (!(await find(name))) await write(name, content);
            return true;
          }),
        )
        .catch(() => false),

    /**
     * Deletes a file, but first waits until no tab is writing it. Otherwise the write would end after the deletion, and the file would stay
     * on the device forever.
     */
    remove: (name: string): Promise<void> =>
      Promise.resolve()
        .then(() => navigator.locks.request(lockOf(name), () => removeEntry(() => open(false), name)))
        .catch(() => undefined),
  };
}

/** Deletes a folder with all its files. Never fails. */
export const deleteDirectory = (directory: DirectoryName): Promise<void> =>
  removeEntry(root, directory, { recursive: true });
