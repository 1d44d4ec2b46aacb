/** Measures how fast the crypto worker decrypts all messages that arrived in one night, with a real database. */
import { openBenchPage } from './openBenchPage';
import type { CryptoWorkerBenchPage } from './page/cryptoWorker';

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const cryptoWorkerBench: CryptoWorkerBenchPage;

const WRITER_COUNT = 20;
const IDLE_SESSION_COUNT = 200;
const WAITING_MESSAGE_COUNT = 1_000;

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/cryptoWorker.ts', 'cryptoWorkerBench');
  try {
    await open();
    await page.evaluate((count) => cryptoWorkerBench.fill(count), WRITER_COUNT + IDLE_SESSION_COUNT);
    const { allMs, writtenMs } = await page.evaluate(([writers, mail]) => cryptoWorkerBench.morning(writers, mail), [
      WRITER_COUNT,
      WAITING_MESSAGE_COUNT,
    ] as const);
    report(`decrypt and store ${WAITING_MESSAGE_COUNT} messages from ${WRITER_COUNT} people`, allMs, 'ms', '< 5,000');
    report('a message written meanwhile, at most', writtenMs, 'ms', '< 100');
  } finally {
    await close();
  }
}
