/** All places where users choose files, to test them with unreadable ones. New places have to be added here. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { appIn } from '../appInPage';
import { makeAccount, openRestore, openSettings, openThread, passWelcome, TEST_ACCOUNT_PASSWORD } from '../steps';
import { type About, openSheet, press } from './task';

type Choice = {
  /** Opens the screen on which a file can be chosen, starting from the list of chats. */
  open(page: Page, about: About): Promise<unknown>;
  /** Clicks the button that opens the file chooser. */
  ask(page: Page): Promise<unknown>;
  /** Clicks the button that makes the app read the chosen file. Undefined where the app reads a file as soon as it is chosen. */
  use?(page: Page): Promise<unknown>;
  file: string;
};

const pressWith = (page: Page, name: RegExp) => page.getByRole('button', { name }).first().click();

/** Clicks "Send" in the dialog. The composer behind it has a button of the same name. */
const sendOffered = (page: Page) => page.getByRole('dialog').getByRole('button', { name: 'Send', exact: true }).click();

const fromChat = (tile: string, file: string): Choice => ({
  open: (page, { friend }) => openThread(page, friend.name),
  async ask(page) {
    await press(page, 'Add attachment');
    await press(page, tile);
  },
  file,
});

async function openMoments(page: Page): Promise<void> {
  await page.getByRole('navigation').getByRole('button', { name: 'Discover' }).click();
  await page
    .getByRole('main')
    .getByRole('button', { name: /^Moments/ })
    .click();
}

export const fileChoices: Readonly<Record<string, Choice>> = {
  'a photo for a friend': fromChat('Photos', 'sky.png'),
  'a file for a friend': fromChat('Encrypted File', 'notes.pdf'),
  'a video for a friend': { ...fromChat('Encrypted File', 'lake.mov'), use: sendOffered },
  'a large file that has to be chosen again after a reload': {
    async open(page, { friend }) {
      await openThread(page, friend.name);
      await (await appIn(page)).evaluate(async ({ store, services }) => {
        await services.fileTransfers.offer(store.get().activeContactDid!, new File(['as it was'], 'film.bin'));
        await services.stateSaver.save();
      });
      // After a reload, the app can no longer read the file, and asks for it again.
      await page.reload();
      await openThread(page, friend.name);
    },
    ask: (page) => press(page, 'Choose the file again'),
    use: sendOffered,
    file: 'film.bin',
  },
  'a profile photo': {
    open: (page) => press(page, 'Me'),
    ask: (page) => pressWith(page, /tap to change your photo/i),
    file: 'me.png',
  },
  'a group photo': {
    async open(page, { group }) {
      await openThread(page, group);
      await openSheet(page, 'groupInfo');
    },
    ask: (page) => pressWith(page, /Tap to change the group photo/),
    file: 'all.png',
  },
  'a photo for a post': {
    async open(page) {
      await openMoments(page);
      await pressWith(page, /^Post Moment$/);
    },
    ask: (page) => pressWith(page, /^Add photos/),
    use: (page) => press(page, 'Post'),
    file: 'lake.png',
  },
  'the cover photo of Moments': {
    async open(page) {
      await openMoments(page);
      await press(page, 'Change Moments Cover');
    },
    ask: (page) => press(page, 'Choose Photo From Album'),
    file: 'hill.png',
  },
  'a photo of a QR code': {
    open: (page) => openSheet(page, 'scanner'),
    ask: (page) => press(page, 'Select from Album'),
    file: 'code.png',
  },
  'a chat backup': {
    async open(page) {
      await openSettings(page, 'Chat backup');
      await page.getByLabel('Backup password').fill('long enough');
    },
    ask: (page) => press(page, 'Restore from file'),
    file: 'backup.json',
  },
  'an archive to import': {
    async open(page) {
      await openSheet(page, 'vaultArchive');
      await page.getByRole('radio', { name: 'Import' }).click();
    },
    ask: (page) => pressWith(page, /Select Backup File|\.hvvault/),
    file: 'archive.hvvault',
  },
  'a transfer file': {
    async open(page) {
      await openSettings(page, 'Transfer & restore');
      await page.getByLabel('Password (min 8 characters)').fill('long enough');
    },
    ask: (page) => press(page, 'Import friends snapshot'),
    file: 'friends.json',
  },
};

/** Places where users choose a file before they have an account. Each test starts on a new device. */
export const firstFileChoices: Readonly<Record<string, Choice>> = {
  'a transfer file from the old phone': {
    open: openRestore,
    ask: (page) => pressWith(page, /Open a transfer file/),
    async use(page) {
      for (const name of ['Password of the file', 'Account password'])
        await page.getByLabel(name).fill(TEST_ACCOUNT_PASSWORD);
      await page.keyboard.press('Enter');
    },
    file: 'halvex.json',
  },
  'the profile photo of a new user': {
    async open(page) {
      await passWelcome(page);
      await makeAccount(page, 'new_face');
      await press(page, 'Next');
      await press(page, 'Next');
    },
    ask: (page) => pressWith(page, /Tap to upload a photo/),
    use: (page) => press(page, 'Save and continue'),
    file: 'me.png',
  },
};

/** Opens the file chooser. Then calls `answer` with a JavaScript expression that finds the page's input field for files. */
async function asked({ ask }: Choice, page: Page, answer: (field: string) => Promise<unknown>): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await ask(page);
  await chooser;
  await answer('document.querySelector("input[type=file]")');
}

/** Closes the file chooser without choosing a file. */
export const cancel = (choice: Choice, page: Page): Promise<void> =>
  asked(choice, page, (field) => page.evaluate(`${field}.dispatchEvent(new Event('cancel'))`));

/**
 * Chooses a file that cannot be read. Where the app reads a file as soon as it is chosen, this is a folder. Elsewhere it is a file that is
 * deleted after it was chosen.
 */
export async function chooseUnreadable(choice: Choice, page: Page): Promise<void> {
  const { file, use } = choice;
  const place = mkdtempSync(join(tmpdir(), 'halvex-files-'));
  const path = join(place, file);
  if (use) writeFileSync(path, 'as it was');
  else mkdirSync(path);
  await asked(choice, page, async (field) => {
    const devTools = await page.context().newCDPSession(page);
    const { result } = await devTools.send('Runtime.evaluate', { expression: field });
    // Playwright cannot choose a folder here, so use DevTools.
    await devTools.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId });
    // Read the file's size before the file is deleted. Otherwise the browser would treat it as empty.
    const functionDeclaration = 'function () { return this.files[0].size; }';
    await devTools.send('Runtime.callFunctionOn', { objectId: result.objectId, functionDeclaration });
    await devTools.detach();
  });
  if (use) rmSync(path);
  await use?.(page);
  rmSync(place, { recursive: true, force: true });
}
