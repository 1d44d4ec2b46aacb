/** Measures how the app slows down as an account grows: with 1, 3, 10 and 30 times as many friends and messages. */
import type { Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { openRestore, openSettings, restoreByHandle } from '../e2e/steps';
import { type Person, startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { busyMs } from './busyMs';
import { backUp, openCloud, restoreBackup } from './cloudBackup';
import { fillDevice } from './fillDevice';
import { longestHalt, watchTasks } from './watchTasks';

const TEST_ACCOUNT_SIZE_FACTORS = [1, 3, 10, 30];
const FRIENDS_IN_SMALLEST_TEST_ACCOUNT = 33;
const TEST_MESSAGES_PER_FRIEND = 300;
const APP_STARTS_PER_MEASUREMENT = 3;

type Report = (name: string, value: number | number[], unit: string, target?: string) => void;

/** Memory that the page's scripts use, after garbage collection. */
async function usedMegabytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  return usedSize / 1_000_000;
}

/** The highest memory use of the page's scripts while `work` runs, including garbage and binary data. */
async function peakMegabytes(page: Page, work: Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  let [most, isOver] = [0, false];
  const end = work.finally(() => {
    isOver = true;
  });
  while (!isOver) {
    const { usedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage');
    most = Math.max(most, usedSize + backingStorageSize);
    await Promise.race([end, page.waitForTimeout(100)]);
  }
  return most / 1_000_000;
}

/** Measures a backup to the gateway from this page, and restoring it on a new phone. */
async function measureBackup({ page, context, name }: Person, newDevice: () => Promise<Person>) {
  await openSettings(page, 'Chat backup');
  const sheet = await openCloud(page);
  await watchTasks(page);
  const startedAt = performance.now();
  const backupMemory = await peakMegabytes(page, backUp(sheet));
  const backup = (performance.now() - startedAt) / 1_000;
  const backupHalt = await longestHalt(page);
  const held = await countMessages(page);
  await context.close();

  const phone = await newDevice();
  await openRestore(phone.page);
  await restoreByHandle(phone.page, name);
  await openSettings(phone.page, 'Chat backup');
  const fetching = await openCloud(phone.page);
  await watchTasks(phone.page);
  const askedAt = performance.now();
  await restoreBackup(fetching);
  const restore = (performance.now() - askedAt) / 1_000;
  const restoreHalt = await longestHalt(phone.page);
  const missing = held - (await countMessages(phone.page));
  await phone.context.close();
  return { backup, backupHalt, backupMemory, restore, restoreHalt, missing };
}

const countMessages = async (page: Page): Promise<number> =>
  (await appIn(page)).evaluate(({ store }) => Object.values(store.get().conversations).flat().length);

async function measure(page: Page) {
  const start = async () => {
    await page.reload();
    await page.getByRole('main').getByRole('listitem').first().waitFor();
  };
  const starts: number[] = [];
  for (let i = 0; i < APP_STARTS_PER_MEASUREMENT; i++) starts.push(await busyMs(page, start));
  await watchTasks(page, { sinceStart: true });
  // Wait for the work that the app does after its first screen.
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
  type Figures = Awaited<ReturnType<typeof measure>> & Awaited<ReturnType<typeof measureBackup>>;
  const measured: Figures[] = [];
  try {
    for (const size of TEST_ACCOUNT_SIZE_FACTORS) {
      const person = await app.newUser(`size_${size}`);
      await fillDevice(person.page, size * FRIENDS_IN_SMALLEST_TEST_ACCOUNT, TEST_MESSAGES_PER_FRIEND);
      const figures = await measure(person.page);
      measured.push({ ...figures, ...(await measureBackup(person, () => app.newDevice('phone'))) });
    }
  } finally {
    await app.stop();
  }
  const unit = 'ms of the page’s thread';
  const all = (what: keyof (typeof measured)[number]) => measured.map((one) => one[what]);
  report(
    'messages',
    TEST_ACCOUNT_SIZE_FACTORS.map((size) => size * FRIENDS_IN_SMALLEST_TEST_ACCOUNT * TEST_MESSAGES_PER_FRIEND),
    '',
  );
  report('from the tap to the list', all('start'), unit, 'less than half as much again');
  report('  longest halt of the page meanwhile', all('startHalt'), 'ms', '< 100');
  report('the first search until all its hits are known', all('search'), unit);
  report('  longest halt of the page meanwhile', all('searchHalt'), 'ms', '< 100');
  report('memory of the page', all('memory'), 'MB', '< 150');
  report('  after the search', all('memoryAfter'), 'MB', '< 150');
  report('a backup to the gateway', all('backup'), 's');
  report('  longest halt of the page meanwhile', all('backupHalt'), 'ms', '< 100');
  report('  memory meanwhile', all('backupMemory'), 'MB', '< 300');
  report('… and back on a new phone', all('restore'), 's');
  report('  longest halt of the page meanwhile', all('restoreHalt'), 'ms', '< 100');
  report('  messages that are missing then', all('missing'), '', '0');
}
