/** Tests backups at the gateway and in files: after a phone is lost, its chats come back on a new one. */
import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { decodeEnvelope } from '../src/protocol/messageEnvelope';
import { appIn } from './appInPage';
import { befriend, leaveThread, openRestore, openSettings, openThread, restoreByHandle } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

/**
 * The spaces at both ends belong to the password. The first test later tries it without them and
 * must be refused.
 */
const TEST_BACKUP_PASSWORD = ' open sesame ';

let app: TestApp;
// A new gateway for each test, because several tests start with the same users.
beforeEach(async () => {
  app = await startTestApp();
});
// If starting failed, there is no app to stop, and the question mark keeps this from adding a
// second error.
afterEach(() => app?.stop());

/**
 * Requires a user who has signed in, because it reads the identity without checking that there is
 * one.
 */
const didOf = async ({ page }: Person) => (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

/**
 * Sends through the app's service rather than the screen, so no chat has to be open. Each message
 * is awaited before the next one, which keeps them in order.
 */
const write = async (page: Page, did: Did, ...bodies: string[]) =>
  (await appIn(page)).evaluate(
    async ({ services }, { did, bodies }) => {
      for (const body of bodies) await services.messageSender.send(did, { body });
    },
    { did, bodies },
  );
const numbered = (word: string, count: number) => Array.from({ length: count }, (_, i) => `${word} ${i + 1}`);

/** The texts of all messages in a conversation, without the app's own notices. */
async function textsOf(page: Page, did: Did): Promise<string[]> {
  const rows = await (await appIn(page)).evaluate(({ store }, did) => store.get().conversations[did] ?? [], did);
  // The app's notices are dropped. An unsent message becomes "(unsent)", so a test can check that
  // it kept its place. Any other text is unpacked from its envelope, because the store keeps the
  // envelope.
  return rows.flatMap(({ text, isSystem, recalled }) =>
    isSystem ? [] : [recalled ? '(unsent)' : decodeEnvelope(text).body],
  );
}

/** Opens the backup section of the settings, in which backup files are made. */
async function openFiles(page: Page): Promise<Locator> {
  await openSettings(page, 'Chat backup');
  return page.locator('[data-settings-section=backup]');
}
/**
 * Goes on from the backup section to the cloud sheet. The result is a locator that is looked up
 * anew at each use, so a test can also wait for the sheet to disappear.
 */
async function openCloud(page: Page): Promise<Locator> {
  await (await openFiles(page)).getByRole('button', { name: /^End-to-End Encrypted Cloud Backup/ }).click();
  return page.getByRole('dialog').filter({ has: page.getByRole('button', { name: 'Close' }) });
}

/**
 * The sheet must already be open. The caller waits for the outcome, since some tests expect a
 * refusal.
 */
async function restoreFromCloud(sheet: Locator, password = TEST_BACKUP_PASSWORD) {
  await sheet.getByRole('radio', { name: /Restore/ }).click();
  await sheet.getByLabel('Enter decryption password').fill(password);
  await sheet.getByRole('button', { name: 'Decrypt & Restore' }).click();
}

test('a new phone restores chats and groups from the backup of the lost one, and asks before it replaces that backup', async () => {
  const [ada, ben] = await app.twoUsers();
  const [me, friend] = await Promise.all([didOf(ada), didOf(ben)]);
  // Returns the id of the new group, which serves like a friend's DID as the key of its
  // conversation.
  const group = await (await appIn(ada.page)).evaluate(async ({ store, services }, friend) => {
    await services.groupActions.handleCreateGroup('Trip', [friend]);
    return store.get().groups[0]!.id;
  }, friend);
  await leaveThread(ada.page);
  await write(ada.page, friend, ...numbered('hello', 20));
  await write(ada.page, group, ...numbered('plan', 10));
  // Ben having all ten plans shows that they have left Ada's phone, before it goes offline and is
  // closed.
  await expect.poll(async () => (await textsOf(ben.page, group)).length).toBe(10);

  const sheet = await openCloud(ada.page);
  await sheet.getByLabel('Enter encryption password').fill(TEST_BACKUP_PASSWORD);
  await sheet.getByLabel('Confirm encryption password').fill(TEST_BACKUP_PASSWORD);
  // A failed attempt must not count as a backup, so the sheet may show no time of a last one. The
  // same form then works once the connection is back, without typing the password again.
  await ada.context.setOffline(true);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Cloud backup failed').waitFor();
  expect(await sheet.getByText('Last backup').count()).toBe(0);
  await ada.context.setOffline(false);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Encrypted cloud backup completed successfully').waitFor();
  await sheet.getByText('Last backup').waitFor();
  // From here on the old phone is lost, and whatever the new one shows must come from the gateway
  // or from friends.
  await ada.context.close();

  const phone = await app.newDevice('phone');
  await openRestore(phone.page);
  await restoreByHandle(phone.page, ada.name);
  // The friend is back before any chat backup is restored, because the account is restored first.
  // The messages follow in a separate step.
  await phone.page.getByRole('main').getByText(ben.name, { exact: true }).waitFor();
  expect(await didOf(phone)).toBe(me);
  await openThread(phone.page, ben.name);
  await phone.page.getByRole('button', { name: 'Restore the cloud backup' }).click();
  await phone.page.getByLabel('Enter decryption password').waitFor();
  // The sheet is closed without restoring, so that the phone can first write messages of its own.
  // The restore later has to merge with them.
  await phone.page.getByRole('button', { name: 'Close' }).click();
  await leaveThread(phone.page);
  await write(phone.page, friend, ...numbered('new phone', 5));
  // The new phone holds few messages, so a backup made now would replace the fuller one. The app
  // has to ask first. After "Cancel", the old password still opens the backup further down, which
  // proves that it wasn't replaced.
  const again = await openCloud(phone.page);
  await again.getByLabel('Enter encryption password').fill('another');
  await again.getByLabel('Confirm encryption password').fill('another');
  await again.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  const question = phone.page.getByRole('alertdialog', { name: 'Replace the backup at the gateway?' });
  await question.getByText(/Replace it with the \d+ messages of this device/).waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  await question.waitFor({ state: 'detached' });

  // Without the spaces at its ends, the password is wrong. The reason shown must differ from the
  // one for a lost connection, which is tested next.
  await restoreFromCloud(again, 'open sesame');
  await again.getByText('Wrong password, or the backup is damaged').waitFor();
  await phone.context.setOffline(true);
  await restoreFromCloud(again);
  await again.getByText('The gateway cannot be reached').waitFor();
  await phone.context.setOffline(false);
  await restoreFromCloud(again);
  await again.waitFor({ state: 'detached' });

  // The restored messages come before the five that the new phone wrote, although they were added
  // later: messages stand in order of time, not of import.
  const whole = [...numbered('hello', 20), ...numbered('new phone', 5)];
  expect(await textsOf(phone.page, friend)).toEqual(whole);
  expect(await textsOf(phone.page, group)).toEqual(numbered('plan', 10));
  // Gives "whole" once the flag is no longer set on the group. The poll waits for that before the
  // new phone renames the group.
  await expect
    .poll(async () =>
      (await appIn(phone.page)).evaluate(({ store }) => store.get().groups[0]?.isProvisional ?? 'whole'),
    )
    .toBe('whole');
  // Renaming and writing show that the restored group works for others too, as Ben's page receives
  // both.
  await (await appIn(phone.page)).evaluate(
    ({ services }, id) => services.groupActions.handleRenameGroup(id, 'Alps'),
    group,
  );
  await write(phone.page, group, 'who drives?');
  await expect.poll(() => textsOf(ben.page, group)).toContain('who drives?');
  await ben.page.getByRole('main').getByText('Alps', { exact: true }).waitFor();
  await write(ben.page, me, 'welcome back');
  await write(ben.page, group, 'I do');
  await expect.poll(() => textsOf(phone.page, friend)).toEqual([...whole, 'welcome back']);
  // The same texts after a reload prove that the merged chats were stored and not just shown.
  await phone.page.reload();
  await phone.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await expect.poll(() => textsOf(phone.page, friend)).toEqual([...whole, 'welcome back']);
  await expect.poll(() => textsOf(phone.page, group)).toEqual([...numbered('plan', 10), 'who drives?', 'I do']);
});

test('restoring an older backup file adds missing messages and deletes nothing; a wrong file is refused with the reason', async () => {
  const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
  const [me, friend] = await Promise.all([didOf(ada), didOf(ben)]);
  await write(ada.page, friend, ...numbered('mine', 6));
  await write(ben.page, me, 'first draft', 'a slip');
  await expect.poll(async () => (await textsOf(ada.page, friend)).length).toBe(8);

  const sheet = await openFiles(ada.page);
  await sheet.getByRole('button', { name: 'Generate' }).click();
  await sheet.getByText('Random backup password generated').waitFor();
  // The generated password is read from the field, because the restore below needs it.
  const password = await sheet.getByLabel('Backup password').inputValue();
  const save = sheet.getByRole('button', { name: 'Export chat backup' });
  // Exporting stays blocked until the user confirms having saved the password, without which the
  // file can't be opened.
  expect(await save.isDisabled()).toBe(true);
  await sheet.getByLabel('I have saved this password somewhere safe').check();
  const downloaded = ada.page.waitForEvent('download');
  await save.click();
  const file = await (await downloaded).path();
  // Eight messages: six from Ada and two from Ben.
  await sheet.getByText('Chat backup downloaded (8 messages)').waitFor();
  await ada.page.getByRole('button', { name: 'Chats' }).click();

  await write(ada.page, friend, ...numbered('later', 3));
  // After the export, Ben edits the first message and unsends the second. The file still holds
  // their old texts, so a restore that simply overwrote messages would bring both back.
  await (await appIn(ben.page)).evaluate(async ({ store, services }, me) => {
    const [draft, slip] = store.get().conversations[me]!.filter(({ isSelf, isSystem }) => isSelf && !isSystem);
    await services.messageActions.sendEdit(me, draft!.id, 'final version');
    await services.messageActions.sendRecall(me, slip!);
  }, me);
  const now = [...numbered('mine', 6), 'final version', '(unsent)', ...numbered('later', 3)];
  await expect.poll(() => textsOf(ada.page, friend)).toEqual(now);
  // Cal becomes a friend after the export as well. The file doesn't know Cal, who must still be
  // there after the restore.
  await befriend(ada, cal);

  // Restores a file on the screen and waits for the given answer, which may be a success or a
  // refusal. It ends on the list of chats, so that calls can follow one another.
  async function restore(from: Page, content: Buffer, password: string, answer: string | RegExp) {
    const files = await openFiles(from);
    await files.getByLabel('Backup password').fill(password);
    const chooser = from.waitForEvent('filechooser');
    await files.getByRole('button', { name: 'Restore from file' }).click();
    await (await chooser).setFiles({ name: 'halvex.json', mimeType: 'application/json', buffer: content });
    await files.getByText(answer).waitFor();
    await from.getByRole('button', { name: 'Chats' }).click();
  }
  const content = readFileSync(file);
  // The second round imports what is already there. Nothing may appear twice.
  for (let round = 0; round < 2; round++) {
    await restore(ada.page, content, password, 'Chat history restored.');
    expect(await textsOf(ada.page, friend)).toEqual(now);
  }
  await ada.page.getByRole('main').getByText(cal.name, { exact: true }).waitFor();

  // Builds a backup with the app's own encryption, so it opens with the right password but has
  // faulty contents: a text that is a number, and two contacts that are no contacts. Refusing the
  // whole file would lose the one good row.
  const forged = await (await appIn(ada.page)).evaluate(
    async ({ store, services }, { password, friend }) => {
      // The ids are times in milliseconds, like those in `fill`. This one is older than the rest
      // of the chat, so the good row has to appear first.
      const row = { id: 1_700_000_000_000, senderDid: friend, sender: 'Bob', time: '08:00', isSelf: false };
      const conversations = {
        [friend]: [
          { ...row, text: 7 },
          { ...row, id: row.id + 1, text: 'long ago' },
        ],
      };
      const { did, nickname } = store.get().myIdentity!;
      const history = { did, nickname, contacts: [7, { did: 7 }], conversations };
      return JSON.stringify(await services.session!.crypto.createBackup(password, history));
    },
    { password, friend },
  );
  await restore(ada.page, Buffer.from([0x89, 0x50, 0x4e, 0x47, 1, 2, 3]), password, 'This file is no chat backup');
  await restore(ada.page, content, 'not the password', 'Wrong password, or the file is damaged');
  // The password is right here, but the file was made by Ada, and Ben has another identity.
  await restore(ben.page, content, password, 'This backup belongs to another number');
  await restore(ada.page, Buffer.from(forged), password, 'Chat history restored.');
  await ada.page.reload();
  await ada.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // The good row was taken over and the row with the number was left out. The check follows a
  // reload, so the faulty contents haven't spoilt the stored data.
  await expect.poll(() => textsOf(ada.page, friend)).toEqual(['long ago', ...now]);
  await openThread(ada.page, ben.name);
  await ada.page.getByRole('log').getByText('long ago', { exact: true }).waitFor();
});

/** Replaces the conversation with this friend by `count` older messages. */
const fill = async (page: Page, friend: Did, count: number) =>
  (await appIn(page)).evaluate(
    async ({ store, services }, { friend, count }) => {
      // The rows begin one day ago and are a millisecond apart. Their ids are therefore distinct
      // and ascending, and come before those of messages written during the test.
      const start = Date.now() - 86_400_000;
      const rows = Array.from({ length: count }, (_, i) => ({
        id: start + i,
        sender: 'Ben',
        senderDid: friend,
        text: `old ${i + 1}`,
        time: '08:00',
        isSelf: false,
      }));
      store.set('conversations', (all) => ({ ...all, [friend]: rows }));
      // Saves at once, because changing the store alone doesn't tell when the rows are on disk.
      await services.stateSaver.save();
    },
    { friend, count },
  );

test('if a backup file is imported in one tab while a friend writes to another tab, both tabs have all messages in the end', async () => {
  const [ada, ben] = await app.twoUsers();
  const [me, friend] = await Promise.all([didOf(ada), didOf(ben)]);
  await fill(ada.page, friend, 300);
  // Opens the archive by putting its sheet into the store, which replaces whatever sheets were
  // open.
  const openArchive = async (page: Page) => {
    await (await appIn(page)).evaluate(({ store }) =>
      store.set('openSheets', [{ id: 1, name: 'vaultArchive', about: {} }]),
    );
    return page.getByRole('dialog', { name: 'Encrypted Vault Archive' });
  };
  const sheet = await openArchive(ada.page);
  await sheet.getByRole('region', { name: 'Local Data Summary' }).getByText('300', { exact: true }).waitFor();
  await sheet.getByRole('button', { name: 'Generate Random' }).click();
  // The password appears a moment after the click. Reading the field earlier could give an empty
  // text.
  await expect.poll(() => sheet.getByLabel('Confirm Password').inputValue()).not.toBe('');
  const password = await sheet.getByLabel('Set Encryption Password').inputValue();
  const save = sheet.getByRole('button', { name: 'Generate Encrypted Archive' });
  expect(await save.isDisabled()).toBe(true);
  await sheet.getByLabel('I have saved this password in a secure password manager').check();
  const downloaded = ada.page.waitForEvent('download');
  await save.click();
  const file = await downloaded;
  expect(file.suggestedFilename()).toMatch(/^Halvex_.+_\d{8}\.hvvault$/);
  const content = readFileSync(await file.path());
  // Wait until the gateway's copy of the account contains the friend, too.
  await expect
    .poll(async () => (await appIn(ada.page)).evaluate(({ services }) => services.accountCopy.sync()))
    .toBe(true);
  // Ada's first device is gone, so the 300 old messages now exist only in the file.
  await ada.context.close();

  const phone = await app.newDevice('phone');
  await openRestore(phone.page);
  await restoreByHandle(phone.page, ada.name);
  await phone.page.getByRole('main').getByText(ben.name, { exact: true }).waitFor();
  // This message starts the encrypted session between the new phone and the friend.
  await write(phone.page, friend, 'it is me');
  await expect.poll(() => textsOf(ben.page, me)).toContain('it is me');
  // A second tab in the same context shares its storage with the first. Both tabs keep the chats
  // in memory as well, so either could overwrite what the other has saved.
  const other = await phone.context.newPage();
  await other.goto(app.origin);
  await other.getByRole('heading', { name: /^Chats/ }).waitFor();
  const archive = await openArchive(other);
  await archive.getByRole('radio', { name: 'Import' }).click();
  // The button changes its label to the file's name once a file is chosen. The pattern accepts
  // both, so a second file can be chosen.
  const choose = async (buffer: Buffer) => {
    const chooser = other.waitForEvent('filechooser');
    await archive.getByRole('button', { name: /Select Backup File|\.hvvault/ }).click();
    await (await chooser).setFiles({ name: 'mine.hvvault', mimeType: 'application/json', buffer });
  };
  // Changes the first character of the ciphertext: a "-" becomes "A", and any other character
  // becomes "-". The file thus differs for certain but remains readable JSON, so the checksum has
  // to reveal the damage.
  const damaged = content.toString().replace(/(?<="ciphertext": ")./, (first) => (first === '-' ? 'A' : '-'));
  await choose(Buffer.from(damaged));
  await archive.getByRole('alert').getByText('Checksum mismatch').waitFor();
  await choose(content);
  await archive.getByText('SHA-256 Verified').waitFor();
  // The numbers of messages and contacts are shown before the password is entered, so they come
  // from the readable part of the file.
  await archive.getByText('300 messages, 1 contact').waitFor();
  await archive.getByLabel('Decryption Password').fill(password);
  // Not awaited here, so Ben's ten messages arrive while the import is running. The promise is
  // awaited after the import, which also reports a failure to send.
  const written = write(ben.page, me, ...numbered('new', 10));
  await archive.getByRole('button', { name: 'Decrypt & Import to Local' }).click();
  await archive.getByText('Restored 300 messages').waitFor();
  await written;

  const whole = [...numbered('old', 300), 'it is me', ...numbered('new', 10)];
  for (const page of [phone.page, other]) await expect.poll(() => textsOf(page, friend)).toEqual(whole);
  // Reloading each tab reads the stored chats. This reveals whether one tab has saved a version
  // without the other's messages.
  for (const page of [phone.page, other]) {
    await page.reload();
    await page.getByRole('heading', { name: /^Chats/ }).waitFor();
    await expect.poll(() => textsOf(page, friend)).toEqual(whole);
  }
});

test('a user with many messages is reminded of backups until they have saved one', async () => {
  const { page } = await app.newUser('dee_o');
  // No user has to exist behind this DID, because the rows are written straight into the store.
  const friend = `did:quor:${'b'.repeat(32)}`;
  const reminder = page.getByRole('dialog', { name: 'Finish a transfer backup' });
  const forget = (key: string) => page.evaluate((key) => localStorage.removeItem(key), key);
  // This entry keeps the time from which the reminder is put off for a day. Without it, the
  // reminder is free to appear.
  await forget('halvex_backup_nudge_dismissed_at');
  await fill(page, friend, 100);
  await reminder.getByText('You have about 100 messages.').waitFor();
  await reminder.getByRole('button', { name: 'Remind me later' }).click();
  await reminder.waitFor({ state: 'detached' });
  await fill(page, friend, 101);
  // Simulate the next day, when the app may show the reminder to save a backup again.
  await forget('halvex_backup_nudge_dismissed_at');
  // The app looks again when the conversation changes, so the reminder needs one more change after
  // the entry is gone. The text shows the new number, 102.
  await fill(page, friend, 102);
  await reminder.getByText('You have about 102 messages.').waitFor();
  await reminder.getByRole('button', { name: 'Back up now' }).click();

  await page.locator('[data-settings-section=account]').waitFor();
  const sheet = await openFiles(page);
  await sheet.getByLabel('Backup password').fill('long enough');
  await sheet.getByLabel('I have saved this password somewhere safe').check();
  // Simulate a phone whose user closes the share sheet without saving the file.
  await page.evaluate(() => {
    const { matchMedia } = window;
    // The question whether the pointer is coarse gets the answer for "all", which is true, so the
    // app behaves as on a touch screen. Other queries pass through unchanged.
    Object.assign(window, { matchMedia: (query: string) => matchMedia(query === '(pointer: coarse)' ? 'all' : query) });
    // This is how the browser reports that the user has closed the share sheet.
    const share = () => Promise.reject(new DOMException('', 'AbortError'));
    Object.assign(navigator, { canShare: () => true, share });
  });
  const save = sheet.getByRole('button', { name: 'Export chat backup' });
  await save.click();
  await sheet.getByText('The backup was not saved').waitFor();
  // The password must survive, or the user would have to enter it again for the next attempt.
  expect(await sheet.getByLabel('Backup password').inputValue()).toBe('long enough');
  // The milliseconds until the reminder is due: the stored time plus one day, minus now. If the
  // entry doesn't exist, this is NaN, and both comparisons below fail.
  const dueInMs = () =>
    page.evaluate(() => Number(localStorage.halvex_backup_nudge_dismissed_at) + 86_400_000 - Date.now());
  // At most 600,000 ms, or ten minutes, may remain after an abandoned save, so the reminder comes
  // back soon.
  expect(await dueInMs()).toBeLessThan(600_001);
  // Now sharing succeeds, which counts as saving the file.
  await page.evaluate(() => Object.assign(navigator, { share: async () => undefined }));
  await save.click();
  await sheet.getByText('Chat backup downloaded (102 messages)').waitFor();
  // Nearly the whole day of 86,400,000 ms must remain, so the delay began within the last 400
  // seconds.
  expect(await dueInMs()).toBeGreaterThan(86_000_000);
  await page.getByRole('button', { name: 'Chats' }).click();
  // With the entry gone, the delay can't be what holds the reminder back. Two more changes give it
  // the chance to appear, and it must stay away because a backup has been saved.
  await forget('halvex_backup_nudge_dismissed_at');
  await fill(page, friend, 103);
  await fill(page, friend, 104);
  expect(await reminder.count()).toBe(0);
});
