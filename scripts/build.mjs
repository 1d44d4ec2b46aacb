// Builds page and gateway into build/, unless the sources have not changed since the last build.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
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
    // Hash relative paths, so that a built copy in another folder counts as up to date, too.
    for (const file of files) hash.update(relative(root, file)).update(readFileSync(file));
  }
  return hash.digest('hex');
}

/** How many earlier builds are kept. Each one is in the hidden folder `.former` of the build that replaced it. */
const MAX_EARLIER_APP_BUILDS_KEPT = 3;

/**
 * Replaces the current build by a new one, and keeps earlier builds. The gateway serves the earlier builds to pages that are still open,
 * and to everybody until all gateways are updated.
 */
export function replaceBuild(appDir, next) {
  const nameOf = (folder) => {
    try {
      return JSON.parse(readFileSync(join(folder, 'version.json'), 'utf8')).build;
    } catch {}
  };
  const name = nameOf(next);
  // If the new build has the same page as the current one, the current one is deleted instead of being kept as an earlier build.
  const former = name && name === nameOf(appDir) ? join(appDir, '.former') : appDir;
  if (existsSync(former)) renameSync(former, join(next, '.former'));
  rmSync(appDir, { recursive: true, force: true });
  renameSync(next, appDir);
  rmSync(join(appDir, ...Array(MAX_EARLIER_APP_BUILDS_KEPT + 1).fill('.former')), { recursive: true, force: true });
}

export async function buildAll() {
  const wanted = fingerprint();
  try {
    if (readFileSync(stamp, 'utf8') === wanted) return;
  } catch {}
  console.log('Building …');
  // Always build for production: tests build, too, with NODE_ENV "test", for which React would use its slow development build.
  const before = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  const { build } = await import('vite');
  const next = join(root, 'build', 'next');
  await build({ root, logLevel: 'warn', build: { outDir: next } });
  await build({ root, configFile: join(root, 'vite.server.config.ts'), logLevel: 'warn' });
  if (before === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = before;
  replaceBuild(join(root, 'build', 'app'), next);
  writeFileSync(stamp, wanted);
}
