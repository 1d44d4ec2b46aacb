/** Tests the whole app in Firefox, with a friend in Chromium. */
import type { Page } from 'playwright';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { firefoxPath } from '../scripts/chromium.mjs';
import { openFirefox } from './firefox';
import {
  acceptFriend,
  askToBeFriend,
  attach,
  leaveThread,
  makeGroup,
  message,
  openThread,
  signOut,
  signUp,
  unlock,
  write,
} from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

const TEST_GROUP_NAME = 'Weekly';

describe.skipIf(!firefoxPath())('in Firefox', () => {
  let app: TestApp;
  let fox: Person;
  let cal: Person;
  /** Use `localhost`, because Firefox does not cache modules from a numeric address. */
  const address = () => `http://localhost:${app.gateway.port}`;

  beforeAll(async () => {
    // Let the gateway listen on all addresses. Otherwise Firefox's own remote control might use the same port on another address, and
    // answer there.
    app = await startTestApp({ host: '::' });
    const [context, friend] = await Promise.all([openFirefox(), app.newUser('cal_m')]);
    fox = { name: 'fox_f', context, page: await context.newPage() };
    cal = friend;
  });
  afterAll(async () => {
    await fox?.context.browser()?.close();
    await app?.stop();
  });

  async function say(from: Page, to: Page, text: string) {
    await write(from, text);
    await message(to, text).waitFor();
  }

  /** Records a voice note on one page, and plays it on the other. */
  async function speak(from: Page, to: Page) {
    const notes = to.getByRole('log').locator('audio');
    const before = await notes.count();
    await from.getByRole('button', { name: 'Hold to talk' }).hover();
    await from.mouse.down();
    const recording = from.getByText(/^Release to send/).locator('..');
    await recording.getByText(/^0:(0[1-9]|[1-5]\d)$/).waitFor();
    await from.mouse.up();
    await expect.poll(() => notes.count()).toBe(before + 1);
    await to.getByRole('button', { name: 'Play', exact: true }).last().click();
    const heard = () => notes.last().evaluate(({ played }: HTMLAudioElement) => played.length && played.end(0));
    await expect.poll(heard).toBeGreaterThan(0.5);
  }

  test('a new user adds a friend, and they exchange messages, photos and voice notes', async () => {
    await fox.page.goto(address());
    await signUp(fox.page, fox.name);
    await askToBeFriend(fox.page, cal.name);
    await acceptFriend(cal.page, fox.name);
    await openThread(fox.page, cal.name);

    const buffer = await cal.page.screenshot();
    for (const [from, to] of [
      [fox, cal],
      [cal, fox],
    ] as const) {
      await say(from.page, to.page, `hello ${to.name}`);
      await attach(from.page, 'Photos', { name: `${from.name}.png`, mimeType: 'image/png', buffer });
      await to.page.getByRole('img', { name: `${from.name}.jpg` }).waitFor();
      await speak(from.page, to.page);
    }
  });

  test('a group still works after a reload, in a second tab, and after signing out and in', async () => {
    const { page, context } = fox;
    await leaveThread(page);
    await leaveThread(cal.page);
    await makeGroup(page, TEST_GROUP_NAME, [cal.name]);
    await openThread(cal.page, TEST_GROUP_NAME);
    await say(cal.page, page, 'who is in?');

    await page.reload();
    await openThread(page, TEST_GROUP_NAME);
    await message(page, 'who is in?').waitFor();
    const second = await context.newPage();
    await second.goto(address());
    await openThread(second, TEST_GROUP_NAME);
    await say(second, cal.page, 'me');
    await message(page, 'me').waitFor();
    await say(cal.page, second, 'fine');
    await second.close();

    await leaveThread(page);
    await signOut(page);
    await unlock(page);
    await openThread(page, TEST_GROUP_NAME);
    await say(page, cal.page, 'back again');
    await say(cal.page, page, 'welcome');
  });

  test('two friends, one in Firefox and one in Chromium, see each other in a video call', async () => {
    await leaveThread(fox.page);
    await openThread(fox.page, cal.name);
    await fox.page.getByRole('button', { name: 'Video call' }).click();
    await cal.page.getByRole('button', { name: 'Accept' }).click();
    for (const { page } of [fox, cal]) {
      await page.getByText(/^00:\d\d$/).waitFor();
      await page.waitForFunction(
        () => document.querySelector<HTMLVideoElement>('.ms-call-remote-video')!.videoWidth > 0,
      );
    }
  });
});
