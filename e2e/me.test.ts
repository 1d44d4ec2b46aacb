/** Tests the Me tab: profile, settings, clearing data, changing the gateway, and signing out. */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { startGateway } from '../server/gateway';
import { accessFaults, lookForFaults } from './accessFaults';
import { appIn } from './appInPage';
import { findStoredText } from './findStoredText';
import { attach, leaveThread, message, openSettings, openThread, reload, signOut, unlock, write } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

/**
 * Runs each test against an app and gateway of its own, held in `app`, which the hooks start and
 * stop and `secondTab` reads. The tests act through the visible interface, and look into the
 * store, the browser's storage or the gateway's frames where the screen cannot prove the result.
 * Many of them reload a page or open a second tab, because a change that exists only in one page's
 * memory would otherwise pass for a stored one.
 */
let app: TestApp;
// A new gateway for each test, because several tests start with the same users.
beforeEach(async () => {
  app = await startTestApp();
});
// The optional call covers a start that failed before `app` was ever set.
afterEach(() => app?.stop());

/**
 * Picks the tab by its position instead of its label, so that it also works while the interface is
 * in Chinese.
 */
const openMe = (page: Page) => page.getByRole('navigation').getByRole('button').last().click();
const bodies = (page: Page) => page.locator('[data-settings-section]');
const chats = (page: Page) => page.getByRole('main').getByRole('listitem');
const status = async (page: Page) => (await appIn(page)).evaluate(({ store }) => store.get().gatewayStatus);

/**
 * The new page belongs to the same browser context, so it shares the person's local storage and
 * databases, but has a session storage of its own.
 */
async function secondTab({ context }: Person): Promise<Page> {
  const page = await context.newPage();
  await page.goto(app.origin);
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  return page;
}

/** Gives the page a picture, either dropped onto the profile or pasted. */
const give = (page: Page, how: 'drop' | 'paste', type = 'image/png') =>
  page.evaluate(
    async ([how, type]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 300 });
      const pen = canvas.getContext('2d')!;
      pen.fillStyle = 'blue';
      pen.fillRect(0, 0, 300, 300);
      const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done));
      const data = new DataTransfer();
      // Only the declared type follows the parameter. The bytes are a PNG in every case, so
      // 'application/pdf' tests the check of the type, not a broken picture.
      data.items.add(new File([picture!], 'me', { type }));
      // `dispatchEvent` returns false if a handler called `preventDefault` on a cancelable event.
      // The callers use this: false means that the app took the picture, true that it ignored it.
      const common = { bubbles: true, cancelable: true };
      if (how === 'paste')
        return document.body.dispatchEvent(new ClipboardEvent('paste', { ...common, clipboardData: data }));
      const hero = document.querySelector('[role=main] button strong');
      return hero!.dispatchEvent(new DragEvent('drop', { ...common, dataTransfer: data }));
    },
    [how, type],
  );

test('in the Me tab only one section is open at a time, and all sections are accessible on phones and desktops, in both languages and themes', async () => {
  const { page } = await app.newUser('cal_m', { serviceWorkers: 'block' });
  await lookForFaults(page);
  // Four looks stand for all eight combinations: each pair of width and language, width and theme,
  // and language and theme occurs once.
  const looks = [
    [390, 'en', 'dark'],
    [1_280, 'en', 'light'],
    [390, 'zh', 'light'],
    [1_280, 'zh', 'dark'],
  ] as const;
  for (const [width, locale, theme] of looks) {
    const look = `${width} px, ${locale}, ${theme}`;
    await page.setViewportSize({ width, height: 800 });
    await page.evaluate(
      ([locale, theme]) => {
        // The values are written to storage directly, and take effect with the reload that
        // follows.
        localStorage.setItem('halvex_locale_v1', locale);
        localStorage.setItem('hv_theme_mode', theme);
      },
      [locale, theme] as const,
    );
    await page.reload();
    await openMe(page);
    const rows = page.locator('button[aria-expanded]').filter({ has: page.locator('svg.lucide-chevron-right') });
    await rows.first().waitFor();
    const count = await rows.count();
    // Guards the loop below, which would pass without checking anything if the locator found no
    // rows.
    expect(count).toBeGreaterThan(10);
    for (let i = 0; i < count; i++) {
      await rows.nth(i).click();
      const name = await rows.nth(i).innerText();
      // Two rows may be expanded together, but only one section body may exist. The row's text is
      // passed along as the message for a failure.
      expect(await rows.and(page.locator('[aria-expanded=true]')).count(), name).toBeLessThanOrEqual(2);
      expect(await bodies(page).count(), name).toBeLessThanOrEqual(1);
      expect(await accessFaults(page), `${look}: ${name}`).toEqual([]);
      const text = await page
        .getByRole(width < 900 ? 'main' : 'region')
        .first()
        .innerText();
      // Removes the words with which the language setting names itself in Chinese, because they
      // are right in the English interface too. Any other Han character is a text that was not
      // translated.
      if (locale === 'en') expect(text.replaceAll(/语言|中文/g, ''), name).not.toMatch(/\p{Script=Han}/u);
    }
    // The loop left the last row open, so this click closes it. It is then opened again to show
    // that a second press on the Me tab closes it as well.
    await rows.last().click();
    expect(await bodies(page).count()).toBe(0);
    await rows.last().click();
    await openMe(page);
    expect(await bodies(page).count()).toBe(0);
  }

  // Check that the Tab key reaches every button.
  await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
  // The last look was 1,280 pixels wide, so the settings are in a region. The eight extra presses
  // leave room for focusable elements outside it.
  const missed = await page.getByRole('region').first().getByRole('button').count();
  const reached = new Set<string>();
  for (let i = 0; i < missed + 8; i++) {
    await page.keyboard.press('Tab');
    const name = await page.evaluate(() => {
      const active = document.activeElement;
      return active?.closest('[role=region]') ? active.textContent : null;
    });
    // Focus outside the region gives null and is skipped. The set counts texts, so the final
    // comparison needs each button to have a text of its own.
    if (name) reached.add(name);
  }
  expect(reached.size).toBe(missed);
});

test('cancelling a sign-out deletes nothing; signing out affects all tabs, and the password brings the chats back', async () => {
  const ada = await app.newUser('ada_l');
  const { page } = ada;
  await (await appIn(page)).evaluate(async ({ store, services }) => {
    // Adds two contacts with made-up identifiers, such as 32 zeros for Cem. With the one chat that
    // the user already has, this makes three.
    const more = ['Cem', 'Dee'].map((name, i) => ({ did: `did:quor:${String(i).repeat(32)}`, name }));
    store.set('contacts', (contacts) => [...contacts, ...more]);
    // Without this explicit save, the reload and the second tab might not find the new contacts
    // yet.
    await services.stateSaver.save();
  });
  await expect.poll(() => chats(page).count()).toBe(3);
  const other = await secondTab(ada);
  await openMe(page);
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('alertdialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  // The list on the screen could outlive its stored data. Only a reload shows that cancelling left
  // the storage intact.
  await reload(page);
  await expect.poll(() => chats(page).count()).toBe(3);

  await signOut(page);
  // Nothing was pressed in this tab, so it must have learned of the sign-out from the other one.
  await other.getByRole('heading', { name: /Unlock Halvex/ }).waitFor();
  await unlock(page);
  await expect.poll(() => chats(page).count()).toBe(3);
});

test('"Erase everything" needs a typed confirmation, and then deletes all data in every tab', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page } = ada;
  // Read now, because the identity is gone after the erasure, and its traces are searched for at
  // the end.
  const did = (await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity?.did))!;
  const other = await secondTab(ada);
  await openThread(page, ben.name);
  await write(page, 'copper lantern 51');
  const picture = { name: 'lantern.png', mimeType: 'image/png', buffer: await page.screenshot() };
  await attach(page, 'Photos', picture);
  // The picture was attached as a PNG, but the chat shows it under a name that ends in .jpg.
  await page.getByRole('img', { name: 'lantern.jpg' }).waitFor();
  await openThread(ben.page, ada.name);
  await ben.page.getByRole('img', { name: 'lantern.jpg' }).waitFor();
  await leaveThread(page);
  // Simulate a banner about a meeting. Each tab keeps these banners in its session storage.
  await other.evaluate((did) => sessionStorage.setItem('halvex_meeting_banners_v1', JSON.stringify([did])), did);
  // Shows first that the search finds this data while it exists. Otherwise the empty results at
  // the end would prove nothing. It polls because storing may take a moment.
  await expect.poll(() => findStoredText(page, 'copper lantern 51')).not.toEqual([]);
  expect(await findStoredText(page, 'files/media-cache')).not.toEqual([]);

  await openSettings(page, 'Diagnostics');
  const erase = page.getByRole('button', { name: 'Erase everything' });
  // An extra letter must not be accepted, while the later ' reset ' is: case and surrounding
  // spaces do not matter.
  await page.getByPlaceholder('Type RESET').fill('RESETS');
  expect(await erase.isDisabled()).toBe(true);
  await page.getByPlaceholder('Type RESET').fill(' reset ');
  await erase.click();
  const welcome = (tab: Page) =>
    tab.getByRole('button', { name: 'Create your identity' }).or(tab.getByLabel('QuorID Username')).waitFor();
  await Promise.all([welcome(page), welcome(other)]);
  // Reloads both tabs, so that data which either of them wrote back after the erasure would show
  // up in the search.
  await Promise.all([page.reload(), other.reload()]);
  await Promise.all([welcome(page), welcome(other)]);
  // Both tabs are searched, because each has its own session storage. The identifier is searched
  // for without its prefix, to find it also where it was stored in a shorter form.
  for (const tab of [page, other])
    for (const trace of ['copper lantern 51', did.slice('did:quor:'.length), ada.name, 'files/'])
      expect(await findStoredText(tab, trace), trace).toEqual([]);
});

test('after the media cache was cleared, the app still opens offline, and pictures are downloaded again', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page, context } = ada;
  await openThread(ben.page, ada.name);
  await attach(ben.page, 'Photos', { name: 'sea.png', mimeType: 'image/png', buffer: await page.screenshot() });
  await openThread(page, ben.name);
  const picture = page.getByRole('img', { name: 'sea.jpg' });
  await picture.waitFor();
  await leaveThread(page);
  // Wait for this cache entry before going offline. The app can open without a connection only
  // once its files are cached.
  await expect.poll(() => page.evaluate(async () => Boolean(await caches.match('/kept-build')))).toBe(true);

  await context.setOffline(true);
  await openSettings(page, 'Storage');
  await page.getByText(/^Media cache: 1 item,/).waitFor();
  const clear = page.getByRole('button', { name: 'Clear media cache' });
  // Offline, the item must stay, since it could not be downloaded again. The same button removes
  // it once the connection is back.
  await clear.click();
  await page.getByText(/^1 item .* stayed/).waitFor();
  await context.setOffline(false);
  await clear.click();
  await page.getByText(/^Removed 1 item and/).waitFor();
  await context.setOffline(true);
  await page.reload();
  await openThread(page, ben.name);
  // Wait for the thread itself first. A count taken before it is drawn would be zero in any case.
  await page.getByRole('log').waitFor();
  expect(await picture.count()).toBe(0);
  await context.setOffline(false);
  // The picture must come back with the connection alone, without a reload or a click.
  await picture.waitFor();
});

test('a profile photo can be dropped or pasted, but not while a dialog or the app lock is open; friends see it', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page } = ada;
  // Installed before the photo is changed, so that the ten minutes between two announcements can
  // be skipped later.
  await page.clock.install();
  // Counts the uploads that reached the gateway, including any that an ignored picture might have
  // caused.
  const uploads = () => app.gateway.frames.filter(({ action }) => action === 'PutBlob').length;
  const before = uploads();
  await openMe(page);
  await page.getByText(/^QuorID: @/).waitFor();
  await give(page, 'drop', 'application/pdf');
  await page.getByText('Choose a picture (PNG, JPG, WebP or HEIC)').waitFor();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('alertdialog').waitFor();
  // True means that no handler took the paste while the dialog was open.
  expect(await give(page, 'paste')).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  const lock = async (isLocked: boolean) =>
    (await appIn(page)).evaluate(({ store }, isLocked) => store.set('appLocked', isLocked), isLocked);
  await lock(true);
  await page.getByText('App locked').waitFor();
  expect(await give(page, 'paste')).toBe(true);
  await lock(false);
  await page.getByText('App locked').waitFor({ state: 'detached' });

  expect(await give(page, 'paste')).toBe(false);
  // Exactly one more upload also proves that the PDF and the two pastes before it sent nothing.
  await expect.poll(uploads).toBe(before + 1);
  await give(page, 'drop');
  await expect.poll(uploads).toBe(before + 2);
  const mine = async () => (await appIn(page)).evaluate(({ store }) => store.get().myAvatarPhoto?.cid);
  const seen = async () =>
    (await appIn(ben.page)).evaluate(
      ({ store }) => store.get().contacts.find(({ avatarRef }) => avatarRef)?.avatarRef?.cid,
    );
  const waits = async () => (await appIn(page)).evaluate(({ store }) => store.get().myWaitingPhoto !== null);
  await expect.poll(waits).toBe(false);
  // Resolves when the app has told friends about the new profile photo, or has planned to do so later.
  await (await appIn(page)).evaluate(({ services }) => services.peerSignals.broadcastProfile());
  // The app tells friends about a new photo at most every ten minutes. Advance the clock by this time, so that they learn of it now.
  await page.clock.fastForward(600_000);
  // The second condition is needed because both sides are undefined before a photo is known, and
  // would compare as equal.
  await expect.poll(async () => (await seen()) === (await mine()) && Boolean(await mine())).toBe(true);
});

test('a user who moves to another gateway and back receives each message that arrived meanwhile once', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page } = ada;
  const second = await startGateway({ host: '127.0.0.1' });
  onTestFinished(() => second.stop());
  const sockets: string[] = [];
  await openSettings(page, 'Private gateway');
  const address = page.getByLabel('Gateway address');
  // The path is there on purpose: the app must reduce the address to its origin.
  await address.fill(`http://127.0.0.1:${second.port}/some/path`);
  await page.getByRole('button', { name: 'Test connection' }).click();
  await page.getByText(/^Healthy/).waitFor();
  page.on('websocket', (socket) => sockets.push(new URL(socket.url()).host));
  // A navigation empties the list, so that sockets of the page before the switch do not count.
  // What remains belongs to the page that started with the new gateway.
  page.on('request', (request) => {
    if (request.isNavigationRequest()) sockets.length = 0;
  });
  await page.getByRole('button', { name: 'Save and switch' }).click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await expect.poll(() => status(page)).toBe('ok');
  expect([...new Set(sockets)]).toEqual([`127.0.0.1:${second.port}`]);

  await openThread(ben.page, ada.name);
  await write(ben.page, 'are you there');
  // Wait until the message shows as sent, so that it is already at the first gateway before Ada
  // returns there.
  await ben.page.getByRole('img', { name: 'Sent' }).last().waitFor();
  await openSettings(page, 'Private gateway Private node');
  await page.getByRole('button', { name: 'Restore default' }).click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await openThread(page, ben.name);
  await message(page, 'are you there').waitFor();
  expect(await message(page, 'are you there').count()).toBe(1);
});

test('if a new gateway does not answer, the app says so and keeps the current one', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page } = ada;
  // Accepts connections but does not answer. A closed port would be refused at once, and the time
  // limit would not be tested.
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  onTestFinished(() => void silent.close());
  // The port is chosen by the system, and `address()` is null until the server listens.
  await once(silent, 'listening');
  await openSettings(page, 'Private gateway');
  await page.getByLabel('Gateway address').fill(`http://127.0.0.1:${(silent.address() as AddressInfo).port}`);
  await page.getByRole('button', { name: 'Save and switch' }).click();
  await page.getByText('Could not connect: Timed out (6s)').waitFor();
  await page.getByText('Check failed: Timed out (6s)').waitFor();
  // The address must not be stored when the check fails, or the next start would use a dead
  // gateway.
  expect(await page.evaluate(() => localStorage.getItem('halvex_custom_gateway_origin_v1'))).toBe(null);
  expect(await page.getByRole('button', { name: 'Save and switch' }).isEnabled()).toBe(true);
  await page.getByRole('navigation').getByRole('button', { name: 'Chats' }).click();
  await openThread(page, ben.name);
  await write(page, 'still here');
  await openThread(ben.page, ada.name);
  await message(ben.page, 'still here').waitFor();
});

test('the Me tab reports refused notifications and a nearly full device, and the large text size stays after a reload', async () => {
  const ada = await app.newUser('ada_l');
  const { page } = ada;
  await openSettings(page, 'Notifications');
  const turnOn = page.getByRole('button', { name: 'Turn on notifications' });
  // Two rounds, because a refusal must leave the button usable: `click` waits until it is enabled.
  for (let i = 0; i < 2; i++) {
    await turnOn.click();
    await page.getByRole('alert').filter({ hasText: 'Notification permission' }).waitFor();
  }

  await openSettings(page, 'Chat text size');
  await page.getByRole('radio', { name: 'L', exact: true }).click();
  await page.reload();
  await openThread(page, 'ben_k');
  await write(page, 'large');
  expect(await message(page, 'large').evaluate((text) => getComputedStyle(text).fontSize)).toBe('18px');

  for (const [usage, text] of [
    [85, /^Running low/],
    [95, /^Almost full/],
  ] as const) {
    await page.addInitScript((usage) => {
      // With a quota of 100, the usage reads as a percentage: 85 must give the first warning, and
      // 95 the stronger one.
      StorageManager.prototype.estimate = async () => ({ usage, quota: 100 });
    }, usage);
    // A script added with `addInitScript` runs only when a page loads, so the reload puts the new
    // estimate in force.
    await page.reload();
    await openSettings(page, 'Storage');
    await page.getByText(text).waitFor();
  }
});
