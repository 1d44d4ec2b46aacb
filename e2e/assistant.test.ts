/** Tests questions to the assistant, which contain "@ai" in an ordinary chat. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { acceptFriend, askToBeFriend, leaveThread, makeGroup, openThread, write } from './steps';
import { startAppForFile } from './testApp';

/**
 * Both tests run in order on one app with three users. Ada and Ben are friends from the start,
 * while Cal becomes Ada's friend in the second test, before the group is made. The first test
 * leaves its chats at the end, so that the second can begin outside them.
 */
const app = await startAppForFile();
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);

const ASSISTANT_NAME = 'Private AI Assistant';
const rows = (page: Page) => page.getByRole('log').getByRole('article');
/** Finds an answer of the assistant by its first words, using the name that a screen reader announces. */
const answer = (page: Page, start: string) => page.getByRole('article', { name: `${ASSISTANT_NAME}: ${start}` });

test('the assistant answers on this device without requests to other servers, and the friend receives only the question', async () => {
  const strange: string[] = [];
  // Addresses that begin with "data:" have the origin "null", so without the first condition they
  // would count as requests to another server.
  ada.context.on('request', (request) => {
    if (!/^(blob|data):/.test(request.url()) && new URL(request.url()).origin !== app.origin)
      strange.push(request.url());
  });
  await Promise.all([openThread(ada.page, ben.name), openThread(ben.page, ada.name)]);
  await write(ada.page, '@ai 提醒我后天上午9:30交报告');
  await answer(ada.page, '📅 日程卡片')
    .getByText(/时间：后天上午9:30[\s\S]*不会响铃/)
    .waitFor();
  expect(await ada.page.locator('details[open] li').count()).toBe(4);
  // The Tab key skips the whole list of messages in one step, even though the assistant's answer in it contains controls.
  await ada.page.getByLabel('Message…').focus();
  // Two steps back from the message field must end on the list itself. If a control inside an
  // answer were a tab stop, the focus would land there instead.
  for (let i = 0; i < 2; i++) await ada.page.keyboard.press('Shift+Tab');
  await ada.page.getByRole('log').and(ada.page.locator(':focus')).waitFor();
  await write(ada.page, 'Shall we meet at 15:30, @ai?');
  await answer(ada.page, '📅 Schedule card')
    .getByText(/When: 15:30/)
    .waitFor();
  // Two answers have arrived by now, but just one details element may be open.
  expect(await ada.page.locator('details[open]').count()).toBe(1);

  // This message is sent after both questions. Once Ben has it, three rows are expected: two
  // questions and "see you". An answer that had leaked to Ben would be a fourth.
  await write(ada.page, 'see you');
  await ben.page.getByRole('article', { name: `${ada.name}: see you` }).waitFor();
  expect(await rows(ben.page).count()).toBe(3);

  // After the reload, the answer can only come from what the device has stored.
  await ada.page.reload();
  await ada.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await openThread(ada.page, ben.name);
  await answer(ada.page, '📅 日程卡片').getByText('🤖').waitFor();
  // The check comes last, so that it also covers the requests during the reload.
  expect(strange).toEqual([]);
  await Promise.all([leaveThread(ada.page), leaveThread(ben.page)]);
});

test("group members see the assistant's answer once and can react to it, until the person who asked unsends the answer", async () => {
  await askToBeFriend(ada.page, cal.name);
  await acceptFriend(cal.page, ada.name);
  await leaveThread(cal.page);
  await makeGroup(ada.page, 'Sleep', [ben.name, cal.name]);
  await write(ada.page, '@ai 最近总是失眠怎么办');
  await answer(ada.page, '🌙').waitFor();
  // These words stand in the answer's text, by which the test finds the same answer in the pages
  // of all three members.
  const heading = '🌙【睡不着时';
  for (const { page } of [ben, cal]) {
    await openThread(page, 'Sleep');
    const row = page.getByRole('article').filter({ hasText: heading });
    await row.getByText(ASSISTANT_NAME).waitFor();
    expect(await row.count()).toBe(1);
  }
  await ben.page.getByRole('article').filter({ hasText: heading }).click({ button: 'right' });
  await ben.page.getByRole('dialog', { name: 'Message actions' }).getByRole('button', { name: '👍' }).click();
  for (const { page } of [ada, cal]) await page.getByRole('log').getByRole('button', { name: '👍' }).waitFor();

  // Ada asked the question, so Ada's menu offers "Unsend" for the answer. The row must then vanish
  // from all three pages, including Ben's, who reacted to it.
  await answer(ada.page, '🌙').click({ button: 'right' });
  await ada.page.getByRole('dialog', { name: 'Message actions' }).getByRole('button', { name: 'Unsend' }).click();
  for (const { page } of [ada, ben, cal])
    await page.getByRole('article').filter({ hasText: heading }).waitFor({ state: 'detached' });
});
