/** Measures how fast the crypto worker decrypts all messages that arrived in one night, with a real database. */
import { openBenchPage } from './openBenchPage';
import type { CryptoWorkerBenchPage } from './page/cryptoWorker';

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const cryptoWorkerBench: CryptoWorkerBenchPage;

const WRITERS = 20;
const OTHER_SESSIONS = 200;
const WAITING_MESSAGES = 1_000;

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/cryptoWorker.ts', 'cryptoWorkerBench');
  try {
    await open();
    await page.evaluate((count) => cryptoWorkerBench.fill(count), WRITERS + OTHER_SESSIONS);
    const { allMs, writtenMs } = await page.evaluate(([writers, mail]) => cryptoWorkerBench.morning(writers, mail), [
      WRITERS,
      WAITING_MESSAGES,
    ] as const);
    report(`decrypt and store ${WAITING_MESSAGES} messages from ${WRITERS} people`, allMs, 'ms', '< 5,000');
    report('a message written meanwhile, at most', writtenMs, 'ms', '< 100');
  } finally {
    await close();
  }
}
