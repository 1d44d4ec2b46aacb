/** The largest file that people send, from one browser to another over the real gateway. */
import type { Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { openThread } from '../e2e/steps';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';

const BYTES = 24_000_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const longest: { ms: number };

/** Browsers report tasks of 50 ms and more. */
const watchTasks = (page: Page) =>
  page.evaluate(() => {
    const seen = { ms: 0 };
    Object.assign(globalThis, { longest: seen });
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) seen.ms = Math.max(seen.ms, duration);
    }).observe({ type: 'longtask' });
  });

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  const app = await startTestApp({ recordFrames: false });
  try {
    const [ada, ben] = await app.twoUsers();
    await openThread(ada.page, ben.name);
    await Promise.all([ada, ben].map(({ page }) => watchTasks(page)));

    const startedAt = performance.now();
    await (await appIn(ada.page)).evaluate(async ({ store, services }, size) => {
      const did = store.get().activeContactDid;
      await services.attachments.send(did, [new File([new Uint8Array(size)], 'film.mp4', { type: 'video/mp4' })]);
    }, BYTES);
    await (await appIn(ben.page)).evaluate(async ({ store, services }) => {
      const find = () =>
        Object.values(store.get().conversations)
          .flat()
          .find(({ text }) => text.includes('media_v1'));
      while (!find()) await new Promise((resolve) => setTimeout(resolve, 20));
      await services.mediaFiles.contentOf(JSON.parse(JSON.parse(find()!.text.slice(12)).b));
    });
    report('24 MB to a friend, up and down', (performance.now() - startedAt) / 1_000, 's', '< 15');
    for (const [name, { page }] of Object.entries({ sends: ada, fetches: ben }))
      report(`longest halt of the page that ${name}`, await page.evaluate(() => longest.ms), 'ms', '< 50, shown as 0');
  } finally {
    await app.stop();
  }
}
