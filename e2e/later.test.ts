/** Messages that leave later, or not at all, and what is left of those that have disappeared. */
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { attach, leaveThread, message, openThread, write } from './steps';
import { type Person, startAppForFile } from './testApp';

const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();
await openThread(ada.page, ben.name);
await openThread(ben.page, ada.name);

function goOffline() {
  app.gateway.switches.refuseConnections = true;
  app.gateway.cut();
}
const goOnline = () => {
  app.gateway.switches.refuseConnections = false;
};
const button = ({ page }: Person, name: string) => page.getByRole('button', { name, exact: true });
const noSheet = ({ page }: Person) => page.getByRole('dialog').waitFor({ state: 'detached' });
const received = (text: string) => message(ben.page, text).count();

test('a text that fell due without a gateway arrives once, and the lock covers the sheet in which it was timed', async () => {
  const { page } = ada;
  await page.getByLabel('Message…').fill('Happy birthday!');
  await button(ada, 'Send').click({ button: 'right' });
  const sheet = page.getByRole('dialog', { name: 'Schedule Send' });
  const confirm = sheet.getByRole('button', { name: 'Schedule' });
  await confirm.waitFor();
  const handle = await appIn(page);
  const isOnTop = () =>
    confirm.evaluate((element) => {
      const { x, y } = element.getBoundingClientRect();
      return element.contains(document.elementFromPoint(x + 20, y + 20));
    });
  await expect.poll(isOnTop).toBe(true);
  await handle.evaluate(({ store }) => store.set('appLocked', true));
  await expect.poll(isOnTop).toBe(false);
  await handle.evaluate(({ store }) => store.set('appLocked', false));
  await confirm.click();
  await noSheet(ada);
  await page.getByRole('button', { name: /^Scheduled messages: 1/ }).waitFor();
  expect(await page.getByLabel('Message…').inputValue()).toBe('');

  goOffline();
  await page.evaluate(() => {
    const now = Date.now.bind(Date);
    Date.now = () => now() + 1_801_000;
    dispatchEvent(new Event('focus'));
  });
  await message(page, 'Happy birthday!').waitFor();
  await page.reload();
  goOnline();
  await expect.poll(() => received('Happy birthday!')).toBe(1);
  await openThread(page, ben.name);
  await write(page, 'after it');
  await expect.poll(() => received('after it')).toBe(1);
  expect(await received('Happy birthday!')).toBe(1);
});

test('what waits is counted, listed and cleared; nothing of it leaves unless its writer sends it again', async () => {
  const { page } = ada;
  const photo = await page.screenshot();
  // What its reader has may still wait for the gateway's word, and would be counted.
  const handle = await appIn(page);
  const isSending = () =>
    handle.evaluate(({ store }) => {
      const messages = Object.values(store.get().conversations).flat();
      return messages.some(({ isSelf, status }) => isSelf && status === 'sending');
    });
  await expect.poll(isSending).toBe(false);
  goOffline();
  await page
    .getByRole('main')
    .getByText(/Reconnecting…/)
    .waitFor();
  const texts = ['one', 'two', 'three'];
  for (const text of texts) await write(page, text);
  await attach(page, 'Photos', { name: 'beach.png', mimeType: 'image/png', buffer: photo });
  await leaveThread(page);
  await button(ada, '4 messages pending offline').click();
  const outbox = page.getByRole('dialog', { name: /^Outbox/ });
  await outbox.getByRole('listitem').filter({ hasText: 'two' }).getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => outbox.getByRole('listitem').count()).toBe(3);
  await outbox.getByRole('button', { name: 'Clear All' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await outbox.getByText('Outbox is empty').waitFor();
  await outbox.getByRole('button', { name: 'Close' }).click();
  await noSheet(ada);

  goOnline();
  await openThread(page, ben.name);
  const resend = page.getByRole('log').getByRole('button', { name: 'Resend' });
  expect(await resend.count()).toBe(4);
  await write(page, 'back again');
  await expect.poll(() => received('back again')).toBe(1);
  for (const text of texts) expect(await received(text)).toBe(0);
  expect(await ben.page.getByRole('img', { name: 'beach.jpg' }).count()).toBe(0);

  await resend.nth(1).click();
  await expect.poll(() => received('two')).toBe(1);
  await resend.last().click();
  await expect.poll(() => ben.page.getByRole('img', { name: 'beach.jpg' }).count()).toBe(1);
});

/** The names of all files that are kept: in the private file store, and as records. */
const keptFiles = ({ page }: Person) =>
  page.evaluate(async () => {
    const names: string[] = [];
    const root = await navigator.storage.getDirectory();
    const cache = await root.getDirectoryHandle('media-cache', { create: true });
    for await (const name of (cache as unknown as { keys(): AsyncIterable<string> }).keys()) names.push(name);
    const opening = indexedDB.open('halvex-app-v1');
    await new Promise((done) => opening.addEventListener('success', done));
    const keys = opening.result.transaction('kv').objectStore('kv').getAllKeys();
    await new Promise((done) => keys.addEventListener('success', done));
    opening.result.close();
    return [...names, ...keys.result.map(String).filter((key) => /^halvex_media_(cache|outbox)_v1:/.test(key))];
  });

test('nothing is left of a photo that disappeared while the app was closed, was unsent, or went with its conversation', async () => {
  const sendPhoto = async (name: string) => {
    await attach(ada.page, 'Photos', {
      name: `${name}.png`,
      mimeType: 'image/png',
      buffer: await ada.page.screenshot(),
    });
    await ben.page.getByRole('img', { name: `${name}.jpg` }).waitFor();
  };
  // The one of the test before this.
  await expect.poll(async () => (await keptFiles(ben)).length).toBe(1);

  await sendPhoto('unsent');
  await expect.poll(async () => (await keptFiles(ben)).length).toBe(2);
  await (await appIn(ada.page)).evaluate(({ store, services }) => {
    const { conversations, activeContactDid: did } = store.get();
    return services.messageActions.sendRecall(did, conversations[did]!.at(-1)!);
  });
  await expect.poll(async () => (await keptFiles(ben)).length).toBe(1);

  await (await appIn(ada.page)).evaluate(({ store, services }) =>
    services.peerSignals.sendExpireSetting(store.get().activeContactDid, 300),
  );
  await sendPhoto('brief');
  await expect.poll(async () => (await keptFiles(ben)).length).toBe(2);
  await leaveThread(ben.page);
  await write(ada.page, 'nobody reads this');
  await ben.page.getByRole('main').getByText('nobody reads this').waitFor();
  await ben.page.close();
  const tenMinutes = 600_000;
  app.gateway.advance(tenMinutes);
  ben.page = await ben.context.newPage();
  await ben.page.goto(app.origin);
  await ben.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await expect.poll(async () => (await keptFiles(ben)).length).toBe(1);
  const state = await appIn(ben.page);
  expect(await state.evaluate(({ store }) => store.get().unreadByDid)).toEqual({});
  expect(await ben.page.title()).not.toMatch(/\d/);

  await state.evaluate(
    ({ store, services }) => void services.conversationActions.clearChatLocal(store.get().contacts[0]!.did),
  );
  await ben.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => keptFiles(ben)).toEqual([]);
});
