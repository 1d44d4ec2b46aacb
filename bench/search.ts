/** Measures searching all conversations while the user types. The search shares the page's main thread with drawing and typing. */
import { busyMs } from './busyMs';
import { median } from './median';
import { openBenchPage } from './openBenchPage';
import type { SearchBenchPage } from './page/search';
import { longestHalt, watchTasks } from './watchTasks';

/**
 * Searches 100,000 messages that the page holds in memory. The very first query is reported on its
 * own, together with the longest halt during it, and has to run before all others. After it, six
 * queries run five times each, and the median and the maximum of these 30 costs are reported.
 */
const CHATS_IN_TEST_ACCOUNT = 100;
const MESSAGES_PER_TEST_CHAT = 1_000;
const MEASUREMENTS_PER_SEARCH_QUERY = 5;
/** The searched texts: rare and frequent words, single and several, in English and Chinese. */
const MEASURED_SEARCH_QUERIES = ['世界', '厨房', 'invoice', 'umbrella map', 'a', '票据'];

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const searchBench: SearchBenchPage;

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/search.ts', 'searchBench');
  const unit = 'ms of the page’s thread';
  try {
    await open();
    await page.evaluate(([chats, messages]) => searchBench.fill(chats, messages), [
      CHATS_IN_TEST_ACCOUNT,
      MESSAGES_PER_TEST_CHAT,
    ] as const);
    // `void` drops the results, so the page does not spend measured time on sending them to this
    // process. The inner await still makes the measurement last until the search has finished.
    const costOf = (query: string) =>
      busyMs(page, () => page.evaluate(async (query) => void (await searchBench.search(query)), query));

    // Has to start before the first query, because longestHalt() reports on that query.
    await watchTasks(page);
    report(
      `the first query over ${CHATS_IN_TEST_ACCOUNT * MESSAGES_PER_TEST_CHAT} messages`,
      await costOf('tea'),
      unit,
    );
    report('  longest halt of the page meanwhile', await longestHalt(page), 'ms', '< 100');
    const costs: number[] = [];
    // The rounds form the outer loop, so the same query never runs twice in a row.
    for (let round = 0; round < MEASUREMENTS_PER_SEARCH_QUERY; round++)
      for (const query of MEASURED_SEARCH_QUERIES) costs.push(await costOf(query));
    report('each further one', median(costs), unit, '< 50');
    report('the slowest of them', Math.max(...costs), unit, '< 50');
  } finally {
    await close();
  }
}
