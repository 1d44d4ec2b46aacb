/** Tests safety numbers, by which two people check that nobody intercepts their messages. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { acceptFriend, askToBeFriend, leaveThread, openSafetyNumber, openThread, reload, rowsOf, write } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();

const sheet = (page: Page) => page.getByRole('dialog', { name: 'Safety number' });
const mark = (page: Page) => page.getByRole('img', { name: 'Safety number verified' });

test('both friends see the same safety number; the chat stays verified when their encrypted session is rebuilt', async () => {
  const [[ada, ben], other] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
  await openThread(ada.page, ben.name);
  await openThread(ben.page, ada.name);
  const number = await openSafetyNumber(ada.page);
  // Ben's sheet stays open from here on; the end of the test uses it to rebuild the session.
  expect(await openSafetyNumber(ben.page)).toBe(number);

  const theirs = sheet(ada.page).getByLabel('Compare with their number');
  const confirm = sheet(ada.page).getByRole('button', { name: /Mark as verified|Confirm match/ });
  // Changes only the last digit d, to 9 - d: 3 becomes 6, and 0 becomes 9. The result always
  // differs, since no whole number equals 9 minus itself.
  await theirs.fill(number.replace(/\d$/, (digit) => String(9 - Number(digit))));
  await sheet(ada.page).getByText('Safety numbers do not match.').waitFor();
  expect(await confirm.isDisabled()).toBe(true);
  // The field must also accept the number in its prefixed form without spaces, which is what
  // `scanning.test.ts` puts into a QR code.
  await theirs.fill(`hv-sn:v1:${number.replaceAll(' ', '')}`);
  await sheet(ada.page).getByText('Numbers match').waitFor();
  await confirm.click();
  await sheet(ada.page).getByRole('button', { name: 'Verified' }).waitFor();
  await ada.page.keyboard.press('Escape');
  await mark(ada.page).waitFor();
  await sheet(ada.page).waitFor({ state: 'detached' });
  // The mark must come back after a reload, so it cannot live only in the page's memory.
  await reload(ada.page);
  await openThread(ada.page, ben.name);
  await mark(ada.page).waitFor();

  // Another friend has another safety number, and is not verified.
  await leaveThread(ada.page);
  await askToBeFriend(other.page, ada.name);
  await acceptFriend(ada.page, other.name);
  await ada.page.getByRole('heading', { name: other.name }).waitFor();
  // Polls, because the mark of the chat that was open before may take a moment to disappear.
  await expect.poll(() => mark(ada.page).count()).toBe(0);
  expect(await openSafetyNumber(ada.page)).not.toBe(number);
  await sheet(ada.page).getByRole('button', { name: 'Close' }).click();
  await leaveThread(ada.page);
  // Going back to Ben shows that the mark belongs to his chat, and that looking at an unverified
  // friend has not cleared it.
  await openThread(ada.page, ben.name);
  await mark(ada.page).waitFor();

  await sheet(ben.page).getByRole('button', { name: 'Re-calibrate Private Channel' }).click();
  await ben.page.getByRole('alertdialog').getByRole('button', { name: 'Confirm reconnect' }).click();
  await sheet(ben.page).waitFor({ state: 'detached' });
  await ben.page
    .getByRole('log')
    .getByText(/Encrypted session rebuilt/)
    .waitFor();
  // A message that arrives after the rebuild shows that Ada's app can use the new session.
  await write(ada.page, 'still us');
  await expect.poll(() => rowsOf(ben.page)).toContain('still us');
  // The safety number has not changed, so the chat is still verified.
  await mark(ada.page).waitFor();
  // `count()` looks once and does not wait. It therefore comes after the message has arrived, when
  // a warning would have had time to appear.
  expect(await ada.page.getByRole('alert').filter({ hasText: 'Safety number changed' }).count()).toBe(0);
});
