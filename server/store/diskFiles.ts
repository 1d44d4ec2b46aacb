/**
 * Stores files in folders on the disk. Each file is written under another name, flushed to the disk, and then renamed. So a file with its
 * final name is always complete.
 */
import { randomBytes } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync } from 'node:fs';
import { mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Files } from './files';

export function createDiskFiles(dataDir: string, durable = true): Files {
  const unfinished = join(dataDir, 'unfinished');
  // Deletes incomplete files. They are left behind when the process is killed while it writes them.
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished, { recursive: true });

  return {
    async write(chunks, place) {
      const name = join(unfinished, randomBytes(12).toString('hex'));
      const file = await open(name, 'wx', 0o600);
      try {
        try {
          // `appendFile` fails if it cannot write the whole chunk. `write` could write only a part of it without an error, for example when
          // the disk gets full.
          for await (const chunk of chunks) await file.appendFile(chunk);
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
    async find(name) {
      const path = join(dataDir, name);
      const found = await stat(path).catch(() => undefined);
      return found && { size: found.size, read: () => createReadStream(path) };
    },
    remove: (name) => rm(join(dataDir, name), { force: true }),
    list: async (folder) => (await readdir(join(dataDir, folder)).catch(() => [])).sort(),
  };
}
/**
 * Makes sure that the names of new files in this folder are on the disk. Otherwise a power cut could remove them. On systems that do not
 * allow folders to be opened, this does nothing.
 */
async function flushFolder(folder: string) {
  const handle = await open(folder, 'r').catch(() => undefined);
  await handle?.sync().catch(() => undefined);
  await handle?.close();
}
