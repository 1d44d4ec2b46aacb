/**
 * Simulates a night in which the app is closed, for several benchmarks: a user signs up in a browser page and closes it, friends write
 * messages, and then the app is opened again.
 */
import { chromium, type Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUp } from '../e2e/steps';
import { buildAll } from '../scripts/build.mjs';
import { launchOptions } from '../scripts/chromium.mjs';
import { startGateway } from '../server/gateway';
import type { Contact, Did } from '../src/foundation/records';

type Reader = {
  /** The gateway's address. */
  origin: string;
  did: Did;
  /** Opens the app in a new page. */
  wake(): Promise<void>;
  /**
   * Waits until the app has `count` decrypted messages, from anybody or from one writer. Returns the milliseconds since the page began to
   * load, and the longest time in which the page drew no frame.
   */
  until(count: number, writer?: Did): Promise<readonly [sinceTheTapMs: number, pauseMs: number]>;
};

/**
 * Starts a gateway, and a browser in which a user signs up. `meet` creates the user's friends and returns them as contacts. Then the app is
 * closed, and `run` measures what happens when it is opened again.
 */
export async function withOfflineReader<T>(
  meet: (origin: string) => Promise<readonly Contact[]>,
  run: (reader: Reader) => Promise<T>,
): Promise<T> {
  await buildAll();
  const gateway = await startGateway({ host: '127.0.0.1', strangersPerAddress: 100 });
  const origin = `http://localhost:${gateway.port}`;
  // The friends run the app's code in this Node process. That code expects these global variables of a browser page.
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

/** Measures how long the app takes to show `count` messages that were written while it was closed. */
export const measureMorning = (count: number, write: (origin: string, reader: Did) => Promise<void>) =>
  withOfflineReader(
    async () => [],
    async ({ origin, did, wake, until }) => {
      await write(origin, did);
      await wake();
      return until(count);
    },
  );
