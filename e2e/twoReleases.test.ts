/** Tests this release together with an artificial next one, while page and gateway are updated at different times. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContextOptions, Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { replaceBuild } from '../scripts/build.mjs';
import { startGateway } from '../server/gateway';
import { defaultSettings } from '../server/settings';
import { freePort } from '../server/testing/postgres';
import { appIn } from './appInPage';
import { sharedBrowser } from './browser';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';
import { buildNextRelease } from './nextRelease';
import { copyDevice, peopleGatewayFolder, TEST_USERS_WHO_ARE_FRIENDS } from './people';
import { comeBackLater, leaveThread, makeGroup, message, openThread, write } from './steps';

const buildOf = (page: Page) =>
  page.evaluate(() => document.querySelector<HTMLMetaElement>('meta[name=halvex-build]')?.content);

/**
 * The values that the app in this page has for the new fields of the next release: the topic of the group, and how often the friend has
 * waved.
 */
const newsIn = async (page: Page) =>
  (await appIn(page)).evaluate(({ store }) => {
    const group = store.get().groups.find(({ name }) => name === 'Lab');
    const friend = store.get().contacts.find(({ isGroup }) => !isGroup);
    return { ...(group as { topic?: string }), ...(friend as { waves?: number }) };
  });

/** Changes the group's topic, which only the next release can do. */
const changeTopic = async (page: Page, text: string) =>
  (await appIn(page)).evaluate(
    ({ store, services }, text) =>
      services.groupLogs.change(store.get().groups[0]!.id, { kind: 'topic', text } as never),
    text,
  );
/** Creates a group, changes its topic, and only then adds the friend. */
const makeChangedGroup = async (page: Page, name: string) =>
  (await appIn(page)).evaluate(async ({ store, services }, name) => {
    await services.groupActions.handleCreateGroup(name, []);
    const { id } = store.get().groups.find((group) => group.name === name)!;
    await services.groupLogs.change(id, { kind: 'topic', text: 'Cake' } as never);
    await services.groupActions.handleAddMembers(id, [store.get().contacts.find(({ isGroup }) => !isGroup)!.did]);
  }, name);
const wave = async (page: Page) =>
  (await appIn(page)).evaluate(async ({ store, services }) => {
    const friend = store.get().contacts.find(({ isGroup }) => !isGroup)!;
    await services.sendControl(friend.did, '__hv:ctrl:v1:{"k":"wave"}');
  });

test('pages and gateways of two releases work together during an update, and after the page is downgraded', async () => {
  const next = await buildNextRelease();
  const folder = mkdtempSync(join(tmpdir(), 'halvex-releases-'));
  const [appDir, dataDir] = [join(folder, 'app'), join(folder, 'data')];
  cpSync(defaultSettings().appDir, appDir, { recursive: true });
  cpSync(peopleGatewayFolder, dataDir, { recursive: true });
  const port = await freePort();
  let gateway = await startGateway({ host: '::1', dataDir, appDir, port });
  onTestFinished(async () => {
    await gateway.stop();
    rmSync(folder, { recursive: true, force: true });
  });
  const origin = `http://[::1]:${port}`;
  function publish(build: string) {
    cpSync(build, `${appDir}.next`, { recursive: true, filter: (path) => !path.endsWith('.former') });
    replaceBuild(appDir, `${appDir}.next`);
  }

  const browser = await sharedBrowser();
  async function open(name: string, options: BrowserContextOptions = {}): Promise<Page> {
    const context = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 }, ...options });
    onTestFinished(() => context.close());
    context.setDefaultTimeout(PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS);
    const page = await context.newPage();
    await copyDevice(page, name, origin);
    await page.goto(origin);
    return page;
  }
  const [adaName, benName] = TEST_USERS_WHO_ARE_FRIENDS;
  // Ben has no service worker, so he always gets the build that the gateway serves.
  const [ada, ben] = await Promise.all([open(adaName), open(benName, { serviceWorkers: 'block' })]);
  const other = await ada.context().newPage();
  await other.goto(origin);
  await makeGroup(ada, 'Lab', [benName]);
  await write(ada, 'founded');
  await openThread(ben, 'Lab');
  await message(ben, 'founded').waitFor();

  // Update the page before the gateway. Ada loads the next release in one tab, and the other tab follows.
  const former = await buildOf(ada);
  publish(next.appDir);
  await comeBackLater(ada);
  await ada.getByRole('button', { name: 'Update Now' }).click();
  for (const page of [ada, other]) await expect.poll(() => buildOf(page).catch(() => former)).not.toBe(former);
  await openThread(ada, 'Lab');
  await write(ada, 'by the next release');
  await message(ben, 'by the next release').waitFor();
  // The gateway was not updated yet, so it does not understand the new kind of group change. This change has to wait without blocking other
  // messages.
  await changeTopic(ada, 'Tea');
  await wave(ada);
  await write(ben, 'by this release');
  await message(ada, 'by this release').waitFor();

  await gateway.stop();
  gateway = await next.startGateway({ host: '::1', dataDir, appDir, port });
  await ben.getByText('Halvex needs an update for this group').waitFor();
  await ben.getByText('Update Halvex to write in this group').waitFor();
  await write(ada, 'behind the topic');
  await message(ben, 'behind the topic').waitFor();
  await leaveThread(ben);
  await openThread(ben, adaName);
  await write(ben, 'What is that?');
  await leaveThread(ada);
  await openThread(ada, benName);
  await message(ada, 'What is that?').waitFor();

  // This group got a topic before Ben joined. Ben's release does not know topics, so it stops reading the group's log there, and does not
  // learn that he is a member.
  await leaveThread(ada);
  await makeChangedGroup(ada, 'Den');
  await write(ada, 'Welcome');
  await leaveThread(ben);
  await openThread(ben, 'Den');
  await ben.getByText('Update Halvex to write in this group').waitFor();
  await leaveThread(ada);
  await openThread(ada, benName);

  // Reload Ben's page, which updates it to the next release.
  await ben.reload();
  await expect.poll(() => newsIn(ben)).toMatchObject({ topic: 'Tea' });
  await wave(ada);
  await expect.poll(() => newsIn(ben)).toMatchObject({ topic: 'Tea', waves: 1 });
  await openThread(ben, 'Den');
  await message(ben, 'Welcome').waitFor();
  await leaveThread(ben);
  await openThread(ben, 'Lab');
  await write(ben, 'I see');

  // Go back to the older release of the page. It must keep the data of the newer release, although it does not know these fields.
  publish(defaultSettings().appDir);
  await ben.reload();
  await openThread(ben, 'Lab');
  await ben.getByText('Update Halvex to write in this group').waitFor();
  await leaveThread(ben);
  await openThread(ben, adaName);
  await write(ben, 'back again');
  await message(ada, 'back again').waitFor();
  publish(next.appDir);
  await ben.reload();
  await expect.poll(() => newsIn(ben)).toMatchObject({ topic: 'Tea', waves: 1 });
  await openThread(ben, 'Lab');
  for (const text of ['founded', 'by the next release', 'by this release', 'behind the topic', 'I see'])
    await message(ben, text).waitFor();
});
