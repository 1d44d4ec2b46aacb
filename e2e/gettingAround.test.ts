/** Tests moving between screens: in a wide window, by keyboard, and with the Back button. */
import type { Page } from 'playwright';
import { test } from 'vitest';
import type { ChatMessage } from '../src/foundation/records';
import { appIn } from './appInPage';
import { startAppForFile } from './testApp';

/**
 * The tests of this file share one app and run at the same time, so they must not share a user:
 * each registers a name of its own.
 */
const app = await startAppForFile();

/**
 * Pads to 32 characters, so 7 becomes 31 zeros and a 7. The same number gives the same DID, which
 * ties a contact to its messages.
 */
const didOf = (i: number) => `did:quor:${String(i).padStart(32, '0')}`;
/** A user with 50 chats. The first one contains many messages. */
async function busyUser(name: string): Promise<Page> {
  const { page } = await app.newUser(name, { reducedMotion: 'no-preference' });
  // The full stop ends the number. Names are matched as substrings, so without it "Friend 1" would
  // also match "Friend 15".
  const friends = Array.from({ length: 50 }, (_, i) => ({ did: didOf(i), name: `Friend ${i}.` }));
  const long = Array.from({ length: 90 }, (_, i): ChatMessage => {
    const text = `Line ${i}. ${'And so it goes on. '.repeat(i % 9)}`;
    return { id: i + 1, text, sender: '', senderDid: didOf(0), time: '', isSelf: false };
  });
  // The callback runs in the browser and can't see variables of the test, so the data must be
  // passed as an argument.
  await (await appIn(page)).evaluate(
    ({ store }, { friends, long }) => {
      store.set('conversations', { [friends[0]!.did]: long });
      store.set('contacts', friends);
    },
    { friends, long },
  );
  await page.getByRole('button', { name: 'Friend 0.' }).waitFor();
  return page;
}
const field = (page: Page) => page.getByLabel('Message…');
/**
 * An element without an aria-label is identified by its text. After resizing, the test expects the
 * draft itself here.
 */
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent);

test.concurrent('in a wide window the list of chats stays beside the open chat; making the window narrower keeps the scroll position and the draft', async ({
  expect,
}) => {
  const page = await busyUser('cal_m');
  await page.setViewportSize({ width: 1280, height: 800 });
  const list = page.getByRole('region', { name: 'Chats' });
  const chat = (i: number) => list.getByRole('button', { name: `Friend ${i}.` });
  const isOpen = (i: number) =>
    page
      .getByRole('main')
      .getByRole('heading', { name: `Friend ${i}.` })
      .waitFor();
  const top = () => list.evaluate((element) => element.scrollTop);

  // Row 15 lies below the visible part, so the click scrolls the list. Row 13 is then already in
  // view, and opening it must leave the scroll position as it was.
  await chat(15).click();
  await isOpen(15);
  const before = await top();
  expect(before).toBeGreaterThan(0);
  await chat(13).click();
  await isOpen(13);
  expect([await top(), await chat(13).getAttribute('aria-current')]).toEqual([before, 'true']);
  // The arrow keys move through the list, and typed letters go to the open chat.
  await chat(13).focus();
  for (const i of [12, 11]) {
    // The second ArrowUp works only if opening a chat with Enter leaves the focus in the list: 13
    // to 12, then 12 to 11.
    await page.keyboard.press('ArrowUp');
    await page.keyboard.press('Enter');
    await isOpen(i);
  }
  await page.keyboard.type('hi');
  await expect.poll(() => field(page).inputValue()).toBe('hi');

  await chat(0).click();
  await isOpen(0);
  await field(page).fill('half a thought');
  const log = page.getByRole('log');
  // A negative offset moves up from the newest message, because this log has its scroll origin at
  // the bottom.
  await log.evaluate((element) => element.scrollTo(0, -1_500));
  // Finds the message at the centre of the log. A pixel offset would not do, because text wraps
  // differently at another width.
  const looksAt = () =>
    log.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      const middle = document.elementsFromPoint(left + width / 2, top + height / 2);
      return middle.find((row) => row.matches('[data-msg-id]'))?.getAttribute('data-msg-id');
    });
  let seen = await looksAt();
  // Wait until the list is still: rows are measured when they become visible, which may move the others.
  const liesStill = async () => {
    const before = seen;
    seen = await looksAt();
    // Two misses in a row must not count as lying still, hence the check for undefined.
    return seen !== undefined && seen === before;
  };
  await expect.poll(liesStill).toBe(true);
  // At 420 the list must be hidden and at 1280 visible again, with the same message in the middle
  // both times.
  for (const width of [420, 1280]) {
    await page.setViewportSize({ width, height: 800 });
    await expect.poll(() => list.isVisible()).toBe(width > 1000);
    await expect.poll(looksAt).toBe(seen);
    expect(await focused(page)).toBe('half a thought');
  }
  // Five chats were opened in turn, yet one step back leaves them all: changing chats in a wide
  // window must not add history entries.
  await page.goBack();
  await page.getByText('Choose a chat').waitFor();
});

test.concurrent('Back closes a sheet, the search and the archive before it leaves the app', async ({ expect }) => {
  const page = await busyUser('dee_o');
  await (await appIn(page)).evaluate(({ store }) =>
    store.set('contacts', (all) => all.map((one, i) => (i ? one : { ...one, archived: true }))),
  );
  const isHome = () => page.getByRole('heading', { name: /^Chats/ }).waitFor();

  await page.getByRole('button', { name: 'Add Friend', exact: true }).click();
  const sheet = page.getByRole('dialog', { name: 'Add Friend' });
  await sheet.waitFor();
  await page.goBack();
  // Wait until the sheet is gone, or the next steps could meet it while it is still closing.
  await sheet.waitFor({ state: 'detached' });

  await page.getByLabel('Search chats and contacts').click();
  await page.getByRole('button', { name: 'Cancel' }).waitFor();
  await page.goBack();
  await page.getByRole('button', { name: 'Cancel' }).waitFor({ state: 'detached' });

  // This builds three levels, archive, chat and menu, which the three Back steps below take down
  // in reverse order.
  await page.getByRole('button', { name: /^Archived/ }).click();
  await page.getByRole('button', { name: 'Friend 0.' }).click();
  await page.getByRole('button', { name: 'More' }).click();
  const menu = page.getByRole('dialog', { name: 'Friend 0.' });
  await menu.waitFor();
  await page.goBack();
  await menu.waitFor({ state: 'detached' });
  await page.goBack();
  await page.getByRole('heading', { name: 'Archived' }).waitFor();
  await page.goBack();
  await isHome();
  // Closing all chats and sheets has also removed their entries from the browser's history.
  await expect.poll(() => page.evaluate(() => history.state?.hvDepthV1 ?? 0)).toBe(0);
});

test.concurrent('the Tab key skips the list of chats in one step, and returns to the row that had the focus', async ({
  expect,
}) => {
  const page = await busyUser('eve_p');
  await page.getByRole('tab', { name: 'All' }).focus();
  await page.keyboard.press('Tab');
  // The list is a single Tab stop, and the arrow keys move within it. Two steps down lead from
  // Friend 0 to Friend 2, which must then be the row that Shift+Tab returns to.
  expect(await focused(page)).toContain('Friend 0.');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Tab');
  expect(await focused(page)).toContain('Chats');
  await page.keyboard.press('Shift+Tab');
  expect(await focused(page)).toContain('Friend 2.');
  await page.keyboard.press('Shift+Tab');
  expect(await focused(page)).toBe('All');

  // After two sheets in a row, the focus returns to the element that opened the first one.
  await page.keyboard.press('Tab');
  // Shift+F10 is the keyboard's way to open a context menu, here that of the focused row.
  await page.keyboard.press('Shift+F10');
  await page.getByRole('button', { name: 'Set remark' }).click();
  await page.getByRole('dialog').getByRole('textbox').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => focused(page)).toContain('Friend 2.');
});
