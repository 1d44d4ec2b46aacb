/** Five years later: the same account with 1, 3, 10 and 30 times as many friends and messages. */
import type { Page } from 'playwright';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { busyMs } from './busyMs';
import { fillDevice } from './fillDevice';
import { longestHalt, watchTasks } from './watchTasks';

const SIZES = [1, 3, 10, 30];
const FRIENDS = 33;
const MESSAGES = 300;
const STARTS = 3;

type Report = (name: string, value: number | number[], unit: string, target?: string) => void;

/** With what nobody needs any more cleared away. */
async function usedMegabytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  return usedSize / 1_000_000;
}

async function measure(page: Page) {
  const start = async () => {
    await page.reload();
    await page.getByRole('main').getByRole('listitem').first().waitFor();
  };
  const starts: number[] = [];
  for (let i = 0; i < STARTS; i++) starts.push(await busyMs(page, start));
  await watchTasks(page, { sinceStart: true });
  // All that a start has still to do.
  await page.waitForTimeout(10_000);
  const startHalt = await longestHalt(page);
  const memory = await usedMegabytes(page);

  await watchTasks(page);
  const search = await busyMs(page, async () => {
    await page.getByLabel('Search chats and contacts').fill('meet at 7');
    await page.locator('[role=status]:not([aria-busy=true])', { hasText: /^Found/ }).waitFor();
  });
  const searchHalt = await longestHalt(page);
  return { start: Math.min(...starts), startHalt, memory, search, searchHalt, memoryAfter: await usedMegabytes(page) };
}

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  const app = await startTestApp({ recordFrames: false });
  const measured: Awaited<ReturnType<typeof measure>>[] = [];
  try {
    for (const size of SIZES) {
      const { page, context } = await app.newUser(`size_${size}`);
      await fillDevice(page, size * FRIENDS, MESSAGES);
      measured.push(await measure(page));
      await context.close();
    }
  } finally {
    await app.stop();
  }
  const unit = 'ms of the page’s thread';
  const all = (what: keyof (typeof measured)[number]) => measured.map((one) => one[what]);
  report(
    'messages',
    SIZES.map((size) => size * FRIENDS * MESSAGES),
    '',
  );
  report('from the tap to the list', all('start'), unit, 'less than half as much again');
  report('  longest halt of the page meanwhile', all('startHalt'), 'ms', '< 100');
  report('the first search until all its hits are known', all('search'), unit);
  report('  longest halt of the page meanwhile', all('searchHalt'), 'ms', '< 100');
  report('memory of the page', all('memory'), 'MB', '< 150');
  report('  after the search', all('memoryAfter'), 'MB', '< 150');
}
