/** Every screen and every sheet on the smallest phone, in both languages and themes, and with letters twice as large. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessFaults, lookForFaults, treeFaults } from './accessFaults';
import { appIn } from './appInPage';
import { brokenText } from './brokenText';
import { everyScreen, everyWayIn, meetEverything } from './everyScreen';
import { signOut } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
const phone = { viewport: { width: 320, height: 600 } };
const looks = [
  { locale: 'en', theme: 'light' },
  { locale: 'zh', theme: 'dark' },
] as const;
type Look = (typeof looks)[number];

const adopt = (page: Page, { locale, theme }: Look) =>
  page.evaluate(
    ({ locale, theme }) => {
      localStorage.setItem('halvex_locale_v1', locale);
      localStorage.setItem('hv_theme_mode', theme);
    },
    { locale, theme },
  );

/** What was found where, so that one run tells of everything. */
async function collectFaults(page: Page) {
  const found: string[] = [];
  const browser = await page.context().newCDPSession(page);
  /** As people choose it in their browser, where it is 16 px at first. */
  const setLetters = (px: number) => browser.send('Page.setFontSizes', { fontSizes: { standard: px } });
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

test('no screen and no sheet shuts anybody out', async () => {
  const { page } = await meetEverything(app, phone);
  await lookForFaults(page);
  const all: string[] = [];
  for (const one of looks) {
    await adopt(page, one);
    await page.reload();
    await page.getByRole('main').getByRole('listitem').first().waitFor();
    const { found, look } = await collectFaults(page);
    for (const { name, open } of await everyScreen(page, one.locale)) {
      const isOpen = await open().then(
        () => true,
        () => false,
      );
      if (isOpen) await look(`${one.locale} ${name}`);
      else found.push(`${one.locale} ${name} never opened`);
    }
    await (await appIn(page)).evaluate(({ store }) => store.set('appLocked', false));
    all.push(...found);
  }
  expect(all).toEqual([]);
});

test('nor does the way in', async () => {
  const { page } = await app.newUser('cal_m', phone);
  await lookForFaults(page);
  await signOut(page);
  const all: string[] = [];
  for (const one of looks) {
    await adopt(page, one);
    await page.reload();
    const { found, look } = await collectFaults(page);
    for (const { name, open } of await everyWayIn(page, one.locale)) {
      await open();
      await look(`${one.locale} ${name}`);
    }
    all.push(...found);
  }
  expect(all).toEqual([]);
});

test('the question about notifications waits until no other sheet is open', async () => {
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
