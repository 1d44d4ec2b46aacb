/** Measures how fast the crypto worker decrypts all messages that arrived in one night, with a real database. */
import { openBenchPage } from './openBenchPage';
import type { CryptoWorkerBenchPage } from './page/cryptoWorker';

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const cryptoWorkerBench: CryptoWorkerBenchPage;

const PEOPLE_WHO_SENT_WAITING_MESSAGES = 20;
const UNUSED_ENCRYPTION_SESSION_COUNT = 200;
const MESSAGES_WAITING_FOR_DECRYPTION = 1_000;

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/cryptoWorker.ts', 'cryptoWorkerBench');
  try {
    await open();
    await page.evaluate(
      (count) => cryptoWorkerBench.fill(count),
      PEOPLE_WHO_SENT_WAITING_MESSAGES + UNUSED_ENCRYPTION_SESSION_COUNT,
    );
    const { allMs, writtenMs } = await page.evaluate(([writers, mail]) => cryptoWorkerBench.morning(writers, mail), [
      PEOPLE_WHO_SENT_WAITING_MESSAGES,
      MESSAGES_WAITING_FOR_DECRYPTION,
    ] as const);
    report(
      `decrypt and store ${MESSAGES_WAITING_FOR_DECRYPTION} messages from ${PEOPLE_WHO_SENT_WAITING_MESSAGES} people`,
      allMs,
      'ms',
      '< 5,000',
    );
    report('a message written meanwhile, at most', writtenMs, 'ms', '< 100');
  } finally {
    await close();
  }
}
