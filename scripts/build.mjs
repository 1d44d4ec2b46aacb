// Builds page and gateway into build/, unless the sources are the ones that were built last.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { root } from './install.mjs';

const sources = [
  'src',
  'server',
  'public',
  'index.html',
  'security.html',
  'package-lock.json',
  'scripts/workerPlugin.ts',
  'release.json',
  'vite.config.ts',
  'vite.server.config.ts',
];
const stamp = join(root, 'build', '.built');

function fingerprint() {
  const hash = createHash('sha256');
  for (const [name, value] of Object.entries(process.env).sort()) {
    if (name.startsWith('VITE_')) hash.update(`${name}=${value}\n`);
  }
  for (const source of sources) {
    const path = join(root, source);
    if (!existsSync(path)) continue;
    const files = statSync(path).isDirectory()
      ? readdirSync(path, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile())
          .map((entry) => join(entry.parentPath, entry.name))
          .sort()
      : [path];
    // By its name in here, so that a built copy in another place is as good.
    for (const file of files) hash.update(relative(root, file)).update(readFileSync(file));
  }
  return hash.digest('hex');
}

export async function buildAll() {
  const wanted = fingerprint();
  try {
    if (readFileSync(stamp, 'utf8') === wanted) return;
  } catch {}
  console.log('Building …');
  // The tests build too, under NODE_ENV "test": React would then come in its slow development form.
  const before = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  const { build } = await import('vite');
  await build({ root, logLevel: 'warn' });
  await build({ root, configFile: join(root, 'vite.server.config.ts'), logLevel: 'warn' });
  if (before === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = before;
  writeFileSync(stamp, wanted);
}
