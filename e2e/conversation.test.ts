/** Tests chatting with a friend by touch, by mouse, and by keyboard alone. */
import type { CDPSession, Locator } from 'playwright';
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { acceptFriend, askToBeFriend, inMessageMenu, leaveThread, message, openThread, rowsOf, write } from './steps';
import { type Person, startAppForFile } from './testApp';

const app = await startAppForFile();
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
await askToBeFriend(ada.page, cal.name);
await acceptFriend(cal.page, ada.name);
await openThread(ada.page, ben.name);
await openThread(ben.page, ada.name);

const field = ({ page }: Person) => page.getByLabel('Message…');

test('both friends see an edited message with its former text, and the text of a message that was unsent can be edited and sent again', async () => {
  await write(ada.page, 'helo');
  await write(ada.page, 'are you there?');
  await inMessageMenu(ada.page, 'helo', 'Edit');
  await expect.poll(() => field(ada).inputValue()).toBe('helo');
  await write(ada.page, 'hello');
  await message(ben.page, 'hello').waitFor();
  for (const { page } of [ada, ben]) {
    await page.getByRole('button', { name: 'Edited' }).click();
    const history = page.getByRole('dialog', { name: 'Edit history' });
    await expect
      .poll(() => history.getByRole('listitem').allInnerTexts())
      .toEqual([expect.stringMatching(/^#1 · .*\nhelo$/)]);
    await page.keyboard.press('Escape');
    await history.waitFor({ state: 'detached' });
  }

  await inMessageMenu(ada.page, 'hello', 'Unsend');
  await ben.page.getByText('ada_l unsent a message').waitFor();
  await expect.poll(() => rowsOf(ben.page)).toEqual(['are you there?']);
  await ada.page.getByRole('button', { name: 'Re-edit' }).click();
  await expect.poll(() => field(ada).inputValue()).toBe('hello');
  await field(ada).fill('');
});

test('if another chat opens while the user edits a message, new text goes to that chat, and the edit can be continued later', async () => {
  const adasApp = await appIn(ada.page);
  /** Opens another chat in the way a tapped notification does. */
  const jumpTo = ({ name }: Person) =>
    adasApp.evaluate(({ store, services }, name) => {
      services.threads.openThread(store.get().contacts.find((contact) => contact.name === name)!.did);
    }, name);

  await inMessageMenu(ada.page, 'are you there?', 'Edit');
  await expect.poll(() => field(ada).inputValue()).toBe('are you there?');
  await jumpTo(cal);
  await ada.page.getByText('Say hello to cal_m').waitFor();
  await ada.page.keyboard.type('Dinner?');
  await ada.page.keyboard.press('Enter');
  await message(cal.page, 'Dinner?').waitFor();
  await jumpTo(ben);
  await expect.poll(() => field(ada).inputValue()).toBe('are you there?');
  await ada.page.getByRole('button', { name: 'Cancel edit' }).click();
  for (const { page } of [ada, ben]) await expect.poll(() => rowsOf(page)).toEqual(['are you there?']);
});

test("HTML in a friend's message shows as plain text, and only web addresses become links", async () => {
  const text = '<img src=x onerror=alert(1)> javascript:alert(1) (HTTP://EXAMPLE.com/a).';
  await write(ben.page, text);
  await expect.poll(() => rowsOf(ada.page)).toContain(text.replace('HTTP://EXAMPLE.com', 'http://example.com'));
  const links = ada.page.getByRole('log').getByRole('link');
  await expect
    .poll(() => links.evaluateAll((all) => all.map((link) => (link as HTMLAnchorElement).href)))
    .toEqual(['http://example.com/a', 'http://example.com/a']);
  await expect.poll(() => links.last().innerText()).toBe('example.com\n/a\nOpen link');
  expect(await ada.page.getByRole('log').locator('img').count()).toBe(0);
});

/** Simulates a finger by touch events. The browser turns them into taps, clicks and scrolling, as on a phone. */
function finger(devtools: CDPSession) {
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', x = 0, y = 0) =>
    devtools.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x, y }] });
  return {
    /** Touches an element, and runs `then` before the finger is lifted. */
    async press(target: Locator, then: () => Promise<unknown>, right = 0) {
      const { x, y, width, height } = (await target.boundingBox())!;
      const [from, top] = [x + width / 2, y + height / 2];
      await touch('touchStart', from, top);
      for (let step = 1; right && step <= 4; step++) await touch('touchMove', from + (right * step) / 4, top);
      await then();
      await touch('touchEnd');
    },
    scroll: (yDistance: number) =>
      devtools.send('Input.synthesizeScrollGesture', { x: 200, y: 300, yDistance, speed: 6_000 }),
  };
}

test('by touch: a swipe begins a reply, a long press opens the menu, and the list scrolls with the finger', async () => {
  const { press, scroll } = finger(await ada.context.newCDPSession(ada.page));
  await write(ben.page, 'Tea or coffee?');
  const question = message(ada.page, 'Tea or coffee?');
  await question.waitFor();
  await press(question, async () => {}, 80);
  await ada.page.getByText('Reply to ben_k').waitFor();
  await write(ada.page, 'Tea');
  await ben.page.getByRole('article', { name: 'ada_l: Tea' }).getByRole('button', { name: 'ben_k Tea or' }).waitFor();

  const menu = ada.page.getByRole('dialog', { name: 'Message actions' });
  await press(question, () => menu.getByRole('button', { name: 'Copy' }).click({ trial: true }));
  await menu.getByRole('button', { name: '❤️' }).click();
  await ben.page.getByRole('button', { name: '❤️' }).waitFor();

  await (await appIn(ada.page)).evaluate(({ store }) => {
    const did = store.get().activeContactDid;
    store.set('conversations', (all) => {
      const [first] = all[did]!;
      const older = Array.from({ length: 300 }, (_, i) => ({ ...first!, id: first!.id - (300 - i) * 200_000 }));
      return { ...all, [did]: [...older, ...all[did]!] };
    });
  });
  await scroll(4_000);
  const top = () => ada.page.getByRole('log').evaluate((list) => Math.abs(Math.round(list.scrollTop / 100)));
  await expect.poll(top).toBe(40);
  await ada.page.getByRole('button', { name: 'Jump to latest' }).click();
  await expect.poll(top).toBe(0);
});

test('by mouse: a double click adds a reaction, and selected messages are forwarded in their order', async () => {
  await message(ben.page, 'Tea').dblclick();
  await ada.page.getByRole('button', { name: '👍' }).waitFor();
  await inMessageMenu(ada.page, 'Tea', 'Select Multiple');
  await ada.page.getByRole('checkbox', { name: 'Tea or coffee?' }).first().click();
  await ada.page.getByRole('button', { name: 'Forward' }).click();
  await ada.page.getByRole('dialog', { name: 'Forward to' }).getByRole('button', { name: 'cal_m' }).click();
  await expect.poll(() => rowsOf(cal.page)).toEqual(['Dinner?', 'Tea or coffee?', 'Tea']);
  await cal.page.getByText('Forwarded from ben_k').waitFor();
});

test('by keyboard alone: the user can search the chat, and reply to a message', async () => {
  const { page } = ben;
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await field(ben).focus();
  await press('Shift+Tab', 'Shift+Tab', 'Shift+Tab', 'Enter');
  await page.getByRole('dialog', { name: 'ada_l' }).waitFor();
  await press('ArrowDown', 'ArrowDown', 'Enter');
  await page.getByRole('textbox', { name: 'Search messages' }).waitFor();
  await page.keyboard.type('COFFEE');
  await expect.poll(() => page.locator('mark').allInnerTexts()).toEqual(['coffee']);
  await page.getByText('1/1').waitFor();
  await press('Escape', 'Escape');
  await page.getByRole('search').waitFor({ state: 'detached' });

  await press('Shift+Tab', 'Shift+Tab', 'ArrowUp', 'Enter');
  const menu = page.getByRole('dialog', { name: 'Message actions' });
  await menu.getByText('Tea', { exact: true }).waitFor();
  await press('ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter');
  await page.getByText('Reply to ada_l').waitFor();
  await menu.waitFor({ state: 'detached' });
  await expect.poll(() => field(ben).evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.type('Green?');
  await press('Enter');
  await ada.page.getByRole('article', { name: 'ben_k: Green?' }).getByRole('button', { name: 'ada_l Tea' }).waitFor();
});

test("after the device's time zone has changed, messages show their time in the new zone", async () => {
  const { page, context } = ada;
  const devtools = await context.newCDPSession(page);
  const written = await message(page, 'Green?').evaluate((text) =>
    Number(text.closest('[data-msg-id]')!.getAttribute('data-msg-id')),
  );
  for (const timeZone of ['Asia/Shanghai', 'Pacific/Honolulu']) {
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId: timeZone });
    // Open the chat again, because an open chat updates its times only once a minute.
    await leaveThread(page);
    await openThread(page, ben.name);
    const time = new Date(written).toLocaleTimeString('en-US', { timeZone, hour: '2-digit', minute: '2-digit' });
    await page.getByRole('article', { name: `ben_k: Green?, ${time}` }).waitFor();
  }
});
