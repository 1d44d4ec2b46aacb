/** The app as a part of the device: how it is held and what it may show, and how it gets newer. */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CDPSession } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { startGateway } from '../server/gateway';
import { defaultSettings } from '../server/settings';
import { peoplesGateway } from './people';
import { openThread } from './steps';
import { startTestApp } from './testApp';

function temporaryCopy(folder: string): string {
  const copy = mkdtempSync(join(tmpdir(), 'halvex-e2e-'));
  cpSync(folder, copy, { recursive: true });
  onTestFinished(() => rmSync(copy, { recursive: true, force: true }));
  return copy;
}

async function start(...options: Parameters<typeof startTestApp>) {
  const app = await startTestApp(...options);
  onTestFinished(() => app.stop());
  return app;
}

test('an update changes nothing where it cannot be fetched, and then brings the new build and the half sentence', async () => {
  const appDir = temporaryCopy(defaultSettings().appDir);
  const app = await start({ appDir });
  /** In one of the files that tell which build it is. */
  const makeNewer = (file: string) => {
    const path = join(appDir, file);
    const later = (_: string, name: string, time: string) => `${name}${Number(time) + 600_000}`;
    writeFileSync(path, readFileSync(path, 'utf8').replace(/(buildTime\D+)(\d+)/, later));
  };
  makeNewer('version.json');

  const { page } = await app.newUser('ada_l');
  const buildTime = () => page.evaluate(() => document.querySelector<HTMLMetaElement>('[name=halvex-build]')!.content);
  const before = await buildTime();
  await openThread(page, 'ben_k');
  const field = page.getByLabel('Message…');
  await field.fill('half a sen');
  const card = page.getByRole('dialog', { name: 'App Update Available' });
  const update = card.getByRole('button', { name: 'Update Now' });
  await update.waitFor();

  await app.gateway.stop();
  await update.click();
  await card.getByText('The update did not work').waitFor();
  expect(await field.inputValue()).toBe('half a sen');

  makeNewer('index.html');
  const { port } = app.gateway;
  const again = await startGateway({ host: '::1', port, appDir, copyOf: peoplesGateway });
  onTestFinished(() => again.stop());
  await update.click();
  await expect.poll(buildTime).not.toBe(before);
  await openThread(page, 'ben_k');
  expect(await field.inputValue()).toBe('half a sen');
});

test('only a phone that is held sideways is asked to be turned, not one whose keyboard is open', async () => {
  const app = await start();
  const { page, context } = await app.newUser('ada_l', { hasTouch: true, isMobile: true });
  const screen: CDPSession = await context.newCDPSession(page);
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

test('a protected page prints nothing, after a reload too, and chats keep the size that was chosen', async () => {
  const app = await start();
  const { page } = await app.newUser('ada_l');
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('switch', { name: 'Screen protection' }).click();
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
