/** Replaces the built app by an artificial newer version: the same code with new file names, and with a build time ten minutes later. */
import { createHash } from 'node:crypto';
import { cpSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceBuild } from '../scripts/build.mjs';

/** Derives a new hash of the same length, for the name of a changed file. */
const nextName = (name: string) => createHash('sha256').update(name).digest('hex').slice(0, name.length);

/** `appDir` must be a copy of the built app, because this function replaces it. A gateway may already be serving the copy. */
export function nextBuild(appDir: string): void {
  const next = `${appDir}.next`;
  cpSync(appDir, next, { recursive: true, filter: (path) => !path.endsWith('.former') });
  const { build } = JSON.parse(readFileSync(join(next, 'version.json'), 'utf8'));
  const names = readdirSync(next, { recursive: true }).map(String);
  const hashes = names.flatMap((name) => /^assets\/.+-([\w-]{8})\.\w+$/.exec(name)?.[1] ?? []);
  const anyHash = new RegExp(`-(${hashes.join('|')})\\.`, 'g');
  const renamed = (text: string) => text.replace(anyHash, (_, hash) => `-${nextName(hash)}.`);
  for (const name of names) {
    if (!/\.(js|css|html)$|^version\.json$/.test(name)) continue;
    const path = join(next, name);
    const text = readFileSync(path, 'utf8')
      .replaceAll(build, nextName(build))
      .replace(/(buildTime(?:"|&quot;):)(\d{13})/, (_, field, time) => field + (Number(time) + 600_000));
    writeFileSync(path, renamed(text));
    renameSync(path, join(next, renamed(name)));
  }
  replaceBuild(appDir, next);
}
