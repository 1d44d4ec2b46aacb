/** Files that only this app sees: for what is too large for a record. Some browsers let pages read them only, or have none. */
import type { DirectoryName } from './persistedNames';

export type PrivateFiles = ReturnType<typeof privateFiles>;

const root = async () => navigator.storage.getDirectory();

/** None of the operations fails: what cannot be kept has to be fetched again. */
export function privateFiles(directory: DirectoryName) {
  const open = async (create: boolean) => (await root()).getDirectoryHandle(directory, { create });

  return {
    /** Where it lies: its bytes are read when they are used. */
    find: (name: string): Promise<Blob | null> =>
      open(false)
        .then((folder) => folder.getFileHandle(name))
        .then((file) => file.getFile())
        .catch(() => null),

    /** False when nothing was kept. */
    async write(name: string, content: Blob): Promise<boolean> {
      try {
        const file = await (await open(true)).getFileHandle(name, { create: true });
        const writer = await file.createWritable();
        // Takes the place of the old content only when it is whole.
        await writer.write(content).catch(async (error) => {
          await writer.abort().catch(() => undefined);
          throw error;
        });
        await writer.close();
        return true;
      } catch {
        return false;
      }
    },

    async remove(name: string): Promise<void> {
      await open(false)
        .then((folder) => folder.removeEntry(name))
        .catch(() => undefined);
    },
  };
}

/** Some files may still be written when an account ends: then the browser refuses, and is asked again. */
const DELETE_AFTER_MS = [0, 100, 300, 900];

/** With all files in it, in one call. Never fails. */
export async function deleteDirectory(directory: DirectoryName): Promise<void> {
  for (const delayMs of DELETE_AFTER_MS) {
    if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
    try {
      return await (await root()).removeEntry(directory, { recursive: true });
    } catch (error) {
      if ((error as Error | null)?.name !== 'NoModificationAllowedError') return;
    }
  }
}
