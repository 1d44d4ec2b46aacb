/** Puts the next version of the app into the place of the built one: the same, ten minutes younger, and all its files have other names. */
import { createHash } from 'node:crypto';
import { cpSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceBuild } from '../scripts/build.mjs';

/** As long as the former one, and never one that was there before. */
const nextName = (name: string) => createHash('sha256').update(name).digest('hex').slice(0, name.length);

/** `appDir` is a copy, which a gateway may serve already. */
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
