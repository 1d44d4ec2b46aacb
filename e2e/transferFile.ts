/** Functions by which end-to-end tests export and import a transfer file, which moves an account to another device. */
import type { Download, Page } from 'playwright';
import { expect } from 'vitest';
import { TEST_ACCOUNT_PASSWORD } from './steps';

export const TEST_TRANSFER_FILE_PASSWORD = 'over the hills';

export const answer = (page: Page, name: string): Promise<void> =>
  page.getByRole('alertdialog').getByRole('button', { name }).click();
export const filePassword = (page: Page) => page.getByLabel('Password (min 8 characters)');

/** Types an answer into a dialog of the app. */
export async function typeAnswer(page: Page, question: string | RegExp, text: string): Promise<void> {
  const asked = page.getByRole('alertdialog', { name: question });
  await asked.getByRole('textbox').fill(text);
  await asked.getByRole('button', { name: 'OK' }).click();
}

/** Exports a transfer file. The account section of the Me tab has to be open. */
export async function exportFile(page: Page, { history = false } = {}): Promise<void> {
  await filePassword(page).fill(TEST_TRANSFER_FILE_PASSWORD);
  await page.getByRole('checkbox', { name: /Also migrate chat history/ }).setChecked(history);
  await page.getByRole('checkbox', { name: /if I lose this password/ }).check();
  await page.getByRole('button', { name: 'Export friends snapshot' }).click();
  await page.getByLabel('Enter your local password').fill(TEST_ACCOUNT_PASSWORD);
  await page.keyboard.press('Enter');
}

export async function writeFile(page: Page, { history = false } = {}): Promise<Buffer> {
  const download = page.waitForEvent('download');
  await exportFile(page, { history });
  const file = await download;
  expect(file.suggestedFilename()).toMatch(history ? /^halvex-transfer-full-/ : /^halvex-transfer-friends-/);
  await page
    .getByRole('status')
    .getByText(/^Friends snapshot downloaded/)
    .waitFor();
  return contentOf(file);
}

export async function contentOf(file: Download): Promise<Buffer> {
  const chunks = [];
  for await (const chunk of await file.createReadStream()) chunks.push(chunk);
  return Buffer.concat(chunks);
}

/** Imports a transfer file on a device that already has an account. */
export async function readFile(page: Page, buffer: Buffer, password = TEST_TRANSFER_FILE_PASSWORD): Promise<void> {
  await filePassword(page).fill(password);
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Import friends snapshot' }).click();
  await (await chooser).setFiles({ name: 'pack.json', mimeType: 'application/json', buffer });
  await answer(page, 'OK');
}

/** Restores an account from a transfer file, on the first screen of a device that was never used. */
export async function openFile(page: Page, buffer: Buffer, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: /^Open a transfer file/ }).click();
  await (await chooser).setFiles({ name: 'pack.json', mimeType: 'application/json', buffer });
  await page.getByLabel('Password of the file').fill(TEST_TRANSFER_FILE_PASSWORD);
  await page.getByLabel('Account password').fill(password);
  await page.keyboard.press('Enter');
}

/** Calls `act`, which puts an account on this device, and waits until the app has reloaded. */
export async function arrives(page: Page, act: () => Promise<void>): Promise<void> {
  const reloaded = page.waitForEvent('domcontentloaded');
  await act();
  await reloaded;
  await page.getByRole('main').first().waitFor();
}
