// `npm run bench`: every file in bench/ measures something and reports it. `npm run bench -- crypto` runs one.
// The figures are there to be watched; a missed target fails nothing, since machines differ.
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { install, root } from './install.mjs';

await install();
const { build } = await import('vite');

const wanted = process.argv.slice(2);
const files = readdirSync(join(root, 'bench')).filter((file) => file.endsWith('.ts'));
const outDir = join(root, 'build', 'bench-run');
await build({
  configFile: false,
  root,
  publicDir: false,
  logLevel: 'warn',
  // Where a file finds the project from: what they import lies as deep as they do.
  define: {
    'import.meta.dirname': JSON.stringify(join(root, 'bench')),
    'import.meta.url': JSON.stringify(pathToFileURL(join(root, 'bench', 'index.ts')).href),
  },
  build: {
    ssr: true,
    outDir,
    target: 'node20',
    rolldownOptions: {
      input: Object.fromEntries(files.map((file) => [basename(file, '.ts'), join(root, 'bench', file)])),
    },
  },
});

const numbers = new Intl.NumberFormat('en', { maximumSignificantDigits: 3 });
/** Several values are those of several sizes. */
const report = (name, value, unit, target = '') => {
  const values = [value].flat().map((one) => numbers.format(one).padStart(9));
  console.log(`  ${name.padEnd(56)}${values.join('')} ${unit}${target && `   (target ${target})`}`);
};

for (const name of files.map((file) => basename(file, '.ts'))) {
  if (wanted.length && !wanted.includes(name)) continue;
  const { default: bench } = await import(pathToFileURL(join(outDir, `${name}.js`)).href);
  // Files that others share have none.
  if (!bench) continue;
  console.log(`\n${name}`);
  await bench(report);
}
// Some share a browser, which would keep the process alive.
process.exit();
