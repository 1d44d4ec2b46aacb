/** Somebody signs up in a page and closes it; what others write meanwhile waits for the morning. */
import { chromium } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUp } from '../e2e/steps';
import { buildAll } from '../scripts/build.mjs';
import { launchOptions } from '../scripts/chromium.mjs';
import { startGateway } from '../server/gateway';
import type { Did } from '../src/foundation/records';

/** Answers how long it takes until so many messages stand there, and the longest wait for a frame meanwhile. */
export async function afterANight(
  count: number,
  write: (origin: string, reader: Did) => Promise<void>,
): Promise<readonly [shownMs: number, pauseMs: number]> {
  await buildAll();
  const gateway = await startGateway({ host: '127.0.0.1', strangersPerAddress: 100 });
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

    await write(origin, did);

    const morning = await context.newPage();
    await morning.goto(origin);
    await morning.getByRole('heading', { name: /^Chats/ }).waitFor();
    const app = await appIn(morning);
    return await app.evaluate(async ({ store }, count) => {
      const texts = (thread: readonly { isSystem?: boolean; canSyncGroup?: boolean }[]) =>
        thread.filter(({ isSystem, canSyncGroup }) => !isSystem && !canSyncGroup).length;
      const shown = () => Object.values(store.get().conversations).reduce((sum, thread) => sum + texts(thread), 0);
      let longest = 0;
      for (let last = performance.now(); shown() < count; ) {
        const now = await new Promise(requestAnimationFrame);
        longest = Math.max(longest, now - last);
        last = now;
      }
      return [performance.now(), longest] as const;
    }, count);
  } finally {
    await browser.close();
    await gateway.stop();
  }
}
