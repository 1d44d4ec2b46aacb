/** Puts the next version of the app into the place of the built one: the same, ten minutes younger, and all its files have other names. */
import { createHash } from 'node:crypto';
import { cpSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceBuild } from '../scripts/build.mjs';

/** The service worker's own name for the build. */
const WORKERS_NAME = /(id:[`'"])([0-9a-f]{16})/;
const withoutName = (text: string) => text.replace(/("|&quot;)build\1:\1[0-9a-f]{16}\1,/, '');
/** As long as the former one, and never one that was there before. */
const nextName = (name: string) => createHash('sha256').update(name).digest('hex').slice(0, name.length);

/** `appDir` is a copy, which a gateway may serve already. */
export function nextBuild(appDir: string): void {
  const next = `${appDir}.next`;
  cpSync(appDir, next, { recursive: true, filter: (path) => !path.endsWith('.former') });
  const id = nextName(WORKERS_NAME.exec(readFileSync(join(next, 'sw-v56.js'), 'utf8'))![2]!);
  const names = readdirSync(next, { recursive: true }).map(String);
  const hashes = names.flatMap((name) => /^assets\/.+-([\w-]{8})\.\w+$/.exec(name)?.[1] ?? []);
  const anyHash = new RegExp(`-(${hashes.join('|')})\\.`, 'g');
  const renamed = (text: string) => text.replace(anyHash, (_, hash) => `-${nextName(hash)}.`);
  for (const name of names) {
    if (!/\.(js|css|html)$|^version\.json$/.test(name)) continue;
    const path = join(next, name);
    const text = withoutName(readFileSync(path, 'utf8'))
      .replace(WORKERS_NAME, (_, start, id) => start + nextName(id))
      .replace(/("|&quot;)buildTime\1:(\d{13})/, (_, quote, time) => {
        const said = `build":"${id}","buildTime":${Number(time) + 600_000}`;
        return quote + said.replaceAll('"', quote);
      });
    writeFileSync(path, renamed(text));
    renameSync(path, join(next, renamed(name)));
  }
  replaceBuild(appDir, next);
}
