/** Somebody signs up in a page and closes it; what others write meanwhile waits for the morning. */
import { chromium, type Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUp } from '../e2e/steps';
import { buildAll } from '../scripts/build.mjs';
import { launchOptions } from '../scripts/chromium.mjs';
import { startGateway } from '../server/gateway';
import type { Contact, Did } from '../src/foundation/records';

type Reader = {
  /** Of the gateway. */
  origin: string;
  did: Did;
  /** Opens the app anew. */
  wake(): Promise<void>;
  /** Resolves when so many messages stand there, of one person if one is named. Answers when, and the longest wait for a frame until then. */
  until(count: number, writer?: Did): Promise<readonly [sinceTheTapMs: number, pauseMs: number]>;
};

/** `meet`: whom the reader knows when the app is closed for the night. */
export async function withReader<T>(
  meet: (origin: string) => Promise<readonly Contact[]>,
  run: (reader: Reader) => Promise<T>,
): Promise<T> {
  await buildAll();
  const gateway = await startGateway({ host: '127.0.0.1', strangersPerAddress: 100 });
  const origin = `http://localhost:${gateway.port}`;
  // What the app's own code wants of a page.
  Object.assign(globalThis, { location: new URL(origin), document: new EventTarget() });
  const browser = await chromium.launch(launchOptions());
  const context = await browser.newContext({ viewport: { width: 400, height: 800 }, locale: 'en-US' });
  let page: Page;
  async function open() {
    page = await context.newPage();
    await page.goto(origin);
  }
  try {
    await open();
    await signUp(page!, 'ada_l');
    const friends = await meet(origin);
    const did = await (await appIn(page!)).evaluate(async ({ store, services }, friends) => {
      store.set('contacts', (all) => [...all, ...friends]);
      await services.stateSaver.saveOrFail();
      return store.get().myIdentity!.did;
    }, friends);
    await page!.close();
    return await run({
      origin,
      did,
      async wake() {
        await page.close();
        await open();
        await page.getByRole('heading', { name: /^Chats/ }).waitFor();
      },
      until: async (count, writer) =>
        (await appIn(page)).evaluate(
          async ({ store }, { count, writer }) => {
            const texts = (thread: readonly { isSystem?: boolean; canSyncGroup?: boolean }[] = []) =>
              thread.filter(({ isSystem, canSyncGroup }) => !isSystem && !canSyncGroup).length;
            const shown = () => {
              const { conversations } = store.get();
              const threads = writer ? [conversations[writer]] : Object.values(conversations);
              return threads.reduce((sum, thread) => sum + texts(thread), 0);
            };
            let longest = 0;
            for (let last = performance.now(); shown() < count; ) {
              const now = await new Promise(requestAnimationFrame);
              longest = Math.max(longest, now - last);
              last = now;
            }
            return [performance.now(), longest] as const;
          },
          { count, writer },
        ),
    });
  } finally {
    await browser.close();
    await gateway.stop();
  }
}

/** How it is with so many messages that were written in one night. */
export const afterANight = (count: number, write: (origin: string, reader: Did) => Promise<void>) =>
  withReader(
    async () => [],
    async ({ origin, did, wake, until }) => {
      await write(origin, did);
      await wake();
      return until(count);
    },
  );
