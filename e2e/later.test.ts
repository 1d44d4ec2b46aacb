/** Tests scheduled messages, messages that wait for a connection, and that no trace is left of messages that have disappeared. */
import { expect, test } from 'vitest';
import { type AppInPage, appIn } from './appInPage';
import { findStoredText } from './findStoredText';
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

test('a scheduled message that was due while the device was offline arrives once, and the app lock covers the scheduling sheet', async () => {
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
    // Advance both the date and `performance.now`. If only the date changed, the app would suspect a wrongly set clock.
    for (const clock of [Date, performance]) {
      const now = clock.now.bind(clock);
      clock.now = () => now() + 1_801_000;
    }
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

test('waiting messages are counted and listed; after the user has cleared the list, they are only sent by a tap on "Resend"', async () => {
  const { page } = ada;
  const photo = await page.screenshot();
  // Wait until the gateway has confirmed earlier messages. Otherwise they would be counted as waiting.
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
  await expect.poll(() => resend.count()).toBe(4);
  await write(page, 'back again');
  await expect.poll(() => received('back again')).toBe(1);
  for (const text of texts) expect(await received(text)).toBe(0);
  expect(await ben.page.getByRole('img', { name: 'beach.jpg' }).count()).toBe(0);

  await resend.nth(1).click();
  await expect.poll(() => received('two')).toBe(1);
  await resend.last().click();
  await expect.poll(() => ben.page.getByRole('img', { name: 'beach.jpg' }).count()).toBe(1);
});

/** The names of all stored media files, in the browser's file system and in the database. */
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

test('a photo’s file is deleted from the reader’s device when the photo disappears or is unsent, or when the reader deletes the chat', async () => {
  const sendPhoto = async (name: string) => {
    await attach(ada.page, 'Photos', {
      name: `${name}.png`,
      mimeType: 'image/png',
      buffer: await ada.page.screenshot(),
    });
    await ben.page.getByRole('img', { name: `${name}.jpg` }).waitFor();
  };
  // One photo of the previous test is still stored.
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
  await expect.poll(() => state.evaluate(({ store }) => store.get().unreadByDid)).toEqual({});
  await expect.poll(() => ben.page.title()).not.toMatch(/\d/);

  await state.evaluate(
    ({ store, services }) => void services.conversationActions.clearChatLocal(store.get().contacts[0]!.did),
  );
  await ben.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => keptFiles(ben)).toEqual([]);
});

test('after messages were unsent or have disappeared, neither device has their text, not even in quotes', async () => {
  const word = 'zanzibar';
  const pages = async () => [await appIn(ada.page), await appIn(ben.page)] as const;
  const setTimer = async (seconds: number) =>
    (await appIn(ada.page)).evaluate(
      ({ store, services }, seconds) => services.peerSignals.sendExpireSetting(store.get().activeContactDid, seconds),
      seconds,
    );
  const startAgain = async (one: Person, friend: Person) => {
    await one.page.close();
    one.page = await one.context.newPage();
    await one.page.goto(app.origin);
    await openThread(one.page, friend.name);
  };
  /** Replies to a message. The reply quotes its text. */
  const answer = async (text: string) => {
    const [a, b] = await pages();
    const find = ({ store }: AppInPage, text: string) => {
      const { conversations, activeContactDid: did } = store.get();
      return conversations[did]?.find((one) => one.text.includes(text));
    };
    await expect.poll(() => b.evaluate(find, text)).toBeDefined();
    await b.evaluate(
      async ({ store, services }, { text, named }) => {
        const { conversations, activeContactDid: did } = store.get();
        const { id, claimedId = id, senderDid } = conversations[did]!.find((one) => one.text.includes(text))!;
        const reply = { id: claimedId, senderDid, senderName: 'Ada', text };
        await services.messageSender.send(did, { body: named, reply });
      },
      { text, named: `re ${text.length}` },
    );
    await expect.poll(() => a.evaluate(find, `re ${text.length}`)).toBeDefined();
  };
  const areEverywhere = async () => {
    for (const { page } of [ada, ben]) await expect.poll(() => findStoredText(page, word)).not.toEqual([]);
  };
  const areNowhere = async () => {
    for (const { page } of [ada, ben]) await expect.poll(() => findStoredText(page, word)).toEqual([]);
  };

  // Open the chat on Ben's page, which still shows the list of chats.
  await openThread(ben.page, ada.name);
  await setTimer(300);
  await write(ada.page, `${word} for a while`);
  await answer(`${word} for a while`);
  await areEverywhere();
  app.gateway.advance(600_000);
  await Promise.all([startAgain(ada, ben), startAgain(ben, ada)]);
  await setTimer(0);
  await areNowhere();

  await write(ada.page, `${word} text`);
  await answer(`${word} text`);
  const file = { name: `${word}.txt`, mimeType: 'text/plain', buffer: Buffer.from(word) };
  await attach(ada.page, 'Encrypted File', file);
  await answer(`${word}.txt`);
  const [a, b] = await pages();
  await a.evaluate(async ({ store, services }, word) => {
    const { conversations, activeContactDid: did } = store.get();
    const message = conversations[did]!.find(({ text }) => text.includes(`${word} text`))!;
    await services.messageActions.sendEdit(did, message.id, `${word} edited`);
    await services.momentsActions.publish({
      ...{ text: word, images: [], visibility: 'all', selectedDids: [], reminderDids: [] },
    });
  }, word);
  await expect.poll(() => b.evaluate(({ store }) => store.get().moments.posts.length)).toBe(1);
  await b.evaluate(
    ({ store, services }, word) => services.momentsActions.comment(store.get().moments.posts[0]!, word),
    word,
  );
  await expect.poll(() => a.evaluate(({ store }) => store.get().moments.posts[0]?.comments.length)).toBe(1);
  // The gateway has not seen this word in any message, post or comment. It can read the announcement that a group shows to its members, so
  // that is tested afterwards.
  expect(app.seenByGateway()).not.toContain(word);
  const group = await a.evaluate(async ({ store, services }, word) => {
    const { groupLogs, groupActions } = services;
    const { did } = store.get().contacts.find(({ isGroup }) => !isGroup)!;
    const { id } = await groupLogs.create('Club', [did]);
    await groupActions.handleUpdateGroupNotice(id, word);
    return id;
  }, word);
  const noticeOf = ({ store }: AppInPage, group: string) =>
    store.get().groups.find(({ id }) => id === group)?.notice?.text;
  await expect.poll(() => b.evaluate(noticeOf, group)).toBe(word);
  await areEverywhere();

  await a.evaluate(({ services }, group) => services.groupActions.handleUpdateGroupNotice(group, ''), group);
  await a.evaluate(async ({ store, services }, word) => {
    const { conversations, activeContactDid: did, moments } = store.get();
    for (const message of conversations[did]!)
      if (message.isSelf && message.text.includes(word)) await services.messageActions.sendRecall(did, message);
    services.momentsActions.deletePost(moments.posts[0]!);
  }, word);
  await areNowhere();

  // Deleting a message on one person's device does not delete it on the other person's.
  await write(ada.page, `${word} for ada`);
  await message(ben.page, `${word} for ada`).waitFor();
  await b.evaluate(({ store, services }) => {
    const { conversations, activeContactDid: did } = store.get();
    services.messageActions.batchDeleteMessages(did, [conversations[did]!.at(-1)!.id]);
  });
  await expect.poll(() => findStoredText(ben.page, word)).toEqual([]);
  expect(await findStoredText(ada.page, word)).not.toEqual([]);
});
