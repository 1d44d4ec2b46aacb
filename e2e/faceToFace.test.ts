/** Somebody has the old phone in one hand and the new one in the other. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { appIn } from './appInPage';
import { leaveThread, openSettings, openThread, PASSWORD, write } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp();
});
afterEach(() => app?.stop());

const NEW_PASSWORD = 'paper boat';
const SECRET_WORD = 'zanzibar';

const openTransfer = async (page: Page, side: RegExp) => {
  await openSettings(page, 'Transfer & restore');
  await page.getByRole('button', { name: 'Start now' }).click();
  await page.getByRole('button', { name: side }).click();
};

/** Answers its picture. */
async function showCode({ page }: Person): Promise<Buffer> {
  await openTransfer(page, /^This is the old device/);
  await page.getByRole('alertdialog').getByRole('textbox').fill(PASSWORD);
  await page.keyboard.press('Enter');
  const code = page.getByRole('img', { name: 'QuorSync Pairing QR' });
  await code.waitFor();
  return code.screenshot();
}

async function scan({ page }: Person, picture: Buffer): Promise<void> {
  await page.getByLabel('Set the password of this new device').fill(NEW_PASSWORD);
  await page.getByRole('button', { name: 'Scan the code on the old device' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Select from Album' }).click();
  await (await chooser).setFiles({ name: 'code.png', mimeType: 'image/png', buffer: picture });
}

async function digitsOn({ page }: Person): Promise<string> {
  const text = await page
    .getByRole('dialog')
    .getByText(/\d{3} \d{3}/)
    .innerText();
  return /\d{3} \d{3}/.exec(text)![0];
}
const answer = ({ page }: Person, name: 'No' | 'Yes, send everything') =>
  page.getByRole('button', { name, exact: true }).click();
const replaceAccount = ({ page }: Person, handle: string) =>
  page
    .getByRole('alertdialog')
    .getByRole('button', { name: `Open @${handle}` })
    .click();

const accountOn = async ({ page }: Person) =>
  (await appIn(page)).evaluate(({ store }) => {
    const { myIdentity, myQuorId, conversations, contacts } = store.get();
    return {
      did: myIdentity?.did,
      quorId: myQuorId,
      nickname: myIdentity?.nickname,
      messages: Object.values(conversations).flat().length,
      contacts: contacts.length,
    };
  });

/** Two megabytes of it. */
async function giveHistory({ page }: Person): Promise<void> {
  await (await appIn(page)).evaluate(async ({ store, services }, word) => {
    const { myIdentity, contacts } = store.get();
    const friend = contacts[0]!.did;
    const rows = Array.from({ length: 400 }, (_, i) => ({
      id: 1_700_000_000_000 + i,
      sender: 'me',
      senderDid: myIdentity!.did,
      text: `${word} ${i} ${'x'.repeat(5_000)}`,
      time: '12:00',
      isSelf: true,
    }));
    store.set('conversations', (all) => ({ ...all, [friend]: [...rows, ...(all[friend] ?? [])] }) as typeof all);
    await services.stateSaver.save();
  }, SECRET_WORD);
}

test('an account moves to the device that its user sees, and to no other; the gateway learns nothing of it', async () => {
  const [ada, ben] = await app.twoUsers();
  const cal = await app.newUser('cal_m');
  await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    await services.groupActions.handleCreateGroup('Trip', [store.get().contacts[0]!.did]);
  });
  await leaveThread(ada.page);
  await giveHistory(ada);
  const [old, stranger] = [await accountOn(ada), await accountOn(cal)];

  let code = await showCode(ada);
  await openTransfer(cal.page, /^This is the new device/);
  await scan(cal, code);
  expect(await digitsOn(ada)).toBe(await digitsOn(cal));
  await answer(ada, 'No');
  await cal.page.getByText('The connection ended before everything was stored').waitFor();
  expect(await accountOn(cal)).toEqual(stranger);

  await ada.page.getByRole('button', { name: 'Make a new code' }).click();
  const next = ada.page.getByRole('img', { name: 'QuorSync Pairing QR' });
  await next.waitFor();
  code = await next.screenshot();
  await scan(cal, code);
  expect(await digitsOn(ada)).toBe(await digitsOn(cal));
  await answer(ada, 'Yes, send everything');
  await ada.page.getByText('It is done once the new device confirms').waitFor();
  expect(await ada.page.getByText('The new device has stored everything.').count()).toBe(0);
  await replaceAccount(cal, ada.name);
  await ada.page.getByText('The new device has stored everything.').waitFor();

  const figures = cal.page.getByRole('dialog').locator('dl > div');
  await figures.first().waitFor();
  expect(await figures.allInnerTexts()).toEqual(['1\nFriends', `${old.messages}\nMessages`, '1\nGroups']);
  await cal.page.getByRole('button', { name: 'Start using this device' }).click();
  await cal.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  expect(await accountOn(cal)).toEqual(old);

  await openThread(ben.page, ada.name);
  await write(ben.page, 'is this your new phone?');
  await expect.poll(async () => (await accountOn(cal)).messages).toBeGreaterThan(old.messages);

  const { frames, settings } = app.gateway;
  const files = readdirSync(settings.dataDir, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  const everything = [
    JSON.stringify(frames),
    ...files.map((one) => readFileSync(join(one.parentPath, one.name), 'latin1')),
  ];
  expect(frames.filter(({ action }) => action === 'Meet').length).toBeGreaterThan(3);
  for (const told of ['a=fingerprint', SECRET_WORD]) expect(everything.some((one) => one.includes(told))).toBe(false);
});
