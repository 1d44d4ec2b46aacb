/** The morning after a night offline: whatever waited is fetched, decrypted, stored and shown, while the page can be used. */
import { chromium } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUp } from '../e2e/steps';
import { buildAll } from '../scripts/build.mjs';
import { launchOptions } from '../scripts/chromium.mjs';
import { startGateway } from '../server/gateway';
import { startTestUser } from '../src/messaging/testing/testUser';

const PEOPLE = 20;
const MESSAGES = 1_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  const gateway = await startGateway({ host: '127.0.0.1', strangersPerAddress: PEOPLE + 1 });
  const origin = `http://localhost:${gateway.port}`;
  // What the app's own code wants of a page.
  Object.assign(globalThis, { location: new URL(origin), document: new EventTarget() });
  const browser = await chromium.launch(launchOptions());
  const context = await browser.newContext({ viewport: { width: 400, height: 800 }, locale: 'en-US' });
  try {
    const evening = await context.newPage();
    await evening.goto(origin);
    await signUp(evening, 'ada_l');
    const did = await (await appIn(evening)).evaluate(({ store }) => store.get().myIdentity!.did);
    await evening.close();

    const people = await Promise.all(
      Array.from({ length: PEOPLE }, (_, i) => startTestUser({ name: `Friend ${i}`, origin })),
    );
    for (const person of people) {
      await person.connect();
      person.store.set('contacts', [{ did, name: 'Ada', avatarEmoji: '' }]);
      const texts = Array.from({ length: MESSAGES / PEOPLE }, (_, i) => `Shall we meet at ${i}?`);
      await Promise.all(texts.map((body) => person.services.messageSender.send(did, { body })));
      person.close();
    }

    const morning = await context.newPage();
    await morning.goto(origin);
    await morning.getByRole('heading', { name: /^Chats/ }).waitFor();
    const app = await appIn(morning);
    const [shownMs, pauseMs] = await app.evaluate(async ({ store }, count) => {
      const shown = () => Object.values(store.get().conversations).reduce((sum, thread) => sum + thread.length, 0);
      let longest = 0;
      for (let last = performance.now(); shown() < count; ) {
        const now = await new Promise(requestAnimationFrame);
        longest = Math.max(longest, now - last);
        last = now;
      }
      return [performance.now(), longest] as const;
    }, MESSAGES);
    report(`from the tap to ${MESSAGES} messages that waited, from ${PEOPLE} people`, shownMs, 'ms', '< 10,000');
    report('the longest wait for a frame meanwhile', pauseMs, 'ms', '< 100');
  } finally {
    await browser.close();
    await gateway.stop();
  }
}
