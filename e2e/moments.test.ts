/** Tests Moments: friends share posts and photos with exactly the people whom they choose. */
import type { Locator, Page } from 'playwright';
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { doubleClick, inMenuOf, leaveThread, reload, write } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();

const button = (page: Page | Locator, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const feed = (page: Page) => page.getByRole('dialog', { name: 'Moments', exact: true });
const composer = (page: Page) => page.getByRole('dialog', { name: 'New Moment' });
const card = (page: Page, text: string) => feed(page).getByRole('article').filter({ hasText: text });
const discoverTab = (page: Page) => page.getByRole('navigation').getByRole('button', { name: /Discover/ });

async function openFeed(page: Page) {
  await discoverTab(page).click();
  await page
    .getByRole('main')
    .getByRole('button', { name: /^Moments/ })
    .click();
  await feed(page).waitFor();
}

/** Creates pictures as large as photos of a phone, each in one colour. */
const photos = (page: Page, colours: readonly string[]) =>
  page.evaluate(async (colours) => {
    const draw = async (colour: string) => {
      const canvas = new OffscreenCanvas(1_600, 1_200);
      const pen = canvas.getContext('2d')!;
      pen.fillStyle = colour;
      pen.fillRect(0, 0, 1_600, 1_200);
      const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer());
      return [...bytes];
    };
    return Promise.all(colours.map(draw));
  }, colours);

async function addPhotos(page: Page, colours: readonly string[]) {
  const files = (await photos(page, colours)).map((bytes, i) => ({
    name: `${colours[i]}.jpg`,
    mimeType: 'image/jpeg',
    buffer: Buffer.from(bytes),
  }));
  const chooser = page.waitForEvent('filechooser');
  await composer(page)
    .getByRole('button', { name: /^Add photos/ })
    .click();
  await (await chooser).setFiles(files);
  await composer(page)
    .getByRole('button', { name: `Add photos, ${files.length}/9` })
    .waitFor();
}

test('a post for one friend reaches only that friend; if the gateway refuses a photo, nothing is lost, and the next attempt works', async () => {
  const { page } = ada;
  await openFeed(page);
  await button(feed(page), 'Post Moment').first().click();
  await composer(page).getByPlaceholder('Share a moment').fill('Lake day');
  await addPhotos(page, ['red', 'green', 'blue']);
  await composer(page)
    .getByRole('button', { name: /^Who can view/ })
    .click();
  await composer(page).getByRole('button', { name: 'Selected', exact: true }).click();
  await composer(page).getByRole('checkbox', { name: ben.name }).click();
  await composer(page)
    .getByRole('button', { name: /^Mention/ })
    .click();
  await composer(page).getByRole('checkbox', { name: ben.name }).click();

  const me = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);
  const relayed = () => app.gateway.frames.filter(({ did, action }) => did === me && action.startsWith('Relay')).length;
  const before = relayed();
  app.gateway.switches.blobAnswers = [
    {},
    { instead: { event: 'BLOB_REJECTED', reason: 'the gateway has no room left' } },
  ];
  await button(composer(page), 'Post').click();
  await composer(page).getByRole('alert').waitFor();
  expect(await composer(page).getByPlaceholder('Share a moment').inputValue()).toBe('Lake day');
  await composer(page).getByRole('button', { name: 'Add photos, 3/9' }).waitFor();
  await composer(page)
    .getByRole('button', { name: /Selected \(1\)/ })
    .waitFor();
  expect(relayed()).toBe(before);
  await button(composer(page), 'Post').click();
  await composer(page).waitFor({ state: 'detached' });
  await card(page, 'Lake day').waitFor();
  // While the feed is open, the next post starts with the audience of the last one.
  await button(feed(page), 'Post Moment').first().click();
  await button(composer(page), /^Who can view.*Selected \(1\)/).waitFor();
  expect(await composer(page).getByPlaceholder('Share a moment').inputValue()).toBe('');
  await button(composer(page), 'Cancel').click();
  await composer(page).waitFor({ state: 'detached' });

  await ben.page
    .getByRole('navigation')
    .getByRole('button', { name: /1 unread.*Discover/ })
    .waitFor();
  await openFeed(ben.page);
  await button(feed(ben.page), /^Notifications/).click();
  await ben.page.getByRole('dialog', { name: 'Moments Interactions' }).getByText('@ Mentioned you').waitFor();
  await ben.page.keyboard.press('Escape');
  const green = button(card(ben.page, 'Lake day'), 'green.jpg');
  // Wait for the photo, because it can only be opened when it has loaded.
  await green.locator('img').waitFor();
  await green.click();
  const gallery = ben.page.getByRole('dialog', { name: 'Photo gallery' });
  await gallery.getByText('2 / 3').waitFor();
  await ben.page.keyboard.press('ArrowRight');
  await gallery.getByRole('img', { name: 'blue.jpg' }).waitFor();
  await ben.page.keyboard.press('Escape');
  await gallery.waitFor({ state: 'detached' });

  // The browser's Back button first closes the comment field, then the friend's album, and not yet the feed.
  const album = feed(ben.page).getByRole('heading', { name: ada.name });
  const field = ben.page.getByPlaceholder('Write a comment');
  await button(card(ben.page, 'Lake day'), ada.name).click();
  await button(card(ben.page, 'Lake day'), 'Actions').click();
  await button(card(ben.page, 'Lake day'), 'Comment').click();
  await field.waitFor();
  await ben.page.goBack();
  await field.waitFor({ state: 'detached' });
  await album.waitFor();
  await ben.page.goBack();
  await album.waitFor({ state: 'detached' });
  expect(await card(ben.page, 'Lake day').count()).toBe(1);
  expect(app.seenByGateway()).not.toContain('Lake day');
});

test('if a user deletes a post and writes a comment offline, friends see both changes after the next start of the app', async () => {
  await (await appIn(ben.page)).evaluate(({ services }) =>
    services.momentsActions.publish({
      ...{ text: 'Dinner?', images: [], visibility: 'all', selectedDids: [], reminderDids: [] },
    }),
  );
  await card(ada.page, 'Dinner?').waitFor();
  app.gateway.switches.refuseConnections = true;
  app.gateway.cut();

  // The second half of a double click must not confirm the deletion.
  await doubleClick(card(ada.page, 'Lake day').getByRole('button', { name: 'Delete' }));
  await card(ada.page, 'Lake day').getByRole('button', { name: 'Confirm' }).click();
  await card(ada.page, 'Lake day').waitFor({ state: 'detached' });
  await card(ada.page, 'Dinner?').getByRole('button', { name: 'Actions' }).click();
  await card(ada.page, 'Dinner?').getByRole('button', { name: 'Comment' }).click();
  await ada.page.getByPlaceholder('Write a comment').fill('See you at 6');
  await ada.page.keyboard.press('Enter');
  await card(ada.page, 'See you at 6').waitFor();
  // Tapping one's own comment asks whether to delete it.
  await card(ada.page, 'Dinner?').getByRole('button', { name: 'See you at 6' }).click();
  await card(ada.page, 'Dinner?').getByRole('button', { name: 'Cancel' }).click();
  const waiting = () =>
    ada.page.evaluate(async () => {
      const opening = indexedDB.open('halvex-app-v1');
      await new Promise((done) => opening.addEventListener('success', done));
      const get = opening.result.transaction('kv').objectStore('kv').get('halvex_moments_outbox_v1');
      await new Promise((done) => get.addEventListener('success', done));
      opening.result.close();
      return Object.keys(get.result ?? {}).length;
    });
  await expect.poll(waiting).toBe(2);
  await ada.page.close();

  // Ben is looking at a photo of the deleted post. It must close when the deletion arrives.
  const photo = ben.page.getByRole('dialog', { name: 'Photo gallery' });
  await button(card(ben.page, 'Lake day'), 'green.jpg').click();
  await photo.waitFor();
  app.gateway.switches.refuseConnections = false;
  ada.page = await ada.context.newPage();
  await ada.page.goto(app.origin);
  await photo.waitFor({ state: 'detached' });
  await card(ben.page, 'Lake day').waitFor({ state: 'detached' });
  await card(ben.page, 'Dinner?').getByRole('button', { name: 'See you at 6' }).waitFor();
  expect(await card(ben.page, 'Dinner?').getByText('See you at 6').count()).toBe(1);
  await expect.poll(waiting).toBe(0);

  await (await appIn(ada.page)).evaluate(({ store }) =>
    store.set('openSheets', [{ id: 1, name: 'moments', about: {} }]),
  );
  const comment = button(card(ada.page, 'Dinner?'), /See you at 6/);
  const confirm = button(card(ada.page, 'Dinner?'), 'Confirm deletion');
  await comment.click();
  await confirm.waitFor();
  await ada.page.keyboard.press('Escape');
  await confirm.waitFor({ state: 'detached' });
  await comment.click();
  await confirm.click();
  await card(ben.page, 'Dinner?').getByText('See you at 6').waitFor({ state: 'detached' });
  await (await appIn(ada.page)).evaluate(({ store }) => store.set('openSheets', []));
});

test("the user's own notes in a channel show in all tabs and never reach the gateway, and a deleted channel does not come back", async () => {
  const page = await ada.context.newPage();
  await page.goto(app.origin);
  const first = (at: Page) => at.getByRole('main').getByRole('listitem').first();
  await button(page, 'Create Broadcast Channel').click();
  const dialog = page.getByRole('dialog', { name: 'Create Broadcast Channel' });
  await dialog.getByRole('radio', { name: '🚀' }).click();
  await dialog.getByLabel('Name').fill('Daily notes');
  await dialog.getByRole('button', { name: 'OK' }).click();
  await page
    .getByRole('main')
    .getByText(/Broadcast channel · subscribers: 1/)
    .waitFor();
  // A channel is for the user's own notes. While it is empty, it shows where they are stored, instead of the greeting of other empty chats.
  await page
    .getByRole('main')
    .getByText(/^For now a channel stays on this device/)
    .waitFor();
  await write(page, 'one');
  const statuses = async () =>
    (await appIn(page)).evaluate(({ store }) =>
      (store.get().conversations[store.get().activeContactDid] ?? []).map(({ status }) => status),
    );
  await expect.poll(statuses).toEqual(['sent']);

  await ada.page.getByRole('navigation').getByRole('button', { name: /Chats/ }).click();
  await expect.poll(() => first(ada.page).innerText()).toMatch(/🚀[\s\S]*Daily notes[\s\S]*one/);
  await leaveThread(page);
  await reload(page);
  await expect.poll(() => first(page).innerText()).toMatch(/🚀[\s\S]*Daily notes/);
  await inMenuOf(page, 'Daily notes', 'Delete');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  const rows = (at: Page) => at.getByRole('listitem').filter({ hasText: 'Daily notes' });
  for (const tab of [page, ada.page]) await rows(tab).waitFor({ state: 'detached' });
  await reload(page);
  await first(page).waitFor();
  expect(await rows(page).count()).toBe(0);
  expect(app.seenByGateway()).not.toContain('did:quor:channel');
});
