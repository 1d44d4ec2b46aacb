// `npm run bench` runs every measurement in bench/ and prints its figures. `npm run bench -- crypto` runs a single one. A figure that
// misses its target is shown but does not make the command fail, because machines differ.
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
  // The compiled benchmarks are in another folder. These values make `import.meta` point to the folder of their sources.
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
/**
 * Prints one figure of a benchmark. `value` is an array if the same was measured several times, such as for accounts of different sizes.
 */
const report = (name, value, unit, target = '') => {
  const values = [value].flat().map((one) => numbers.format(one).padStart(9));
  console.log(`  ${name.padEnd(56)}${values.join('')} ${unit}${target && `   (target ${target})`}`);
};

for (const name of files.map((file) => basename(file, '.ts'))) {
  if (wanted.length && !wanted.includes(name)) continue;
  const { default: bench } = await import(pathToFileURL(join(outDir, `${name}.js`)).href);
  // Skip files that contain only shared functions.
  if (!bench) continue;
  console.log(`\n${name}`);
  await bench(report);
}
// End the process explicitly: a shared browser may still be running, and would keep it alive.
process.exit();
