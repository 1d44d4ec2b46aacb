// Draws the icons from public/favicon.svg. Run `node scripts/icons.mjs` after changing it, and commit the pictures.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { chromiumPath } from './chromium.mjs';
import { root } from './install.mjs';

const icons = [
  // Phones cut their own corners out of a full square; the mark lies inside the circle that every shape keeps.
  { file: 'apple-touch-icon.png', size: 180, change: 'tile.setAttribute("rx", 0)' },
  { file: 'icon-192.png', size: 192, change: '' },
  { file: 'icon-512.png', size: 512, change: 'tile.setAttribute("rx", 0)' },
  // The mark alone, for the splash: drawn 76 px wide, sharp on screens with three pixels to each.
  { file: 'logo-mark.png', size: 228, change: 'tile.remove(); svg.setAttribute("viewBox", "10 10 44 44")' },
];

const svg = readFileSync(join(root, 'public/favicon.svg'), 'utf8');
const browser = await chromium.launch({
  executablePath: chromiumPath(),
  chromiumSandbox: process.getuid?.() !== 0,
});
for (const { file, size, change } of icons) {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${svg}`);
  await page.evaluate(
    `{ const svg = document.querySelector('svg'); const tile = document.getElementById('tile'); ${change} }`,
  );
  await page.screenshot({ path: join(root, 'public', file), omitBackground: true });
  await page.close();
}
await browser.close();
