/** Every screen and every sheet on the smallest phone, in both languages and themes, and with letters twice as large. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessFaults, lookForFaults } from './accessFaults';
import { appIn } from './appInPage';
import { brokenText } from './brokenText';
import { everyScreen, everyWayIn, meetEverything } from './everyScreen';
import { everydayTasks, standAtTheGate } from './refusals';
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

/**
 * Each task without the one thing that it needs. With `REFUSE_EACH=1` also without each other thing that it asks for, one after the other,
 * which takes some minutes.
 */
const isLong = Boolean(process.env.REFUSE_EACH);
test(
  'what was refused is not said to be done, and leaves no button busy',
  async () => {
    let page = await meetEverything(app, { permissions: ['geolocation', 'notifications', 'microphone'] });
    const context = page.context();
    await context.addInitScript(standAtTheGate);
    if (isLong) context.setDefaultTimeout(15_000);
    const faults: string[] = [];
    const people = { friend: 'ben_k', group: 'Weekend hikes' };
    /** A tab that is closed asks nobody whether what was begun there may go. */
    async function open(): Promise<Page> {
      await (await appIn(page)).evaluate(({ services }) => services.stateSaver.save());
      await page.close();
      page = await context.newPage();
      await page.goto(app.origin);
      await page.getByRole('main').getByRole('listitem').first().waitFor();
      return page;
    }

    for (const [name, { prepare, act, done, without, refusal, isDone }] of Object.entries(everydayTasks)) {
      /** Answers what it asked for. */
      async function actWithout(refused: string, word?: string): Promise<string[]> {
        await open();
        await prepare?.(page, people);
        await page.evaluate(
          (refused) => Object.assign(window.gate, { refused: [refused], said: [], asked: [] }),
          refused,
        );
        await act(page, people);
        const about = `${name}, without ${refused}`;
        if (word) await page.getByText(word).first().waitFor();
        const isBusy = () => page.locator('[aria-busy=true]').count();
        await expect.poll(isBusy, { message: about }).toBe(0);
        const { asked, said } = await page.evaluate(() => window.gate);
        const isClaimed = done !== undefined && said.some((text) => text.includes(done));
        if (word ? isClaimed : isClaimed && isDone && !(await open().then(isDone))) faults.push(about);
        return asked;
      }
      const asked = await actWithout(without, refusal);
      // Some of it may be needed to get to the last press.
      const note = (one: string) => (error: Error) => void faults.push(`${name}, without ${one}: ${error.message}`);
      if (isLong) for (const one of asked) await actWithout(one).catch(note(one));
    }
    expect(faults).toEqual([]);
  },
  isLong ? 1_800_000 : undefined,
);
