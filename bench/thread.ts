/** The open conversation, as built for use, in a phone-sized window. */
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { build, preview } from 'vite';
import { chromiumPath } from '../scripts/chromium.mjs';
import type { ThreadBenchPage } from './page/thread';

const OPENINGS = 15;
const KEYS = 'The quick brown fox jumps over the lazy dog';

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const threadBench: ThreadBenchPage;

const root = join(import.meta.dirname, '..');
const sorted = (values: number[]) => values.toSorted((a, b) => a - b);
const median = (values: number[]) => sorted(values)[values.length >> 1] ?? Number.NaN;

const wait = (page: Page, ms: number) => page.waitForTimeout(ms);

async function typeText(page: Page) {
  await page.keyboard.type(KEYS, { delay: 20 });
  await wait(page, 100);
}

/** Up through hundreds of messages, as with a quick finger. */
async function scrollUp(page: Page) {
  for (let i = 0; i < WHEEL_STEPS; i++) {
    await page.mouse.wheel(0, -200);
    await wait(page, 16);
  }
}

export default async function bench(report: Report): Promise<void> {
  const outDir = join(root, 'build', 'bench-thread');
  const shared = {
    root: join(root, 'bench/page'),
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
  } as const;
  await build({
    ...shared,
    publicDir: false,
    build: { outDir, emptyOutDir: true, rolldownOptions: { input: join(root, 'bench/page/thread.html') } },
  });
  const server = await preview({ ...shared, build: { outDir }, preview: { host: '127.0.0.1', port: 0 } });
  const browser = await chromium.launch({ executablePath: chromiumPath(), chromiumSandbox: process.getuid?.() !== 0 });
  try {
    const page = await browser.newPage({ viewport: { width: 400, height: 800 } });
    await page.goto(new URL('thread.html', server.resolvedUrls?.local[0]).href);
    await page.getByRole('log').waitFor();

    const open = (focusMsgId?: number) => page.evaluate((id) => threadBench.open(id), focusMsgId);
    const openings: number[] = [];
    for (let i = 0; i < OPENINGS; i++) {
      await page.evaluate(() => threadBench.leave());
      openings.push(await busyMs(page, () => open()));
    }
    report('open a thread of 1000 messages', median(openings), 'ms of the page’s thread', '< 100');

    await page.getByRole('textbox').click();
    const typing = await busyMs(page, () => typeText(page));
    report('one key in its composer', typing / KEYS.length, 'ms of the page’s thread', '< 16');

    await page.mouse.move(200, 400);
    const before = await page.evaluate(() => threadBench.frames());
    const scrolling = await busyMs(page, () => scrollUp(page));
    const frames = (await page.evaluate(() => threadBench.frames())) - before;
    report('one frame while scrolling up', scrolling / frames, 'ms of the page’s thread', '< 16');

    await page.evaluate(() => threadBench.leave());
    const jump = await busyMs(page, () => open(threadBenchFirstId));
    report('open it at its oldest message', jump, 'ms of the page’s thread', '< 100');
  } finally {
    await browser.close();
    await server.close();
  }
}
