/** Measures how much time of the page's main thread it takes to load and save conversations. Drawing and typing wait for that thread. */
import { busyMs } from './busyMs';
import { openBenchPage } from './openBenchPage';
import type { MessagingBenchPage } from './page/messaging';

/**
 * Stores 100 chats of 1,000 messages in the page's database and reloads the page, so that the
 * measured load starts without the conversations that fill() left in memory. The saves are
 * measured last because saveOneMore() appends to the conversations which that load put into the
 * page's variable.
 */
const CHATS_IN_TEST_ACCOUNT = 100;
const MESSAGES_PER_TEST_CHAT = 1_000;
const MEASURED_SAVES_OF_NEW_MESSAGE = 20;

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const messagingBench: MessagingBenchPage;

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/messaging.ts', 'messagingBench');
  try {
    await open();
    await page.evaluate(() => messagingBench.load());
    await page.evaluate(([chats, messages]) => messagingBench.fill(chats, messages), [
      CHATS_IN_TEST_ACCOUNT,
      MESSAGES_PER_TEST_CHAT,
    ] as const);
    await open();
    const loading = await busyMs(page, () => page.evaluate(() => messagingBench.load()));
    report(
      `load ${CHATS_IN_TEST_ACCOUNT} chats of ${MESSAGES_PER_TEST_CHAT} messages`,
      loading,
      'ms of the page’s thread',
    );

    // All 20 saves run inside one measurement and the sum is divided by 20. The result is a mean,
    // and it includes the page's share of handling each evaluate call.
    const saving = await busyMs(page, async () => {
      for (let i = 0; i < MEASURED_SAVES_OF_NEW_MESSAGE; i++) await page.evaluate(() => messagingBench.saveOneMore());
    });
    report('save after one message', saving / MEASURED_SAVES_OF_NEW_MESSAGE, 'ms of the page’s thread', '< 20');
  } finally {
    // Browser and server end even when a measurement throws.
    await close();
  }
}
