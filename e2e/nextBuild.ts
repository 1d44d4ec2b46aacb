/** Puts the next version of the app into the place of the built one: the same, ten minutes younger, and all its files have other names. */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const reversed = (text: string) => [...text].reverse().join('');

/** `appDir` is a copy, which a gateway may serve already. */
export function nextBuild(appDir: string): void {
  const names = readdirSync(appDir, { recursive: true }).map(String);
  const hashes = names.flatMap((name) => /^assets\/.+-([\w-]{8})\.\w+$/.exec(name)?.[1] ?? []);
  const anyHash = new RegExp(`-(${hashes.join('|')})\\.`, 'g');
  const renamed = (text: string) => text.replace(anyHash, (_, hash) => `-${reversed(hash)}.`);
  for (const name of names) {
    if (!/\.(js|css|html)$|^version\.json$/.test(name)) continue;
    const path = join(appDir, name);
    // The worker's own name for the build.
    const text = readFileSync(path, 'utf8')
      .replace(/(id:[`'"])([0-9a-f]{16})/, (_, start, id) => start + reversed(id))
      .replace(/(buildTime\D{1,9})(\d{13})/, (_, start, time) => start + (Number(time) + 600_000));
    writeFileSync(path, renamed(text));
    renameSync(path, join(appDir, renamed(name)));
  }
}
