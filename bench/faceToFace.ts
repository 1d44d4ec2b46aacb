/** Measures how long an account takes to move from one phone to another, when the old phone's screen has switched off meanwhile. */

import { answerCode, fillWithHistory, scanTransferCode, showTransferCode } from '../e2e/sideBySide';
import { signUpPeople } from '../e2e/signUpPeople';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';

const MESSAGES_MOVED_TO_NEW_PHONE = 4_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  await signUpPeople();
  const app = await startTestApp();
  try {
    const [old, fresh] = await Promise.all([app.newUser('cal_m'), app.newUser('dee_o')]);
    await fillWithHistory(old.page, MESSAGES_MOVED_TO_NEW_PHONE);
    await scanTransferCode(fresh.page, await showTransferCode(old.page));
    await old.page.getByRole('button', { name: 'Yes, send everything' }).waitFor();
    // Simulate a switched-off screen: the page is hidden, and browsers run the timers of hidden pages at most once a second.
    await old.page.evaluate(() => {
      Object.defineProperty(document, 'hidden', { value: true });
      Object.defineProperty(document, 'visibilityState', { value: 'hidden' });
      const setTimer = window.setTimeout;
      window.setTimeout = ((run: () => void, ms = 0) => setTimer(run, Math.max(1_000, ms))) as typeof setTimeout;
    });
    const startedAt = Date.now();
    await answerCode(old.page, 'Yes, send everything');
    // The new device shows this button after it has received and checked the whole account.
    await fresh.page.getByRole('button', { name: `Open @${old.name}` }).waitFor();
    report('20 MB of history from a hidden page to another', (Date.now() - startedAt) / 1_000, 's', '< 15');
  } finally {
    await app.stop();
  }
}
