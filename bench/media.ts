/** Measures how fast a 24 MB file goes from one browser to another through the gateway, and how fast chats with many photos open. */
import type { Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { openThread } from '../e2e/steps';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { median } from './median';
import { longestHalt, watchTasks } from './watchTasks';
import { withThreadPage } from './withThreadPage';

const TEST_FILE_BYTES = 24_000_000;
const MEASURED_CHAT_OPENINGS = 21;

type Report = (name: string, value: number, unit: string, target?: string) => void;

/** Opens a chat with text and one with photos in turn, so that other programs slow both equally. */
async function openThreads(report: Report) {
  await withThreadPage(async (page) => {
    const times = await page.evaluate(async (openings) => {
      await threadBench.keepPhotos();
      const times = { texts: [] as number[], photos: [] as number[], untilSeen: [] as number[] };
      const fromElsewhere = async () => {
        threadBench.leave();
        await new Promise((next) => setTimeout(next, 100));
        return performance.now();
      };
      for (let i = 0; i < openings; i++) {
        const textsAt = await fromElsewhere();
        await threadBench.open();
        times.texts.push(performance.now() - textsAt);
        const photosAt = await fromElsewhere();
        const untilSeen = await threadBench.openPhotos();
        times.photos.push(performance.now() - photosAt - untilSeen);
        times.untilSeen.push(untilSeen);
      }
      return times;
    }, MEASURED_CHAT_OPENINGS);
    const [texts, photos] = [median(times.texts), median(times.photos)];
    report('open a thread of texts', texts, 'ms');
    report('open one that ends with 200 photos', photos, 'ms', `< ${Math.round(1.5 * texts)}`);
    report('until its photos in view are seen', median(times.untilSeen), 'ms more');
  });
}

/** Milliseconds from choosing a photo until it shows in the chat. */
const choosePhoto = async (page: Page) =>
  (await appIn(page)).evaluate(async ({ store, services }) => {
    const canvas = new OffscreenCanvas(3_000, 4_000);
    const pen = canvas.getContext('2d')!;
    for (let i = 0; i < 4_000; i++) {
      pen.fillStyle = `hsl(${(i * 37) % 360}, 60%, 50%)`;
      pen.fillRect((i * 211) % 3_000, (i * 173) % 4_000, 180, 120);
    }
    const photo = new File([await canvas.convertToBlob({ type: 'image/jpeg' })], 'a.jpg', { type: 'image/jpeg' });
    const did = store.get().activeContactDid;
    const count = () => store.get().conversations[did]?.length ?? 0;
    const before = count();
    const startedAt = performance.now();
    void services.attachments.send(did, [photo]);
    while (count() === before) await new Promise(requestAnimationFrame);
    return performance.now() - startedAt;
  });

export default async function bench(report: Report): Promise<void> {
  await openThreads(report);
  await buildAll();
  const app = await startTestApp({ recordFrames: false });
  try {
    const [ada, ben] = await app.twoUsers();
    await openThread(ada.page, ben.name);
    // Create the file before the measurement, because creating it blocks the page. A user's file would already be on the disk.
    const film = await ada.page.evaluateHandle(
      (size) => new File([new Uint8Array(size)], 'film.mp4', { type: 'video/mp4' }),
      TEST_FILE_BYTES,
    );
    await Promise.all([ada, ben].map(({ page }) => watchTasks(page)));

    const startedAt = performance.now();
    await (await appIn(ada.page)).evaluate(
      ({ store, services }, film) => services.attachments.send(store.get().activeContactDid, [film]),
      film,
    );
    await (await appIn(ben.page)).evaluate(async ({ store, services }) => {
      const find = () =>
        Object.values(store.get().conversations)
          .flat()
          .find(({ text }) => text.includes('film.mp4'));
      while (!find()) await new Promise((resolve) => setTimeout(resolve, 20));
      await services.mediaFiles.contentOf(JSON.parse(JSON.parse(find()!.text.slice(12)).b));
    });
    report('24 MB to a friend, up and down', (performance.now() - startedAt) / 1_000, 's', '< 15');
    for (const [name, { page }] of Object.entries({ sends: ada, fetches: ben }))
      report(`longest halt of the page that ${name}`, await longestHalt(page), 'ms', '< 50, shown as 0');
    report('a phone’s photo stands in the thread after', await choosePhoto(ada.page), 'ms', '< 1000');
  } finally {
    await app.stop();
  }
}
