// Draws the app's icons from public/favicon.svg. Run `node scripts/icons.mjs` after changing that file, and commit the icons.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { chromiumPath } from './chromium.mjs';
import { root } from './install.mjs';

const icons = [
  // Phones cut the corners off the icons with 180 and 512 pixels themselves, so these two are full squares. The logo lies within the circle
  // that every phone shows.
  { file: 'apple-touch-icon.png', size: 180, change: 'tile.setAttribute("rx", 0)' },
  { file: 'icon-192.png', size: 192, change: '' },
  { file: 'icon-512.png', size: 512, change: 'tile.setAttribute("rx", 0)' },
  // The logo alone, for the splash screen. It is shown 76 px wide there, and the file is three times as large for sharp screens.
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
