/** Tests the list of chats: invite links, pinned and muted chats, drafts, search, and the app lock. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessFaults, lookForFaults } from './accessFaults';
import { appIn } from './appInPage';
import { agreeToLink, inMenuOf, leaveThread, openSettings, openThread, signUp, write } from './steps';
import { startAppForFile } from './testApp';

/**
 * The concurrent tests share this app, so each needs user names that no other test here registers.
 */
const app = await startAppForFile();

/**
 * Takes a single digit: '7' gives 32 sevens, while '10' would give 64 characters.
 */
const didOf = (digit: string) => `did:quor:${digit.repeat(32)}`;
/** Replaces the user's friends by people with these names, without friend requests. */
async function remember(page: Page, names: string[]): Promise<void> {
  // The position in the list becomes the DID, so the first name has `didOf('0')`, and at most ten
  // names fit. The test of links to friends and strangers relies on this.
  const friends = names.map((name, i) => ({ did: didOf(String(i)), name }));
  await (await appIn(page)).evaluate(({ store }, friends) => store.set('contacts', friends), friends);
  await page.getByRole('main').getByText(names[0]!).first().waitFor();
}
/**
 * Returns the visible text of each row, with line breaks between its parts.
 */
const list = (page: Page) => page.getByRole('main').getByRole('listitem').allInnerTexts();
const go = (page: Page, tab: 'Chats' | 'Contacts' | 'Me') =>
  page.getByRole('navigation').getByRole('button', { name: tab }).click();

test.concurrent('an invite link makes two people friends; the chat can be pinned, muted, archived, searched and deleted', async ({
  expect,
}) => {
  const ada = await app.newUser('amy_l');
  await ada.context.grantPermissions(['clipboard-read', 'clipboard-write']);
  // Click and wait for the confirmation at the same time, because it disappears after a moment.
  await Promise.all([
    ada.page.getByRole('button', { name: 'Link copied' }).waitFor(),
    ada.page.getByRole('button', { name: 'Share my link' }).click(),
  ]);
  // The copied text has more than one line, and the link is on the second.
  const [, link = ''] = (await ada.page.evaluate(() => navigator.clipboard.readText())).split('\n');

  // Keeps the part from "/?" on, so that the new device opens the path and query of the link.
  const ben = await app.newDevice('bob_k', link.slice(link.indexOf('/?')));
  await signUp(ben.page, 'bob_k');
  await ben.page.getByRole('dialog').getByText('@amy_l').waitFor();
  await agreeToLink(ben.page);
  await ada.page.getByRole('button', { name: 'Accept' }).click();
  await write(ada.page, 'so quick');
  await leaveThread(ada.page);
  // The letter and the line break at the start are optional, because a row may show the initial of
  // the name in place of a picture.
  await expect.poll(() => list(ben.page)).toEqual([expect.stringMatching(/^A?\n?amy_l\nso quick/)]);
  // The sheet with friend requests closes by itself, because no request is left to answer.
  await ben.page.waitForFunction(({ store }) => !store.get().openSheets.length, await appIn(ben.page));
  // The app removes the invite from the page's address, so that a reload does not show it again.
  expect(new URL(ben.page.url()).search).toBe('');

  // Each of the two must find the other's user name among the contacts.
  for (const { page } of [ada, ben]) {
    await go(page, 'Contacts');
    await page
      .getByRole('main')
      .getByText(/@(amy_l|bob_k)/)
      .waitFor();
    await go(page, 'Chats');
  }
  const { page } = ben;
  await inMenuOf(page, 'amy_l', 'Pin');
  await inMenuOf(page, 'amy_l', 'Mute');
  await page.getByRole('img', { name: 'Pinned' }).waitFor();
  // Ben has not opened the chat yet, so the message is still unread. Muting must keep the count
  // and only mark it.
  await page.getByRole('img', { name: '1 unread (muted)' }).waitFor();
  await inMenuOf(page, 'amy_l', 'Archive');
  await expect.poll(() => list(page)).toEqual([]);
  await page.getByRole('button', { name: /^Archived/ }).click();
  await inMenuOf(page, 'amy_l', 'Unarchive');
  await page.getByRole('button', { name: /^Back to chats/ }).click();

  // The word occurs in the message and not in the name, so this finds the chat by its content.
  await page.getByLabel('Search chats and contacts').fill('quick');
  await page.getByRole('button', { name: /so quick/ }).click();
  await page.getByRole('log').getByText('so quick').waitFor();
  await leaveThread(page);
  await page.getByRole('main').getByText('amy_l').first().click({ button: 'right' });
  await page.getByRole('button', { name: 'Delete chat (this device)' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await page.getByText('No chats yet').waitFor();

  // The former friend still has the chat. Receipts and other signals of her app don't bring the chat back on this device, but a new message
  // does.
  const { frames } = app.gateway;
  // Counted before Ada opens the chat, so that the signals which her app then sends come after
  // this point.
  const before = frames.length;
  await openThread(ada.page, 'bob_k');
  // Without this wait, the next check would pass at once, before any signal had been sent.
  await expect.poll(() => frames.slice(before).some(({ action }) => action === 'Relay')).toBe(true);
  await page.getByText('No chats yet').waitFor();
  await write(ada.page, 'still there?');
  // The name now begins with "~", the mark of a stranger, because deleting the chat also ended the
  // friendship on this device.
  await expect.poll(() => list(page)).toEqual([expect.stringMatching(/^A?\n?~amy_l\nstill there/)]);
});

test.concurrent('a link to a friend opens the chat, and a link to a stranger shows the friend requests, even if the disk is slow', async () => {
  const { page, context } = await app.newUser('cal_m');
  await remember(page, ['Old friend']);
  // The friend was put only into the store, so it must be saved before the page loads again.
  await (await appIn(page)).evaluate(({ services }) => services.stateSaver.save());
  // Runs before the page's own scripts at each later navigation, so the app finds the slow version
  // of `open` from its start.
  await context.addInitScript(() => {
    const { open } = indexedDB;
    indexedDB.open = (...name) => {
      // The browser's function needs `indexedDB` as its `this`, which a bare call would not give
      // it.
      const request = open.apply(indexedDB, name);
      // The database itself opens at normal speed. Only the handler that is assigned to
      // `onsuccess` hears of it 700 ms late.
      const late = (handler: IDBRequest['onsuccess']) =>
        request.addEventListener('success', (event) => setTimeout(() => handler?.call(request, event), 700));
      // Replaces the property on this one request by a setter, so that assigning a handler
      // registers the delayed listener instead.
      return Object.defineProperty(request, 'onsuccess', { set: late });
    };
  });
  // If the app judged the link before its contacts were loaded, the old friend would look like a
  // stranger.
  await page.goto(`${app.origin}/?chatWith=${didOf('0')}&tab=2`);
  await page.getByRole('heading', { name: 'Old friend' }).waitFor();
  // Only the parameter that was used is removed, and `tab=2` stays.
  expect(new URL(page.url()).search).toBe('?tab=2');
  // Only DID 0 was remembered, so DID 9 belongs to a stranger. Opening the link must not add them
  // to the contacts.
  await page.goto(`${app.origin}/?chatWith=${didOf('9')}`);
  await page.getByRole('dialog', { name: 'New friends' }).waitFor();
  const { contacts } = await (await appIn(page)).evaluate(({ store }) => store.get());
  expect(contacts.map(({ name }) => name)).toEqual(['Old friend']);
});

test.concurrent('a draft, or a nickname that the user gives a friend, shows only in the row of its own chat', async ({
  expect,
}) => {
  const { page } = await app.newUser('dee_o');
  await remember(page, ['Ann', 'Bob', 'Cem']);
  await openThread(page, 'Ann');
  await page.getByLabel('Message…').fill('for Ann');
  await leaveThread(page);
  await inMenuOf(page, 'Bob', 'Set remark');
  await page.getByRole('dialog').getByRole('textbox').fill('Bobby');
  await page.getByRole('button', { name: 'Save' }).click();
  await openThread(page, 'Cem');
  // The draft for Ann must not appear in the next chat that is opened.
  await expect.poll(() => page.getByLabel('Message…').inputValue()).toBe('');
  await leaveThread(page);
  // The browser's Back button closes only the menu, not the chat under it.
  await openThread(page, 'Ann');
  await page.getByRole('button', { name: 'More' }).click();
  const menu = page.getByRole('dialog', { name: 'Ann' });
  await menu.waitFor();
  await page.goBack();
  await menu.waitFor({ state: 'detached' });
  await expect.poll(() => page.getByLabel('Message…').inputValue()).toBe('for Ann');
  await page.goBack();
  // Forward must open the chat again from its history entry, not just change the address.
  await page.goForward();
  await page.getByRole('heading', { name: 'Ann' }).waitFor();
  await page.goBack();
  // Comparing all rows that show a draft with a list of one also proves that Bob's and Cem's rows
  // show none.
  const drafts = async () => (await list(page)).filter((row) => row.includes('Draft:'));
  await expect.poll(drafts).toEqual([expect.stringContaining('Ann')]);
  await page.getByRole('main').getByText('Bobby').waitFor();
});

test.concurrent('the app locks after 15 minutes in the background, but not after 14, and nothing behind the lock screen can be reached', async ({
  expect,
}) => {
  // Starts with a device and not with a finished user, because the clock has to be replaced before
  // signing up. The reload lets the app start with the controlled clock.
  const { page } = await app.newDevice('eve_r');
  await page.clock.install();
  await page.reload();
  await signUp(page, 'eve_r');
  await openSettings(page, 'App lock');
  await page.getByLabel('New PIN, 4–6 digits').fill('2468');
  await page.getByRole('button', { name: 'Turn on app lock' }).click();
  await page.getByRole('button', { name: 'App lock On' }).waitFor();
  const away = async (minutes: number) => {
    const look = (state: string) =>
      page.evaluate((state) => {
        // `configurable` is needed because the same properties are defined again when the page
        // returns. The event must be sent by hand, since overriding the values does not trigger
        // it.
        Object.defineProperty(document, 'hidden', { value: state === 'hidden', configurable: true });
        Object.defineProperty(document, 'visibilityState', { value: state, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
      }, state);
    await look('hidden');
    // 14 minutes are 840,000 ms and 15 are 900,000 ms. The jump happens while the page counts as
    // hidden.
    await page.clock.fastForward(minutes * 60_000);
    await look('visible');
    // Gives timers that were started on the return another second of the controlled clock, which
    // does not wait for real time.
    await page.clock.runFor(1_000);
  };
  // The shorter absence comes first, while the app is still unlocked, and must leave the open
  // screen as it was.
  await away(14);
  await page.getByRole('heading', { name: 'Me' }).waitFor();
  await away(15);
  await page.getByText('App locked').waitFor();
  // The navigation is still in the page, but it must lie inside an inert part, where it can't be
  // clicked or focused.
  await expect.poll(() => page.getByRole('navigation').evaluate((tabs) => tabs.closest('[inert]') !== null)).toBe(true);
  // Null means that the focused element has no inert ancestor, so the focus has moved out of the
  // covered screen.
  await expect.poll(() => page.evaluate(() => document.activeElement?.closest('[inert]'))).toBe(null);

  // If the link to a new friend is opened while the app is locked, the app asks about it only after unlocking.
  await page.goto(`${app.origin}/?addFriend=${didOf('7')}&name=Your+bank`);
  await page.getByText('App locked').waitFor();
  // Hidden elements are included, or a question that was already open behind the lock screen would
  // be counted as 0.
  const question = page.getByRole('dialog', { name: 'Add as a friend?', includeHidden: true });
  const state = async () => (await appIn(page)).evaluate(({ store }) => store.get());
  // Once the app is connected, it has had the time to act on the link, so finding no question
  // means more than it would right after loading.
  await expect.poll(async () => (await state()).gatewayStatus).toBe('ok');
  expect([await question.count(), (await state()).friendReqs]).toEqual([0, []]);
  // The PIN is typed without a click, so the lock screen must have put the focus into its field.
  await page.keyboard.type('2468');
  await page.keyboard.press('Enter');
  await question.getByText('Nobody can say right now who this is').waitFor();
  // The name in the link must not be shown as that of the person. Asking the question also must
  // not create a friend request yet.
  expect([await question.getByText('Your bank').count(), (await state()).friendReqs]).toEqual([0, []]);
});

test.concurrent('all tabs agree on who is online, what is read and whether the app is connected, and the user can hide their online status in any tab', async ({
  expect,
}) => {
  const [gil, hal] = await app.twoUsers();
  const { page } = gil;
  const other = await gil.context.newPage();
  await other.goto(app.origin);
  await other.getByRole('main').getByRole('img', { name: 'Online' }).waitFor();

  // Only the first tab has the chat open. The other one stays on the list, and must learn from it
  // that the message was read.
  await openThread(page, hal.name);
  await openThread(hal.page, gil.name);
  await write(hal.page, 'tea?');
  await expect.poll(() => list(other)).toEqual([expect.stringContaining('tea?')]);
  // Counts the chats that have an entry, so the entry must be removed and not merely set to 0.
  const unread = async () => (await appIn(other)).evaluate(({ store }) => Object.keys(store.get().unreadByDid).length);
  await expect.poll(unread).toBe(0);
  const stored = async () =>
    (await appIn(other)).evaluate(async ({ services }) => {
      const threads = Object.values(await services.historyStore.loadConversations());
      return threads.flat().filter(({ isUnread }) => isUnread).length;
    });
  // The reload below reads from storage, so the read mark must have arrived there first.
  await expect.poll(stored).toBe(0);
  await other.reload();
  await other.getByRole('main').getByText('tea?').waitFor();
  expect(await unread()).toBe(0);

  const status = async () => (await appIn(other)).evaluate(({ store }) => store.get().gatewayStatus);
  // This cuts off all tabs of the context, not only the one with the open chat.
  await gil.context.setOffline(true);
  await expect.poll(status).toBe('reconnect');
  await gil.context.setOffline(false);
  await expect.poll(status).toBe('ok');

  await leaveThread(hal.page);
  const online = hal.page.getByRole('main').getByRole('img', { name: 'Online' });
  // Hal must see Gil as online first, or the later check that the mark disappears would prove
  // nothing.
  await online.waitFor();
  await openSettings(other, 'Online status');
  await other.getByRole('radio', { name: 'Hidden' }).click();
  await online.waitFor({ state: 'detached' });
  const did = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity?.did);
  const before = app.gateway.frames.length;
  // Cutting the connection makes the app announce its status again. The setting was changed in one
  // tab, but the tab that connects has to know it too.
  app.gateway.cut(did);
  const modes = () =>
    app.gateway.frames
      .slice(before)
      .flatMap((frame) => (frame.did === did && frame.action === 'Presence' ? [frame.data.mode] : []));
  // Repeated announcements count once, and an empty set does not match, so at least one is needed.
  // A single different mode would make this fail for good, because the frames are kept.
  await expect.poll(() => new Set(modes())).toEqual(new Set(['hidden']));
  expect(await online.count()).toBe(0);
});

test.concurrent('a new display name stays in the directory when another tab takes over the connection', async ({
  expect,
}) => {
  const { page: connected, context } = await app.newUser('eve_p');
  const page = await context.newPage();
  await page.goto(app.origin);
  await go(page, 'Me');
  await page.getByRole('button', { name: /^Display name/ }).click();
  await page.getByRole('textbox', { name: 'Display name' }).fill('Eve Peters');
  await page.keyboard.press('Enter');
  // Asks the directory from the test process, so the answer does not depend on what a tab has in
  // its store.
  const listed = async () => (await (await fetch(`${app.origin}/quorid/eve_p`)).json()).nickname;
  await expect.poll(listed).toBe('Eve Peters');

  const nameThere = async () => (await appIn(connected)).evaluate(({ store }) => store.get().myIdentity?.nickname);
  // The first tab must know the new name before it takes over, because it will register the user
  // again.
  await expect.poll(nameThere).toBe('Eve Peters');
  // When the user returns to the other tab, that tab becomes the leading one, and connects again.
  await page.waitForFunction(({ store }) => store.get().isCryptoLeader, await appIn(page));
  // Start listening before the key is pressed, or the response could arrive unnoticed.
  const registered = connected.waitForResponse('**/quorid/register');
  // Shift counts as activity in this tab but types nothing.
  await connected.keyboard.press('Shift');
  await registered;
  expect(await listed()).toBe('Eve Peters');
});

test('the main screens are accessible in both themes', async () => {
  const { page } = await app.newUser('fay_w');
  await remember(page, ['Ann', 'Bob', 'Cem']);
  // The reload keeps only what was saved, and the screens need these friends.
  await (await appIn(page)).evaluate(({ services }) => services.stateSaver.save());
  await lookForFaults(page);
  await page.reload();
  const faults = () => accessFaults(page);
  // Five screens in two themes give ten checks. The label of each names the theme and the screen
  // that failed.
  for (const theme of ['Light', 'Dark']) {
    await openSettings(page, 'Appearance');
    await page.getByRole('radio', { name: theme }).click();
    expect(await faults(), `${theme} settings`).toEqual([]);
    await go(page, 'Contacts');
    expect(await faults(), `${theme} contacts`).toEqual([]);
    await go(page, 'Chats');
    expect(await faults(), `${theme} chats`).toEqual([]);
    await page.getByLabel('Search chats and contacts').fill('ann');
    // Wait for the result, so that the check sees the found chat and not a search still in
    // progress.
    await page.getByRole('status').getByText('Found 1').waitFor();
    expect(await faults(), `${theme} search`).toEqual([]);
    await page.getByRole('button', { name: 'Cancel' }).click();
    await page.getByRole('button', { name: 'Add Friend', exact: true }).click();
    await page.getByRole('dialog').getByText('@fay_w').waitFor();
    expect(await faults(), `${theme} sheet`).toEqual([]);
    await page.getByRole('button', { name: 'Close' }).click();
    // The next round starts in the settings, so the sheet must be gone before it begins.
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
});
