/** Tests calls of a user with two tabs: they take place in the tab that the user looks at. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { leaveThread, makeGroup, openThread } from './steps';
import { startAppForFile } from './testApp';

/**
 * Drives two tabs of Ada, `first` and `second`, against one page of Ben, and reads from each tab's
 * store whether it holds the lead. The tests run in order on the same pages: open threads and the
 * tab used last carry over from one test to the next, so a test moved or run alone may start from
 * the wrong state.
 */
const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();
const first = ada.page;
const second = await ada.context.newPage();
await second.goto(app.origin);
await second.getByRole('heading', { name: /^Chats/ }).waitFor();

const leads = async (page: Page) => (await appIn(page)).evaluate(({ store }) => store.get().isCryptoLeader);
const call = (page: Page) => page.getByRole('button', { name: 'Voice call' }).click();
/**
 * A dialog counts as a call if it has an End or a Decline button, so this matches a ringing call
 * as well as an accepted one.
 */
const callOn = (page: Page) =>
  page.getByRole('dialog').filter({ has: page.getByRole('button', { name: /End|Decline/ }) });
const stands = (page: Page) =>
  callOn(page)
    .getByText(/^\d\d:/)
    .waitFor();
/**
 * Ends the call on one side only, then waits until the dialog is gone on each given page, so that
 * no call leaks into the next test.
 */
const hangUp = async (page: Page, ...others: Page[]) => {
  await callOn(page).getByRole('button', { name: 'End' }).click();
  for (const one of [page, ...others]) await callOn(one).waitFor({ state: 'detached' });
};

test('an incoming call rings in the tab that the user looked at last', async () => {
  await openThread(ben.page, ada.name);
  await expect.poll(() => leads(second)).toBe(true);
  await call(ben.page);
  await callOn(second).getByRole('button', { name: 'Accept' }).click();
  await stands(second);
  await hangUp(second, ben.page);
});

test('a call can be started immediately in a tab that is not leading; that tab then leads until the call ends', async () => {
  await openThread(first, ben.name);
  await call(first);
  await callOn(ben.page).getByRole('button', { name: 'Accept' }).click();
  await stands(first);
  // This click in the other tab could move the lead. The fixed pause gives a wrong takeover time
  // to happen; a poll would pass at once.
  await second.getByRole('navigation').getByRole('button', { name: /Chats/ }).click();
  await second.waitForTimeout(3_000);
  expect([await leads(first), await leads(second)]).toEqual([true, false]);
  await hangUp(first, ben.page);
});

test('if another tab takes the lead while a call rings, the call can still be answered in the tab that rings', async () => {
  await call(ben.page);
  const accept = callOn(first).getByRole('button', { name: 'Accept' });
  await accept.waitFor();
  await (await appIn(second)).evaluate(({ services }) => services.session!.crypto.stealLeadership());
  // The first tab must win the lead back by itself, before anybody accepts.
  await expect.poll(() => leads(first)).toBe(true);
  await accept.click();
  await stands(first);
  await hangUp(first, ben.page);
});

test('a tab keeps the lead during a file transfer; when a call begins in another tab, that tab takes the lead and continues the transfer', async () => {
  const size = 80_000_000;
  await (await appIn(ben.page)).evaluate(async ({ store, services }, size) => {
    const part = new Uint8Array(1_000_000);
    // Repeats one block of 1 MB 80 times, which gives an 80 MB file that should still be in
    // transit when the call begins.
    const file = new File(new Array(size / part.length).fill(part), 'film.mp4');
    await services.fileTransfers.offer(store.get().activeContactDid, file);
  }, size);
  await first.getByRole('button', { name: 'Receive and save' }).click();
  const progress = async (page: Page) =>
    (await appIn(page)).evaluate(({ store }) => Object.values(store.get().fileTransfers)[0]);
  // The file was accepted in the first tab, but its progress must also show in the second. It is
  // undefined until then.
  await expect.poll(async () => (await progress(second))?.status).toBe('transferring');
  await second.getByRole('navigation').getByRole('button', { name: /Chats/ }).click();
  await second.waitForTimeout(2_000);
  expect([await leads(first), await leads(second)]).toEqual([true, false]);

  await openThread(second, ben.name);
  await call(second);
  await callOn(ben.page).getByRole('button', { name: 'Accept' }).click();
  await stands(second);
  // Measured after the call stands, so only bytes that arrive later can satisfy the poll.
  const { transferredBytes } = (await progress(second))!;
  await expect.poll(async () => (await progress(second))!.transferredBytes).toBeGreaterThan(transferredBytes);
  await hangUp(second, ben.page);
});

test('a tab in which the user starts a meeting becomes the leading tab', async () => {
  for (const page of [first, second, ben.page]) await leaveThread(page);
  await makeGroup(second, 'Weekly', [ben.name]);
  await openThread(ben.page, 'Weekly');
  await openThread(first, 'Weekly');
  // Simulate that another tab has just become the leading one.
  await (await appIn(second)).evaluate(({ services }) => services.session!.crypto.stealLeadership());
  await first.getByRole('button', { name: 'Group video meeting' }).click();
  await ben.page.getByText('1 joined').waitFor();
  expect(await leads(first)).toBe(true);
});
