/** Measures how much time the page needs to open and update a feed of 300 posts with three photos each. */
import { chromium } from 'playwright';
import { launchOptions } from '../scripts/chromium.mjs';
import { busyMs } from './busyMs';
import { median } from './median';
import type { MomentsBenchPage } from './page/moments';
import { servePage } from './servePage';

/**
 * Measures the first opening of the feed in a production build, counts the photo requests, and
 * then times the same kind of update with the feed open and with it closed. The steps share one
 * page, so their order matters: the photo count runs from the page load, and the last series needs
 * the feed closed first.
 */
const MEASURED_FEED_UPDATES = 7;

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const momentsBench: MomentsBenchPage;

export default async function bench(report: Report): Promise<void> {
  const { server, url } = await servePage('moments');
  const browser = await chromium.launch(launchOptions());
  try {
    const page = await browser.newPage({ viewport: { width: 400, height: 800 } });
    await page.goto(url);
    await page.waitForFunction(() => 'momentsBench' in globalThis);
    const first = await busyMs(page, () => page.evaluate(() => momentsBench.open()));
    // Give the visible photos time to load.
    await page.waitForTimeout(2_000);
    report('open a feed of 300 posts', first, 'ms of the page', '< 200');
    // The feed holds 900 photos, so a count of about 30 means that only a few posts have asked for
    // theirs.
    report(
      'photos it asks for before anybody scrolls',
      await page.evaluate(() => momentsBench.photosAsked()),
      '',
      '≤ 30',
    );

    // Each round number stands for 20 posts with ids of their own. The first series takes rounds 0
    // to 6 and the second 7 to 13. If `from` were 0 both times, the second series would deliver
    // posts that the page has already received.
    const answers = async (from: number) => {
      const times: number[] = [];
      for (let round = from; round < from + MEASURED_FEED_UPDATES; round++)
        times.push(await busyMs(page, () => page.evaluate((n) => momentsBench.takeAnswer(n), round)));
      return median(times);
    };
    report('take an answer with 20 posts, and show them all', await answers(0), 'ms of the page');
    await page.evaluate(() => momentsBench.close());
    report('the same while the feed is closed', await answers(MEASURED_FEED_UPDATES), 'ms of the page', '< 50');
  } finally {
    await browser.close();
    await server.close();
  }
}
