// Who may import whom. Run by `npm run lint`.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { parseSync } from 'vite';

const root = resolve(import.meta.dirname, '..');

/** A folder and the folders of ours that it may import, besides itself. A path allows one file only. */
const features = ['thread', 'accounts'];
const common = ['src/foundation', 'src/ui', 'src/messaging', 'src/crypto', 'src/gateway'];
const allowed = {
  'src/foundation': [],
  'src/ui': ['src/foundation'],
  'src/crypto': ['src/foundation'],
  'src/gateway': ['src/foundation'],
  'src/messaging': ['src/foundation', 'src/crypto', 'src/gateway'],
  ...Object.fromEntries(features.map((name) => [`src/${name}`, common])),
  'src/shell': [...common, ...features.map((name) => `src/${name}`)],
  'src/sw': ['src/foundation', 'src/gateway/wire'],
  server: ['src/gateway/wire', 'src/foundation'],
  dev: ['src'],
  e2e: ['server', 'src', 'scripts'],
  bench: ['server', 'src', 'e2e', 'scripts'],
};
const isTest = (file) => /\.(test|browser)\.|testing\//.test(file);

const within = (path, folder) => path === folder || path.startsWith(`${folder}/`);
const folderOf = (path) => Object.keys(allowed).find((folder) => within(path, folder));

const problems = [];
for (const top of ['src', 'server', 'dev', 'e2e', 'bench']) {
  let files;
  try {
    files = readdirSync(join(root, top), { recursive: true });
  } catch {
    continue;
  }
  for (const name of files) {
    const file = `${top}/${name}`.replaceAll('\\', '/');
    if (!/\.tsx?$/.test(file) || isTest(file)) continue;
    const folder = folderOf(file);
    if (!folder) {
      problems.push(`${file}: no rule for this folder; add one to scripts/layers.mjs`);
      continue;
    }
    const source = readFileSync(join(root, file), 'utf8');
    const { module } = parseSync(file, source);
    const targets = [
      ...module.staticImports.map((i) => i.moduleRequest.value),
      ...module.staticExports.flatMap((e) => e.entries.map((entry) => entry.moduleRequest?.value)),
      ...module.dynamicImports.map((i) => source.slice(i.moduleRequest.start + 1, i.moduleRequest.end - 1)),
    ];
    for (const target of new Set(targets)) {
      if (!target?.startsWith('.')) continue;
      const path = relative(root, resolve(root, dirname(file), target))
        .replaceAll('\\', '/')
        .replace(/\.(tsx?|css)$/, '');
      if (within(path, folder) || allowed[folder].some((ok) => within(path, ok))) continue;
      problems.push(`${file}: may not import ${path}`);
    }
  }
}
if (problems.length) {
  console.error(problems.join('\n'));
  process.exit(1);
}
