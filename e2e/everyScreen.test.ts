/** Every screen and every sheet on the smallest phone, in both languages and themes, and with letters twice as large. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { TextKey } from '../src/foundation/texts/catalogs';
import { translate } from '../src/foundation/translate';
import { accessFaults, lookForFaults } from './accessFaults';
import { appIn } from './appInPage';
import { brokenText } from './brokenText';
import { everyScreen, meetEverything } from './everyScreen';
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
    found.push(...(await accessFaults(page)).map((fault) => `${where}: ${fault}`));
    await setLetters(32);
    const faults = [...(await accessFaults(page)), ...(await brokenText(page))];
    found.push(...faults.map((fault) => `${where}, with large letters: ${fault}`));
    await setLetters(16);
  };
  return { found, look };
}

test('no screen and no sheet shuts anybody out', async () => {
  const page = await meetEverything(app, phone);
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
  const { page } = await app.newDevice('new_here', '/', phone);
  await lookForFaults(page);
  const all: string[] = [];
  for (const one of looks) {
    const { found, look } = await collectFaults(page);
    const button = (text: TextKey) => page.getByRole('button', { name: translate(text, {}, one.locale) });
    await page.evaluate(() => localStorage.clear());
    await adopt(page, one);
    await page.reload();
    await button('splash.createIdentity').waitFor();
    await look(`${one.locale} welcome`);
    // It may have gone on by itself.
    await button('splash.createIdentity')
      .click({ timeout: 1_000 })
      .catch(() => {});
    await page.getByLabel(translate('vault.quorIdLabel', {}, one.locale)).fill('new_here');
    await page.getByText(translate('vault.quorIdAvailable', {}, one.locale)).waitFor();
    await look(`${one.locale} name`);
    await button('gate.nextPassword').click();
    await page.getByLabel(translate('vault.passwordLabel', {}, one.locale)).fill('short');
    await look(`${one.locale} password`);
    await button('vault.back').click();
    await button('vault.switchAccountOrRestore').click();
    await look(`${one.locale} restore`);
    await button('gate.openLegacy').click();
    await look(`${one.locale} restore by words`);
    all.push(...found);
  }
  expect(all).toEqual([]);
});
