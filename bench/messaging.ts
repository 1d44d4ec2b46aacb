/** What keeping conversations costs the page: its one thread also draws and takes the keystrokes. */
import type { Page } from 'playwright';
import { openBenchPage } from './openBenchPage';
import type { MessagingBenchPage } from './page/messaging';

const CHATS = 100;
const MESSAGES = 1_000;
const SAVES = 20;

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const messagingBench: MessagingBenchPage;

/** Milliseconds of the processor that `work` took on the page's thread, whatever else the machine does. */
async function busyMs(page: Page, work: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const taskSeconds = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN;
  };
  const before = await taskSeconds();
  await work();
  return ((await taskSeconds()) - before) * 1_000;
}

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/messaging.ts', 'messagingBench');
  try {
    await open();
    await page.evaluate(() => messagingBench.load());
    await page.evaluate(([chats, messages]) => messagingBench.fill(chats, messages), [CHATS, MESSAGES] as const);
    await open();
    const loading = await busyMs(page, () => page.evaluate(() => messagingBench.load()));
    report(`load ${CHATS} chats of ${MESSAGES} messages`, loading, 'ms of the page’s thread');

    const saving = await busyMs(page, async () => {
      for (let i = 0; i < SAVES; i++) await page.evaluate(() => messagingBench.saveOneMore());
    });
    report('save after one message', saving / SAVES, 'ms of the page’s thread', '< 20');
  } finally {
    await close();
  }
}
