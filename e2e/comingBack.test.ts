/**
 * Tests signing in again, on the same device or another one: the user still has their friends, and blocked or muted people are still
 * blocked or muted.
 */
import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { People } from '../src/foundation/records';
import { fetchPeopleText } from '../src/vault/accountRequests';
import { type CloudCopy, fetchCloudCopy } from '../src/vault/cloudCopy';
import { buildEncryptedMigrationPayload } from '../src/vault/migrationLink';
import { openLongText } from '../src/vault/passwordBox';
import { deriveKeys, isValidMnemonic } from '../src/vault/seedDerivation';
import { appIn } from './appInPage';
import {
  befriend,
  inMenuOf,
  openRestore,
  openSettings,
  openThread,
  passWelcome,
  restoreByHandle,
  restoreByWords,
  revealWords,
  rowsOf,
  signOut,
  signUp,
  TEST_ACCOUNT_PASSWORD,
  unlock,
  write,
} from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';
import { typeAnswer } from './transferFile';

let app: TestApp;
// A new gateway for each test, because several tests start with the same users.
beforeEach(async () => {
  app = await startTestApp();
});
afterEach(() => app?.stop());

const list = (page: Page) => page.getByRole('main');
async function expectFriends(page: Page, what: string, ...names: string[]) {
  for (const name of names)
    await expect
      .poll(() => list(page).getByText(name, { exact: true }).count(), { message: `${what}: ${name}` })
      .toBe(1);
}

async function wordsOf(quorId: string): Promise<string> {
  const copy = () => fetchCloudCopy({ httpBase: app.origin }, quorId, TEST_ACCOUNT_PASSWORD);
  await expect.poll(copy, { interval: 300 }).toHaveProperty('mnemonic');
  return ((await copy()) as CloudCopy).mnemonic;
}

/**
 * Waits until the gateway's copy of the account contains these friends. Call this before a new device signs in, because it reads that copy
 * then.
 */
async function waitForCopy(page: Page, words: string, ...names: string[]) {
  const tokens = await page.evaluate(() => localStorage.halvex_daemon_tokens_v2);
  const headers = { Authorization: `Bearer ${Object.values(JSON.parse(tokens))[0]}` };
  const { quorSeedHex } = await deriveKeys(words);
  const copied = async () => {
    const found = await fetchPeopleText({ httpBase: app.origin, headers });
    const text = found && 'sealed' in found ? await openLongText(found.sealed ?? '', quorSeedHex) : null;
    const { contacts = [] }: Partial<People> = JSON.parse(text ?? '{}');
    return contacts.map((contact) => contact.name);
  };
  await expect.poll(copied, { interval: 300 }).toEqual(expect.arrayContaining(names));
}

/** Takes the device offline, and ends its connection to the gateway. */
async function loseNetwork({ page, context }: Person) {
  await context.setOffline(true);
  app.gateway.cut(await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity?.did));
}

/** Signs in to the account on an empty device. */
async function returnTo(name: string, restore: (page: Page) => Promise<void>): Promise<Person> {
  const device = await app.newDevice(name);
  await openRestore(device.page);
  await restore(device.page);
  await device.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  return device;
}

test('signing in with a recovery phrase, with handle and password, or with a link brings all friends to an empty device', async () => {
  const [[ada, ben], cal, dee, eve] = await Promise.all([
    app.twoUsers(),
    ...['cal_m', 'dee_o', 'eve_p'].map((name) => app.newUser(name)),
  ]);
  const words = await wordsOf(ada.name);
  // The reload deletes the account's password and recovery phrase from memory. Friends who are added after it must reach the gateway's copy
  // of the account all the same.
  await ada.page.reload();
  await befriend(ada, cal!);
  await waitForCopy(ada.page, words, ben.name, cal!.name);

  const link = await buildEncryptedMigrationPayload({ mnemonic: words, quorId: ada.name, passphrase: 'for the code' });
  const ways: [way: string, restore: (page: Page) => Promise<void>][] = [
    ['words and the same password', (page) => restoreByWords(page, words)],
    ['handle and password', (page) => restoreByHandle(page, ada.name)],
    [
      'a link',
      async (page) => {
        await page.getByRole('button', { name: /Restore with your 12 words/ }).click();
        await page.getByLabel('Enter 12-word mnemonic').fill(link);
        await page.getByLabel('Pairing password').fill('for the code');
        await page.getByLabel('Account password').fill(TEST_ACCOUNT_PASSWORD);
        await page.getByRole('button', { name: 'Sign in and sync friends' }).click();
      },
    ],
  ];
  await Promise.all(
    ways.map(async ([way, restore]) => {
      const device = await returnTo(way, restore);
      await expectFriends(device.page, way, ben.name, cal!.name);
      await device.context.close();
    }),
  );

  // The new device sets a new password. Then each device adds a friend while the other one is offline.
  await loseNetwork(ada);
  const phone = await returnTo('phone', (page) => restoreByWords(page, words, 'another one'));
  await expectFriends(phone.page, 'words and another password', ben.name, cal!.name);
  phone.name = ada.name;
  await befriend(phone, dee!);
  await waitForCopy(phone.page, words, dee!.name);
  await phone.context.close();
  await ada.context.setOffline(false);
  await befriend(ada, eve!);
  await waitForCopy(ada.page, words, dee!.name, eve!.name);
  const last = await returnTo('last', (page) => restoreByHandle(page, ada.name, 'another one'));
  await expectFriends(last.page, 'found on both devices', ben.name, cal!.name, dee!.name, eve!.name);

  // The first device still accepts the former password. When it is used, the gateway reports that there is a newer one. The app asks for
  // the newer one as soon as the sheet with the recovery phrase is closed.
  await openSettings(ada.page, 'Transfer & restore');
  await revealWords(ada.page);
  await ada.page.keyboard.press('Escape');
  await typeAnswer(ada.page, `The password of @${ada.name} has changed`, 'another one');
  await ada.page.getByText('This device now uses the new password').waitFor();
});

test('after signing in, the lists of friends and chats say that they are still loading instead of being empty', async () => {
  const [ada, ben] = await app.twoUsers();
  await waitForCopy(ada.page, await wordsOf(ada.name), ben.name);
  const { page, context } = await app.newDevice('slow');
  let sendFriends = () => {};
  const isSent = new Promise<void>((resolve) => (sendFriends = resolve));
  await context.route(/\/vault\/people/, (route) => isSent.then(() => route.continue()));
  await openRestore(page);
  await restoreByHandle(page, ada.name);
  await list(page).getByText('Fetching your friends…').waitFor();
  await page.getByRole('button', { name: 'Contacts' }).click();
  await list(page).getByText('Fetching your friends…').waitFor();
  sendFriends();
  await expectFriends(page, 'sent late', ben.name);
});

test('if the gateway has no copy of the account, the app asks for the password and uploads a copy', async () => {
  const { page, name } = await app.newUser('cal_m');
  const change = (missing: readonly string[]) =>
    page.evaluate((missing) => {
      const vault = JSON.parse(localStorage.getItem('halvex_vault_v2')!);
      for (const field of missing) delete vault[field];
      localStorage.setItem('halvex_vault_v2', JSON.stringify(vault));
      return vault.copiedTo;
    }, missing);
  await expect.poll(() => change([])).toBe(`${app.origin} ${name}`);
  // Simulate that the gateway has no copy of the account under this handle, as after the user has changed the handle on another device.
  await change(['copy', 'copiedTo']);
  await page.route('**/quorid/vault/phrase?*', (route) => route.fulfill({ status: 404, json: { error: 'none' } }));
  await page.reload();
  const question = page.getByRole('alertdialog', { name: `Enter the password of @${name}` });
  await question.getByRole('textbox').fill('a typo');
  await question.getByRole('button', { name: 'OK' }).click();
  await page.getByText(/^Wrong password/).waitFor();
  await question.getByRole('textbox').fill(TEST_ACCOUNT_PASSWORD);
  await question.getByRole('button', { name: 'OK' }).click();
  await expect.poll(() => change([])).toBe(`${app.origin} ${name}`);
});

test('after signing out and in, blocked friends are still blocked, and chats are still muted or pinned, and keep their timers for disappearing messages', async () => {
  const [[ada, ben], cal, dee] = await Promise.all([app.twoUsers(), app.newUser('cal_m'), app.newUser('dee_o')]);
  await befriend(ada, cal);
  await befriend(ada, dee);
  const { page } = ada;
  await inMenuOf(page, ben.name, 'Mute');
  await inMenuOf(page, dee.name, 'Pin');
  await page.getByRole('main').getByText(ben.name, { exact: true }).first().click({ button: 'right' });
  await page.getByRole('button', { name: /Disappearing messages/ }).click();
  await page.getByRole('button', { name: /5 min/ }).click();
  await inMenuOf(page, cal.name, 'Block');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
  await list(page).getByText(cal.name, { exact: true }).waitFor({ state: 'detached' });

  await signOut(page);
  await openThread(cal.page, ada.name);
  await write(cal.page, 'let me in');
  await openThread(ben.page, ada.name);
  await write(ben.page, 'welcome back');
  await unlock(page);
  await openThread(page, ben.name);
  await expect.poll(() => rowsOf(page)).toContain('welcome back');
  await page.getByRole('button', { name: 'Back' }).click();
  expect(await list(page).getByText(cal.name, { exact: true }).count()).toBe(0);
  for (const [name, entry] of [
    [ben.name, 'Unmute'],
    [ben.name, 'Disappearing messages · 5 min'],
    [dee.name, 'Unpin'],
  ] as const) {
    await list(page).getByText(name, { exact: true }).first().click({ button: 'right' });
    await page.getByRole('button', { name: entry }).waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: entry }).waitFor({ state: 'detached' });
  }
});

test('friends who were added, blocked or muted on the phone are also added, blocked or muted on the laptop, whether it stayed signed in or signs in again', async () => {
  const [[ada, ben], cal, dee, eve] = await Promise.all([
    app.twoUsers(),
    ...['cal_m', 'dee_o', 'eve_p'].map((name) => app.newUser(name)),
  ]);
  const { page } = ada;
  await befriend(ada, cal!);
  const words = await wordsOf(ada.name);
  await waitForCopy(page, words, ben.name, cal!.name);
  const phone = await returnTo('phone', (device) => restoreByHandle(device, ada.name));
  phone.name = ada.name;
  await expectFriends(phone.page, 'phone', ben.name, cal!.name);
  await inMenuOf(phone.page, cal!.name, 'Mute');
  await inMenuOf(phone.page, ben.name, 'Block');
  await phone.page.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
  await befriend(phone, dee!);
  // The newest friend was added last, so a copy of the account that contains this friend also contains all earlier changes.
  await waitForCopy(phone.page, words, dee!.name);

  // After a key press, the app treats the laptop as the device that the user is using.
  await page.keyboard.press('Shift');
  await list(page).getByText(ben.name, { exact: true }).waitFor({ state: 'detached' });
  await expectFriends(page, 'laptop', cal!.name, dee!.name);
  await list(page).getByText(cal!.name, { exact: true }).first().click({ button: 'right' });
  await page.getByRole('button', { name: 'Unmute' }).waitFor();
  await page.keyboard.press('Escape');

  await signOut(page);
  await inMenuOf(phone.page, dee!.name, 'Delete chat');
  await phone.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await befriend(phone, eve!);
  await waitForCopy(phone.page, words, eve!.name);
  await unlock(page);
  await list(page).getByText(dee!.name, { exact: true }).waitFor({ state: 'detached' });
  await expectFriends(page, 'laptop again', cal!.name, eve!.name);
});

test('signing out and in works offline, and warns of messages that were not sent', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page } = ada;
  // Wait until the service worker has stored the app for offline use.
  await expect.poll(() => page.evaluate(async () => Boolean(await caches.match('/kept-build')))).toBe(true);
  await loseNetwork(ada);
  await openThread(page, ben.name);
  await write(page, 'too late');
  await page.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: 'Sign out' }).click();
  const question = page.getByRole('alertdialog');
  await question.getByText('never will if you go on: 1 message.').waitFor();
  await question.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('heading', { name: /Unlock Halvex/ }).waitFor();
  await unlock(page);
  await expectFriends(page, 'without a network', ben.name);
});

test('if another page blocks a database during sign-up, the app asks to close that page, and then continues', async () => {
  const { page, context } = await app.newDevice('ike_z');
  await passWelcome(page);
  const other = await context.newPage();
  await other.goto(`${app.origin}/security.html`);
  await other.evaluate(() =>
    new Promise((opened) => {
      indexedDB.open('halvex-fts-index-v1').onsuccess = opened;
    }).then(() => undefined),
  );
  await page.bringToFront();
  const isIn = signUp(page, 'ike_z');
  await page.getByText(/If Halvex is open in another tab, close that one/).waitFor();
  await other.close();
  await isIn;
});

test('if the app fails to start, it shows the reason and a button to try again, and asks for the password only if the password can help', async () => {
  const { page, context } = await app.newUser('fay_w');
  await context.addInitScript(() => {
    const { getAllKeys } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.getAllKeys = function (query, count) {
      const isHistory = query instanceof IDBKeyRange && String(query.lower).startsWith('halvex_history_v1');
      if (isHistory && !localStorage.getItem('test_mended')) throw new DOMException('', 'UnknownError');
      return getAllKeys.call(this, query, count);
    };
  });
  await page.reload();
  await page.getByRole('alert').getByText('What this device has stored could not be read').waitFor();
  await page.evaluate(() => localStorage.setItem('test_mended', '1'));
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();

  await page.goto(`${app.origin}/security.html`);
  await page.evaluate(() =>
    new Promise((gone) => (indexedDB.deleteDatabase('halvex-crypto-v2').onsuccess = gone)).then(() => {}),
  );
  await page.goto(app.origin);
  await unlock(page);
});

/** Returns the recovery words in another order that also passes the checksum, as one order in sixteen does. */
function disordered(words: string): string {
  const list = words.split(' ');
  for (let i = 0; i < 12; i++)
    for (let j = 0; j < i; j++)
      for (let k = j; k >= 0; k--) {
        const other = list.with(i, list[j]!).with(j, list[k]!).with(k, list[i]!).join(' ');
        if (other !== words && isValidMnemonic(other)) return other;
      }
  throw new Error('None of 286 orders passes the checksum');
}

test('if the user enters the recovery phrase of another account, the app asks before it replaces the account on this device', async () => {
  const { page } = await app.newUser('fay_w');
  const words = await wordsOf('fay_w');
  await signOut(page);
  const before = await page.evaluate(() => localStorage.halvex_vault_v2);
  await page.getByRole('button', { name: 'Switch account or restore' }).click();
  await restoreByWords(page, disordered(words));
  const question = page.getByRole('alertdialog', { name: /^Replace @fay_w with @u_[0-9a-f]{8}\?$/ });
  await question.getByRole('button', { name: 'Cancel' }).click();
  await question.waitFor({ state: 'detached' });
  expect(await page.evaluate(() => localStorage.halvex_vault_v2)).toBe(before);
  await page.getByRole('button', { name: /Already have an account/ }).click();
  await unlock(page);
});
