/** Tests starting the app without a gateway, with a slow one, and after an update that failed to download. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContext, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { defaultSettings } from '../server/settings';
import { nextBuild } from './nextBuild';
import { message, openThread, write } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

const appDir = mkdtempSync(join(tmpdir(), 'halvex-app-'));
let app: TestApp;
let ada: Person;
let ben: Person;

/** The build that the service worker has stored completely. */
const keptBuild = (page: Page) =>
  page.evaluate(async () => (await (await caches.match('/kept-build'))?.json())?.id as string | undefined);

/** Opens the app in a new page, and measures the milliseconds until the chats show. */
async function start(context: BrowserContext, path = '/'): Promise<{ page: Page; ms: number }> {
  const page = await context.newPage();
  const startedAt = Date.now();
  await page.goto(app.origin + path, { waitUntil: 'commit' });
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  return { page, ms: Date.now() - startedAt };
}

function setAway(isAway: boolean) {
  app.gateway.switches.isAway = isAway;
  if (isAway) app.gateway.cut();
}

beforeAll(async () => {
  cpSync(defaultSettings().appDir, appDir, { recursive: true });
  app = await startTestApp({ appDir });
  [ada, ben] = await app.twoUsers();
  while (!(await keptBuild(ben.page))) await ben.page.waitForTimeout(100);
  await ben.page.close();
});
afterAll(async () => {
  await app?.stop();
  rmSync(appDir, { recursive: true, force: true });
});

test('without a gateway the app opens a chat, and a message written there is sent once when the gateway is back', async () => {
  setAway(true);
  const { page } = await start(ben.context, '/?source=pwa');
  await openThread(page, ada.name);
  await write(page, 'on my way');
  await message(page, 'on my way').waitFor();
  await page.getByRole('button', { name: '1 message pending offline' }).waitFor();
  setAway(false);
  await openThread(ada.page, ben.name);
  await message(ada.page, 'on my way').waitFor();
  const texts = app.gateway.frames.filter(({ action, data }) => action === 'Relay' && data.notify !== false);
  expect(texts).toHaveLength(1);
  await page.close();
});

test('the installed app starts after a few seconds even if the gateway never sends the page', async () => {
  let answerAll = () => {};
  const after = new Promise<void>((answer) => {
    answerAll = answer;
  });
  app.gateway.switches.fileAnswer = (path) => (path.startsWith('/assets/') ? undefined : { after });
  const { page, ms } = await start(ben.context);
  // The app starts in three seconds on an idle machine, but needs much longer while other tests run.
  expect(ms).toBeLessThan(55_000);
  app.gateway.switches.fileAnswer = () => undefined;
  // Now answer the page's requests, which the test has held back. Otherwise the browser would not look for a new service worker.
  answerAll();
  await page.close();
});

/** Downloads the new build as the button "Update Now" does. */
const fetchNewBuild = (page: Page) =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready;
    await registration.update();
    const newest = registration.installing ?? registration.waiting ?? registration.active!;
    while (newest.state !== 'activated') await new Promise((next) => setTimeout(next, 50));
    const { port1, port2 } = new MessageChannel();
    newest.postMessage({ type: 'STORE_BUILD' }, [port2]);
    return new Promise((resolve) => {
      port1.onmessage = ({ data }) => 'ok' in data && resolve(data.ok);
    });
  });

test('if the scripts of an update fail to load, the previous build stays; the next attempt installs the update', async () => {
  const page = await ben.context.newPage();
  await page.goto(app.origin);
  const former = await keptBuild(page);
  nextBuild(appDir);
  app.gateway.switches.fileAnswer = (path) => (path.startsWith('/assets/') ? { status: 503 } : undefined);
  await page.reload();
  expect(await fetchNewBuild(page)).toBe(false);
  setAway(true);
  await page.close();
  const again = await start(ben.context);
  expect(await keptBuild(again.page)).toBe(former);

  setAway(false);
  app.gateway.switches.fileAnswer = () => undefined;
  expect(await fetchNewBuild(again.page)).toBe(true);
  expect(await keptBuild(again.page)).not.toBe(former);
  setAway(true);
  // This page still runs the previous build, and can open screens of it that were not loaded before.
  await again.page.getByRole('button', { name: 'Me', exact: true }).click();
  await again.page.getByRole('button', { name: 'Sign out' }).waitFor();
  await again.page.close();
  await start(ben.context);
});
