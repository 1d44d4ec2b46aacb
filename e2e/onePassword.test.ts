/** Tests that an account has the same password on all its devices, however they were added. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { fetchCloudCopy } from '../src/vault/cloudCopy';
import { buildEncryptedMigrationPayload } from '../src/vault/migrationLink';
import { eventually } from './eventually';
import { answerCode, scanTransferCode, showTransferCode } from './sideBySide';
import {
  openRestore,
  openSettings,
  restoreByHandle,
  restoreByWords,
  revealWords,
  signOut,
  signUp,
  TEST_ACCOUNT_PASSWORD,
  unlock,
} from './steps';
import { startAppForFile } from './testApp';
import { arrives, openFile, readFile, typeAnswer, writeFile } from './transferFile';

/**
 * Has to differ from the account's password, because the checks below tell the two apart by which
 * of them opens the cloud copy.
 */
const PASSWORD_OF_TEMPORARY_ACCOUNT = 'asdfgh';
const app = await startAppForFile();
const chats = (page: Page) => page.getByRole('heading', { name: /^Chats/ });

test("a device that joins an account opens with the account's password, and the account can be restored when all devices are gone", async () => {
  const [ada, ben] = await app.twoUsers();
  // A string in answer counts as a refusal and anything else as an opened copy, so a wrong
  // password gives false here.
  const opensCopy = async (password: string) =>
    typeof (await fetchCloudCopy({ httpBase: app.origin }, ada.name, password)) !== 'string';
  await openSettings(ada.page, 'Transfer & restore');
  const file = await writeFile(ada.page);
  const words = await revealWords(ada.page);
  await ada.page.reload();
  // The code has a passphrase of its own. The last of the ways below therefore types two
  // passwords: this one for the code, and the account's for the new device.
  const code = await buildEncryptedMigrationPayload({ mnemonic: words, quorId: ada.name, passphrase: 'for the code' });

  // Each way starts on the page that `openRestore` leaves open. The loop below then waits and
  // checks in the same manner for all four.
  const ways: [way: string, join: (page: Page) => Promise<void>][] = [
    ['handle and password', (page) => restoreByHandle(page, ada.name)],
    ['recovery phrase', (page) => restoreByWords(page, words)],
    ['transfer file', (page) => openFile(page, file)],
    [
      'pairing code',
      async (page) => {
        await page.getByRole('button', { name: /Restore with your 12 words/ }).click();
        // The pairing code goes into the field for the 12 words.
        await page.getByLabel('Enter 12-word mnemonic').fill(code);
        await page.getByLabel('Pairing password').fill('for the code');
        await page.getByLabel('Account password').fill(TEST_ACCOUNT_PASSWORD);
        await page.getByRole('button', { name: 'Sign in and sync friends' }).click();
      },
    ],
  ];
  await Promise.all(
    ways.map(async ([way, join]) => {
      const { page, context } = await app.newDevice(way);
      await openRestore(page);
      await join(page);
      await chats(page).waitFor();
      // Joining alone would not show which password the device has kept, so it is locked and
      // opened again.
      await signOut(page);
      await unlock(page);
      await context.close();
    }),
  );
  // Joining in four ways must leave the password of the cloud copy as it was.
  expect(await opensCopy(TEST_ACCOUNT_PASSWORD)).toBe(true);

  // The user confuses the passwords: they type that of the temporary account on this device instead of that of the account in the file.
  const laptop = await app.newDevice('tmp_laptop');
  await signUp(laptop.page, 'tmp_laptop', PASSWORD_OF_TEMPORARY_ACCOUNT);
  await openSettings(laptop.page, 'Transfer & restore');
  await arrives(laptop.page, async () => {
    await readFile(laptop.page, file);
    await typeAnswer(laptop.page, /^Password of the account that moves here/, PASSWORD_OF_TEMPORARY_ACCOUNT);
  });
  const question = `What is the password of @${ada.name}?`;
  // The wrong password does not end the move: the app asks for the right one, and until then the
  // cloud copy must still open with the old password alone.
  await laptop.page.getByRole('alertdialog', { name: question }).waitFor();
  expect([await opensCopy(PASSWORD_OF_TEMPORARY_ACCOUNT), await opensCopy(TEST_ACCOUNT_PASSWORD)]).toEqual([
    false,
    true,
  ]);
  // The question has to outlast a reload, so that the user can still correct the password later.
  await laptop.page.reload();
  await typeAnswer(laptop.page, question, TEST_ACCOUNT_PASSWORD);
  await laptop.page.getByText('This device now uses the new password').waitFor();
  await signOut(laptop.page);
  await unlock(laptop.page);

  // Now move the account from the phone to a tablet by a code, without a file.
  const tablet = await app.newDevice('tmp_tablet');
  await signUp(tablet.page, 'tmp_tablet', PASSWORD_OF_TEMPORARY_ACCOUNT);
  // The inner call runs first: the phone has to show its code before the tablet can scan it. Only
  // then is there a question to answer on the phone.
  await scanTransferCode(tablet.page, await showTransferCode(ada.page));
  await answerCode(ada.page, 'Yes, send everything');
  await tablet.page.getByRole('button', { name: `Open @${ada.name}` }).click();
  await ada.page.getByText('The new device has stored everything.').waitFor();
  await tablet.page.getByRole('button', { name: 'Start using this device' }).click();
  await chats(tablet.page).waitFor();
  await signOut(tablet.page);
  await unlock(tablet.page);
  // The four devices from the loop are closed already. With these three gone as well, no open
  // device is left from which `last` could get the account.
  for (const { context } of [ada, laptop, tablet]) await context.close();

  const last = await app.newDevice('last');
  await openRestore(last.page);
  await restoreByHandle(last.page, ada.name);
  await chats(last.page).waitFor();
  await eventually(() => last.page.getByRole('main').getByText(ben.name, { exact: true }).first().waitFor());
});
