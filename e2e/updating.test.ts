/** Tests updating two gateways behind one address, one after the other, while people use the app. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContextOptions, Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { type Gateway, startGateway } from '../server/gateway';
import { defaultSettings } from '../server/settings';
import { freePort, startPostgres } from '../server/testing/postgres';
import { startBalancer } from './balancer';
import { sharedBrowser } from './browser';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';
import { nextBuild } from './nextBuild';
import { copyDevice, TEST_USERS_WHO_ARE_FRIENDS } from './people';
import { copyPeopleInto } from './peopleInPostgres';
import { comeBackLater, message, openThread, write } from './steps';

const buildOf = (page: Page) =>
  page.evaluate(() => document.querySelector<HTMLMetaElement>('meta[name=halvex-build]')!.content);

test('while two gateways are updated, people can load the page and write; they get the new build when both gateways have it', async ({
  skip,
}) => {
  const postgres = await startPostgres();
  if (!postgres && process.env.CI) throw new Error('PostgreSQL is missing');
  if (!postgres) return skip('PostgreSQL is not installed');
  onTestFinished(postgres.stop);
  await copyPeopleInto(postgres.url);
  const folder = mkdtempSync(join(tmpdir(), 'halvex-app-'));
  const appDirs = ['one', 'two'].map((name) => join(folder, name));
  const gateways: Gateway[] = [];
  async function start(i: number) {
    const port = gateways[i]?.port ?? (await freePort());
    gateways[i] = await startGateway({ databaseUrl: postgres!.url, host: '::1', appDir: appDirs[i], port });
  }
  async function update(i: number) {
    await gateways[i]!.stop();
    nextBuild(appDirs[i]!);
    await start(i);
  }
  for (const appDir of appDirs) cpSync(defaultSettings().appDir, appDir, { recursive: true });
  await Promise.all([0, 1].map(start));
  const balancer = await startBalancer(gateways.map(({ port }) => port));
  onTestFinished(async () => {
    await balancer.stop();
    for (const gateway of gateways) await gateway.stop();
    rmSync(folder, { recursive: true, force: true });
  });

  const browser = await sharedBrowser();
  async function open(options: BrowserContextOptions = {}, owner?: string): Promise<Page> {
    const context = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 }, ...options });
    context.setDefaultTimeout(PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS);
    const page = await context.newPage();
    if (owner) await copyDevice(page, owner, balancer.origin);
    // Wait only until the page begins to load, because a gateway that is just stopping may not send all of its files.
    await page.goto(balancer.origin, { waitUntil: 'commit' });
    return page;
  }
  /** Opens the app in a new browser without a service worker, and returns its build. */
  async function visit(): Promise<string> {
    const page = await open({ serviceWorkers: 'block' });
    await page.getByRole('button', { name: 'Create your identity' }).or(page.getByLabel('QuorID Username')).waitFor();
    const build = await buildOf(page);
    await page.context().close();
    return build;
  }
  const [ada, ben] = (await Promise.all(TEST_USERS_WHO_ARE_FRIENDS.map((name) => open({}, name)))) as [Page, Page];
  onTestFinished(() => ada.context().close());
  onTestFinished(() => ben.context().close());
  await openThread(ada, TEST_USERS_WHO_ARE_FRIENDS[1]);
  async function live(when: string) {
    await write(ada, when);
    await ben.reload({ waitUntil: 'commit' });
    await openThread(ben, TEST_USERS_WHO_ARE_FRIENDS[0]);
    await message(ben, when).waitFor();
  }

  const former = await buildOf(ada);
  await Promise.all([update(0), live('while the first one is updated'), visit()]);
  const [between] = await Promise.all([visit(), live('between the two')]);
  expect(between).toBe(former);
  await Promise.all([update(1), live('while the other one is updated'), visit()]);
  let next = former;
  while (next === former) next = await visit();

  await comeBackLater(ada);
  await ada.getByRole('button', { name: 'Update Now' }).click();
  await expect.poll(() => buildOf(ada).catch(() => former)).toBe(next);
  await openThread(ada, TEST_USERS_WHO_ARE_FRIENDS[1]);
  await write(ada, 'afterwards');
  await message(ben, 'afterwards').waitFor();
});
