/** Files that only this app sees: for what is too large for a record. Some browsers let pages read them only, or have none. */
import type { DirectoryName } from './persistedNames';

export type PrivateFiles = ReturnType<typeof privateFiles>;

const root = async () => navigator.storage.getDirectory();

/** A page may have ended in the middle of writing: then the browser refuses for a moment, and is asked again. */
const DELETE_AFTER_MS = [0, 100, 300, 900];

async function removeEntry(
  open: () => Promise<FileSystemDirectoryHandle>,
  name: string,
  options?: FileSystemRemoveOptions,
): Promise<void> {
  for (const delayMs of DELETE_AFTER_MS) {
    if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
    try {
      return await (await open()).removeEntry(name, options);
    } catch (error) {
      if ((error as Error | null)?.name !== 'NoModificationAllowedError') return;
    }
  }
}

/**
 * A name stands for one content for good. None of the operations fails: what cannot be kept has to be fetched again.
 */
export function privateFiles(directory: DirectoryName) {
  const open = async (create: boolean) => (await root()).getDirectoryHandle(directory, { create });
  const lockOf = (name: string) => `${directory}/${name}`;
  /** Photos are looked up by the dozen. */
  let lastOpened: ReturnType<typeof open> | undefined;

  /** Where it lies: its bytes are read when they are used. */
  async function find(name: string): Promise<Blob | null> {
    try {
      lastOpened ??= open(false);
      const file = await (await (await lastOpened).getFileHandle(name)).getFile();
      // Empty until all of it is written, and for good if the page ends before that.
      return file.size ? file : null;
    } catch {
      // The directory may have been deleted, and made anew.
      lastOpened = undefined;
      return null;
    }
  }

  async function write(name: string, content: Blob): Promise<void> {
    const file = await (await open(true)).getFileHandle(name, { create: true });
    const writer = await file.createWritable();
    // It is there only when it is whole.
    await writer.write(content).catch(async (error) => {
      await writer.abort().catch(() => undefined);
      throw error;
    });
    await writer.close();
  }

  return {
    find,

    /** False when nothing was kept. Never writes anew what is there: whoever has found it, in whichever tab, could not read on. */
    write: (name: string, content: Blob): Promise<boolean> =>
      Promise.resolve()
        .then(() =>
          navigator.locks.request(lockOf(name), async () => {
            if (!(await find(name))) await write(name, content);
            return true;
          }),
        )
        .catch(() => false),

    /** Behind whoever writes it, in whichever tab: else it would be there for good. */
    remove: (name: string): Promise<void> =>
      Promise.resolve()
        .then(() => navigator.locks.request(lockOf(name), () => removeEntry(() => open(false), name)))
        .catch(() => undefined),
  };
}

/** With all files in it, in one call. Never fails. */
export const deleteDirectory = (directory: DirectoryName): Promise<void> =>
  removeEntry(root, directory, { recursive: true });
