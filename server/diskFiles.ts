/** Files that are whole or not there: written under another name, flushed to the disk, then renamed. */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

export function createDiskFiles(dataDir: string, durable = true) {
  const unfinished = join(dataDir, 'unfinished');
  // What a killed process left half written belongs to nobody.
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished, { recursive: true });

  return {
    /** `place` says where the file goes once all of it was read, or undefined to throw it away. */
    async write(
      chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
      place: () => string | undefined,
    ): Promise<boolean> {
      const name = join(unfinished, randomBytes(12).toString('hex'));
      const file = await open(name, 'wx', 0o600);
      try {
        try {
          for await (const chunk of chunks) await file.write(chunk);
          if (durable) await file.datasync();
        } finally {
          await file.close();
        }
        const target = place();
        if (!target) return false;
        const folder = dirname(join(dataDir, target));
        await mkdir(folder, { recursive: true });
        await rename(name, join(dataDir, target));
        if (durable) await flushFolder(folder);
        return true;
      } finally {
        await rm(name, { force: true });
      }
    },
    path: (name: string) => join(dataDir, name),
    remove: (name: string) => rm(join(dataDir, name), { force: true }),
    /** Names in a folder, sorted; none when there is no such folder. */
    list(folder: string): string[] {
      try {
        return readdirSync(join(dataDir, folder)).sort();
      } catch {
        return [];
      }
    },
  };
}
/** A new name is only safe from a power cut once its folder is on disk. Not every system lets a folder be opened. */
async function flushFolder(folder: string) {
  const handle = await open(folder, 'r').catch(() => undefined);
  await handle?.sync().catch(() => undefined);
  await handle?.close();
}
export type DiskFiles = ReturnType<typeof createDiskFiles>;
