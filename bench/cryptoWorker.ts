/** Measures how fast the crypto worker decrypts all messages that arrived in one night, with a real database. */
import { openBenchPage } from './openBenchPage';
import type { CryptoWorkerBenchPage } from './page/cryptoWorker';

type Report = (name: string, value: number, unit: string, target?: string) => void;
/**
 * Exists only in the bench page, under the name given to `openBenchPage`. The callbacks of
 * `page.evaluate` run there, so they receive their numbers as arguments.
 */
declare const cryptoWorkerBench: CryptoWorkerBenchPage;

const NUMBER_OF_PEOPLE_WHO_SENT_WAITING_MESSAGES = 20;
const NUMBER_OF_PEOPLE_WHO_SENT_NO_NEW_MESSAGES = 200;
const MEASURED_DECRYPTED_MESSAGES = 1_000;

export default async function bench(report: Report): Promise<void> {
  const { page, open, close } = await openBenchPage('/bench/page/cryptoWorker.ts', 'cryptoWorkerBench');
  try {
    await open();
    // Prepares 20 + 200 = 220 people, although only 20 of them write in the measured part. The
    // others are there to make the stored data as large as that of a user with many contacts.
    await page.evaluate(
      (count) => cryptoWorkerBench.fill(count),
      NUMBER_OF_PEOPLE_WHO_SENT_WAITING_MESSAGES + NUMBER_OF_PEOPLE_WHO_SENT_NO_NEW_MESSAGES,
    );
    const { allMs, writtenMs } = await page.evaluate(([writers, mail]) => cryptoWorkerBench.morning(writers, mail), [
      NUMBER_OF_PEOPLE_WHO_SENT_WAITING_MESSAGES,
      MEASURED_DECRYPTED_MESSAGES,
    ] as const);
    report(
      `decrypt and store ${MEASURED_DECRYPTED_MESSAGES} messages from ${NUMBER_OF_PEOPLE_WHO_SENT_WAITING_MESSAGES} people`,
      allMs,
      'ms',
      '< 5,000',
    );
    report('a message written meanwhile, at most', writtenMs, 'ms', '< 100');
  } finally {
    await close();
  }
}
