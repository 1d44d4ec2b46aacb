/** Tests one user with two tabs: each change in one shows in the other. */
import type { Locator, Page } from 'playwright';
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { inMenuOf, inMessageMenu, leaveThread, message, openSettings, openThread, write } from './steps';
import { startAppForFile } from './testApp';

/**
 * Drives two pages of Ada's browser context through two tables of cases: the first function of a
 * case makes a change in `ada.page`, and the second waits until `other` shows it. The cases share
 * these pages and build on each other in table order. The draft typed in `besideTheList`, for
 * example, is continued, sent, edited, pinned and deleted in `inTheChat`, so moving one case can
 * break later ones. The last test calls the app's services in both pages at once.
 */
const app = await startAppForFile();
const [ada] = await app.twoUsers();
const other = await ada.context.newPage();
await other.goto(app.origin);
await other.getByRole('heading', { name: /^Chats/ }).waitFor();

/**
 * Matches either name, because the first two cases rename ben_k to Benny and back, and later
 * checks must find the same row.
 */
const row = (page: Page) =>
  page
    .getByRole('main')
    .getByRole('listitem')
    .filter({ hasText: /ben_k|Benny/ });
const field = (page: Page) => page.getByLabel('Message…');
const mark = (page: Page, name: string | RegExp) => row(page).getByRole('img', { name });
const gone = (shown: Locator) => shown.waitFor({ state: 'detached' });
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

/**
 * Takes in `of` the name that the row shows at this moment, hence 'Benny' when the nickname is
 * removed. An empty `text` brings back ben_k.
 */
async function setRemark(page: Page, of: string, text: string) {
  await inMenuOf(page, of, 'Set remark');
  const sheet = page.getByRole('dialog', { name: 'Contact' });
  await sheet.getByRole('textbox').fill(text);
  await sheet.getByRole('button', { name: 'Save' }).click();
  await gone(sheet);
}
async function schedule(page: Page, text: string) {
  await field(page).fill(text);
  await button(page, 'Send').click({ button: 'right' });
  const sheet = page.getByRole('dialog', { name: 'Schedule Send' });
  await sheet.getByRole('button', { name: 'Schedule' }).click();
  await gone(sheet);
}

/**
 * Despite its name, `isDone` makes the change, and it gets Ada's first page. `shows` gets the
 * other page and rejects after a timeout if the change does not appear there.
 */
type Case = [what: string, isDone: (page: Page) => Promise<unknown>, shows: (page: Page) => Promise<unknown>];

/** Changes that the user makes in one tab while the other tab shows the list of chats. */
const besideTheList: Case[] = [
  [
    'a nickname that the user gives a friend',
    (page) => setRemark(page, 'ben_k', 'Benny'),
    (page) => row(page).getByText('Benny').waitFor(),
  ],
  ['a removed nickname', (page) => setRemark(page, 'Benny', ''), (page) => row(page).getByText('ben_k').waitFor()],
  ['a pinned chat', (page) => inMenuOf(page, 'ben_k', 'Pin'), (page) => mark(page, 'Pinned').waitFor()],
  ['a muted chat', (page) => inMenuOf(page, 'ben_k', 'Mute'), (page) => mark(page, 'Muted').waitFor()],
  ['an archived chat', (page) => inMenuOf(page, 'ben_k', 'Archive'), (page) => gone(row(page))],
  [
    'a chat that leaves the archive',
    async (page) => {
      // An archived chat is missing from the list, so the archive is opened first. Going back at
      // the end leaves the list open for the next case.
      await button(page, /^Archived/).click();
      await inMenuOf(page, 'ben_k', 'Unarchive');
      await button(page, /^Back to chats/).click();
    },
    (page) => row(page).waitFor(),
  ],
  [
    'a chat marked as unread',
    (page) => inMenuOf(page, 'ben_k', 'Mark as unread'),
    (page) => mark(page, /^1 unread/).waitFor(),
  ],
  ['a chat marked as read', (page) => inMenuOf(page, 'ben_k', 'Mark as read'), (page) => gone(mark(page, /unread/))],
  [
    'a draft',
    async (page) => {
      await openThread(page, 'ben_k');
      await field(page).fill('half a thought');
      await leaveThread(page);
    },
    (page) => row(page).getByText('half a thought').waitFor(),
  ],
];

/** Changes that the user makes in one tab while both tabs show the same chat. */
const inTheChat: Case[] = [
  [
    'a draft that is continued in the other tab',
    (page) => openThread(page, 'ben_k'),
    async (page) => {
      await openThread(page, 'ben_k');
      await expect.poll(() => field(page).inputValue()).toBe('half a thought');
    },
  ],
  [
    'a draft that is sent',
    (page) => write(page, 'half a thought'),
    async (page) => {
      await message(page, 'half a thought').waitFor();
      // The other tab still held the draft from the case before. If it stayed there, the text
      // could be sent twice.
      await expect.poll(() => field(page).inputValue()).toBe('');
    },
  ],
  [
    'an edited message',
    async (page) => {
      await inMessageMenu(page, 'half a thought', 'Edit');
      await write(page, 'a whole one');
    },
    (page) => message(page, 'a whole one').waitFor(),
  ],
  [
    'a scheduled message',
    (page) => schedule(page, 'good night'),
    (page) => button(page, /^Scheduled messages: 1/).waitFor(),
  ],
  [
    'a cancelled scheduled message',
    async (page) => {
      await button(page, /^Scheduled messages: 1/).click();
      const sheet = page.getByRole('dialog');
      await sheet.getByRole('listitem').getByRole('button', { name: 'Cancel' }).click();
      await sheet.getByRole('button', { name: 'Close' }).click();
      await gone(sheet);
    },
    (page) => gone(button(page, /^Scheduled messages/)),
  ],
  [
    'an answer of the assistant',
    (page) => write(page, '@ai 提醒我后天上午9:30交报告'),
    (page) => page.getByRole('article', { name: 'Private AI Assistant: 📅 日程卡片' }).waitFor(),
  ],
  [
    'a pinned message',
    (page) => inMessageMenu(page, 'a whole one', 'Pin'),
    (page) => page.getByRole('button', { name: /Pinned/ }).waitFor(),
  ],
  [
    'a larger text size',
    async (page) => {
      // The setting is outside the chat, so the case walks there and back: the next one needs the
      // message in view again.
      await leaveThread(page);
      await openSettings(page, 'Chat text size');
      await page.getByRole('radio', { name: 'L', exact: true }).click();
      await page.getByRole('navigation').getByRole('button', { name: /Chats/ }).click();
      await openThread(page, 'ben_k');
    },
    (page) =>
      expect.poll(() => message(page, 'a whole one').evaluate((text) => getComputedStyle(text).fontSize)).toBe('18px'),
  ],
  [
    'a message that is deleted on this device',
    (page) => inMessageMenu(page, 'a whole one', 'Delete (this device)'),
    (page) => gone(message(page, 'a whole one')),
  ],
  [
    'a friend who is blocked while the other tab writes to them',
    async (page) => {
      // Uses `other` directly, not `page`: the block has to hit the other tab while it holds a
      // half-typed message.
      await field(other).fill('are you');
      await leaveThread(page);
      await inMenuOf(page, 'ben_k', 'Block');
      await page.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
    },
    async (page) => {
      // Nothing is clicked in the other tab to leave the chat, so seeing this heading means that
      // the app closed it by itself.
      await page.getByRole('heading', { name: /^Chats/ }).waitFor();
      await gone(row(page));
      await openSettings(page, 'Blocked');
      await page.getByRole('button', { name: 'Unblock' }).waitFor();
    },
  ],
];

test.each([...besideTheList, ...inTheChat])(
  'a change in one tab shows in the other one: %s',
  async (_what, isDone, shows) => {
    await isDone(ada.page);
    await shows(other);
  },
);

test('posts that two tabs publish at the same time show in both tabs', async () => {
  const publish = async (page: Page, text: string) =>
    (await appIn(page)).evaluate(
      ({ services }, text) =>
        services.momentsActions.publish({ text, images: [], visibility: 'all', selectedDids: [], reminderDids: [] }),
      text,
    );
  // One digit each, '0' to '9', so that sorting as text keeps their order; '10' would come before
  // '2'. Odd numbers go to `other`, even ones to `ada.page`.
  const texts = Array.from({ length: 10 }, (_, i) => `${i}`);
  await Promise.all(texts.map((text, i) => publish(i % 2 ? other : ada.page, text)));
  // Sorts, because the order in which the posts of two tabs arrive is open. `map` makes a new
  // array, so the sort leaves the store's own list alone.
  const posts = async (page: Page) =>
    (await appIn(page)).evaluate(({ store }) =>
      store
        .get()
        .moments.posts.map(({ text }) => text)
        .sort(),
    );
  // Demands exactly the ten texts in each tab: a post that is lost to the other tab's write or
  // stored twice fails here.
  for (const page of [ada.page, other]) await expect.poll(() => posts(page)).toEqual(texts);
});
