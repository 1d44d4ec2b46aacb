/** Functions by which end-to-end tests move an account directly from an old device to a new one. */
import type { Page } from 'playwright';
import { appIn } from './appInPage';
import { openSettings, TEST_ACCOUNT_PASSWORD } from './steps';

const openTransfer = async (page: Page, side: RegExp) => {
  await openSettings(page, 'Transfer & restore');
  await page.getByRole('button', { name: 'Start now' }).click();
  await page.getByRole('button', { name: side }).click();
};

/** Enters the password, which the app asks for before it shows a QR code. Returns a picture of the code. */
export async function confirmTransfer(page: Page): Promise<Buffer> {
  await page.getByRole('alertdialog').getByRole('textbox').fill(TEST_ACCOUNT_PASSWORD);
  await page.keyboard.press('Enter');
  const code = page.getByRole('img', { name: 'QuorSync Pairing QR' });
  await code.waitFor();
  return code.screenshot();
}

export async function showTransferCode(page: Page): Promise<Buffer> {
  await openTransfer(page, /^This is the old device/);
  return confirmTransfer(page);
}

/** Scans the old device's QR code on the new device. Can be repeated after a failed attempt. */
export async function scanTransferCode(page: Page, picture: Buffer, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  const field = page.getByLabel('Enter your password of the old device');
  if (!(await field.isVisible())) await openTransfer(page, /^This is the new device/);
  await field.fill(password);
  await page.getByRole('button', { name: 'Scan the code on the old device' }).click();
  await chooseCode(page, picture);
}

/** On a new device: scans the old device's QR code by a button of the sign-in screen. */
export async function scanAtGate(page: Page, picture: Buffer, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  await page.getByRole('button', { name: 'Scan Device Migration QR' }).click();
  await chooseCode(page, picture);
  await page.getByLabel('Enter your password of the old device').fill(password);
  await page.getByRole('button', { name: 'Connect to the old device' }).click();
}

async function chooseCode(page: Page, picture: Buffer) {
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Select from Album' }).click();
  await (await chooser).setFiles({ name: 'code.png', mimeType: 'image/png', buffer: picture });
}

/** The six digits that both devices show, so that the user can compare them. */
export async function digitsOn(page: Page): Promise<string> {
  const text = await page
    .getByRole('dialog')
    .getByText(/\d{3}\s\d{3}/)
    .innerText();
  return text.replace(/\D/g, '');
}

export const answerCode = (page: Page, name: 'No' | 'Yes, send everything'): Promise<void> =>
  page.getByRole('button', { name, exact: true }).click();

/** Adds `count` messages of 5 kB each, in chats of at most 1,000 messages. */
export const fillWithHistory = async (page: Page, count: number, word = 'hello'): Promise<void> =>
  (await appIn(page)).evaluate(
    async ({ store, services }, { count, word }) => {
      const senderDid = store.get().myIdentity!.did;
      const row = { sender: '', senderDid, time: '12:00', isSelf: true };
      const text = (i: number) => `${word} ${i} ${'x'.repeat(5_000)}`;
      for (let from = 0; from < count; from += 1_000) {
        const did = `did:quor:${String(10 + from / 1_000).repeat(16)}`;
        const length = Math.min(1_000, count - from);
        const rows = Array.from({ length }, (_, i) => ({ ...row, id: 1_700_000_000_000 + i, text: text(from + i) }));
        store.set('contacts', (all) => [...all, { did, name: `Friend ${from}` }]);
        store.set('conversations', (all) => ({ ...all, [did]: rows }));
      }
      await services.stateSaver.save();
    },
    { count, word },
  );
