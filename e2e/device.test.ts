/** Tests updates, screen orientation, and the protection against printing. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { defaultSettings } from '../server/settings';
import { nextBuild } from './nextBuild';
import { comeBackLater, openSettings, openThread } from './steps';
import { startTestApp, type TestApp } from './testApp';

const appDir = mkdtempSync(join(tmpdir(), 'halvex-app-'));
let app: TestApp;

beforeAll(async () => {
  cpSync(defaultSettings().appDir, appDir, { recursive: true });
  app = await startTestApp({ appDir });
});
afterAll(async () => {
  await app?.stop();
  rmSync(appDir, { recursive: true, force: true });
});

test('the app asks the user to turn a phone that is held sideways, but not when only the keyboard makes the screen wide', async () => {
  const { page, context } = await app.newUser('ada_l', { hasTouch: true, isMobile: true });
  const screen = await context.newCDPSession(page);
  const hold = (width: number, height: number, type: 'portraitPrimary' | 'landscapePrimary') =>
    screen.send('Emulation.setDeviceMetricsOverride', {
      ...{ width, height, deviceScaleFactor: 1, mobile: true },
      screenOrientation: { type, angle: type === 'portraitPrimary' ? 0 : 90 },
    });
  await hold(360, 640, 'portraitPrimary');
  await page.reload();
  await openThread(page, 'ben_k');
  const request = page.getByRole('dialog', { name: 'Use portrait mode' });

  await hold(360, 300, 'portraitPrimary');
  const field = page.getByLabel('Message…');
  await field.tap();
  await field.fill('it fits');
  expect(await request.count()).toBe(0);
  await hold(640, 360, 'landscapePrimary');
  await request.waitFor();
  await hold(360, 640, 'portraitPrimary');
  await request.waitFor({ state: 'detached' });
});

test('with screen protection on, printed pages are empty; chats keep the chosen text size after a reload', async () => {
  const { page } = await app.newUser('ada_l');
  await openSettings(page, 'Diagnostics');
  await page.getByRole('switch', { name: 'Screen protection' }).click();
  await openSettings(page, 'Chat text size');
  await page.getByRole('radio', { name: 'L', exact: true }).click();
  for (const when of ['at once', 'after a reload']) {
    await page.emulateMedia({ media: 'print' });
    expect(await page.locator('#root').isVisible(), when).toBe(false);
    await page.emulateMedia({ media: 'screen' });
    await page.reload();
    await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  }
  await openThread(page, 'ben_k');
  expect(await page.getByLabel('Message…').evaluate((field) => getComputedStyle(field).fontSize)).toBe('17px');
});

test('the app offers an update when it is fully downloaded; the updated app works without the gateway, and keeps an unfinished message', async () => {
  const { page } = await app.newUser('ada_l');
  const buildHere = () =>
    page.evaluate(() => JSON.parse(document.querySelector<HTMLMetaElement>('meta[name=halvex-build]')!.content).build);
  const keptBuild = () => page.evaluate(async () => (await (await caches.match('/kept-build'))?.json())?.id);
  const former = await buildHere();
  await expect.poll(keptBuild).toBe(former);
  await openThread(page, 'ben_k');
  const field = page.getByLabel('Message…');
  await field.fill('half a sen');

  nextBuild(appDir);
  await comeBackLater(page);
  const update = page.getByRole('dialog', { name: 'App Update Available' }).getByRole('button', { name: 'Update Now' });
  await update.waitFor();
  const next = await keptBuild();
  expect(next).not.toBe(former);

  app.gateway.switches.isAway = true;
  app.gateway.cut();
  await update.click();
  await expect.poll(() => buildHere().catch(() => former)).toBe(next);
  await openThread(page, 'ben_k');
  expect(await field.inputValue()).toBe('half a sen');
  app.gateway.switches.isAway = false;
});
