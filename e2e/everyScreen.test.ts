/** Checks every screen and sheet for accessibility on the smallest phone: in both languages and themes, and with text twice as large. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessFaults, lookForFaults, treeFaults } from './accessFaults';
import { appIn } from './appInPage';
import { brokenText } from './brokenText';
import { everyScreen, everySignInScreen, signInWithExamples } from './everyScreen';
import { signOut } from './steps';
import { startAppForFile } from './testApp';

/**
 * The first two tests share a pattern. For each look they store the language and theme, reload the
 * page, build the list of screens, and hand each opened screen to `look`. The strings that `look`
 * gathers are joined over both looks and compared with an empty list only at the end. The last
 * test stands apart: it puts two sheets into the store and checks the order in which they appear.
 */
const app = await startAppForFile();
const phone = { viewport: { width: 320, height: 600 } };
const looks = [
  { locale: 'en', theme: 'light' },
  { locale: 'zh', theme: 'dark' },
] as const;
type Look = (typeof looks)[number];

/**
 * Writes only to localStorage, so the caller has to reload the page afterwards. Build the list of
 * screens after that reload, because handles into the page do not survive it.
 */
const adopt = (page: Page, { locale, theme }: Look) =>
  page.evaluate(
    ({ locale, theme }) => {
      localStorage.setItem('halvex_locale_v1', locale);
      localStorage.setItem('hv_theme_mode', theme);
    },
    { locale, theme },
  );

/** Collects all faults with the screen where they are, so that one run reports all of them. */
async function collectFaults(page: Page) {
  const found: string[] = [];
  const browser = await page.context().newCDPSession(page);
  /** Sets the browser's text size, which is 16 px by default. */
  const setLetters = (px: number) => browser.send('Page.setFontSizes', { fontSizes: { standard: px } });
  // Examines the open screen at 16 px and again at 32 px. The tree is checked only at the normal
  // size, broken text only at the large one. The size outlives the screen, so without the last
  // step the next screen's first check would run with large letters.
  const look = async (where: string) => {
    const small = [...(await accessFaults(page)), ...(await treeFaults(page))];
    found.push(...small.map((fault) => `${where}: ${fault}`));
    await setLetters(32);
    const faults = [...(await accessFaults(page)), ...(await brokenText(page))];
    found.push(...faults.map((fault) => `${where}, with large letters: ${fault}`));
    await setLetters(16);
  };
  return { found, look };
}

test('all screens and sheets are accessible, and fit on the smallest phone with large text', async () => {
  const { page } = await signInWithExamples(app, phone);
  await lookForFaults(page);
  const all: string[] = [];
  for (const one of looks) {
    await adopt(page, one);
    await page.reload();
    // `everyScreen` reads the friend and the group from the store at once, so the chats have to be
    // loaded first.
    await page.getByRole('main').getByRole('listitem').first().waitFor();
    const { found, look } = await collectFaults(page);
    for (const { name, open } of await everyScreen(page, one.locale)) {
      // A screen that fails to open becomes a fault, and the loop goes on. The sign-in test below
      // has no such net: there, the first failure ends the test.
      const isOpen = await open().then(
        () => true,
        () => false,
      );
      if (isOpen) await look(`${one.locale} ${name}`);
      else found.push(`${one.locale} ${name} never opened`);
    }
    // The last screen in the list locks the app, and `goHome` does not unlock it.
    await (await appIn(page)).evaluate(({ store }) => store.set('appLocked', false));
    all.push(...found);
  }
  expect(all).toEqual([]);
});

test('the sign-in and sign-up screens are accessible, and fit on the smallest phone with large text', async () => {
  const { page } = await app.newUser('cal_m', phone);
  await lookForFaults(page);
  await signOut(page);
  const all: string[] = [];
  for (const one of looks) {
    await adopt(page, one);
    await page.reload();
    const { found, look } = await collectFaults(page);
    for (const { name, open } of await everySignInScreen(page, one.locale)) {
      await open();
      await look(`${one.locale} ${name}`);
    }
    all.push(...found);
  }
  expect(all).toEqual([]);
});

test('the app asks whether to turn on notifications only after other sheets are closed', async () => {
  const { page } = await app.newUser('dee_o', phone);
  const sheet = (name: string) => page.getByRole('dialog', { name });
  await (await appIn(page)).evaluate(({ store }) =>
    store.set('openSheets', [
      { id: 1, name: 'pushOffer', about: {} },
      { id: 2, name: 'recoveryWords', about: {} },
    ]),
  );
  await sheet('Your 12 recovery words').waitFor();
  expect(await treeFaults(page)).toEqual([]);
  await sheet('Your 12 recovery words').getByRole('button', { name: 'Close' }).click();
  await sheet('Enable notifications').waitFor();
});
