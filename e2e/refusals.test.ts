/** Tests everyday actions of users while the device or the gateway refuses something that the app needs for them. */
import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { appIn } from './appInPage';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';
import { signInWithExamples } from './everyScreen';
import { everydayTasks } from './refusals/everydayTasks';
import { cancel, chooseUnreadable, fileChoices, firstFileChoices } from './refusals/fileChoices';
import { findWrongStatuses } from './refusals/findWrongStatuses';
import { installRefusals } from './refusals/installRefusals';
import { startAppForFile } from './testApp';

/**
 * By default, the test forbids the app one thing in each user action, such as writing to the disk. With `REFUSE_EACH=1` it repeats the
 * action for everything else that the app uses, and forbids one thing at a time. This takes minutes.
 */
const isLong = Boolean(process.env.REFUSE_EACH);

const app = await startAppForFile();
let { page, friend } = await signInWithExamples(app, {
  permissions: ['geolocation', 'notifications', 'microphone', 'camera'],
});
const context = page.context();
await context.addInitScript(installRefusals);
if (isLong) context.setDefaultTimeout(15_000);
const about = { friend, group: 'Weekend hikes' };

const UNREADABLE_FILE_ERROR_TEXT = 'This file cannot be read. Please choose it again';

/** Replaces the test's page by a new one with the app. If the test reloaded the page instead, the app could ask about unfinished work. */
async function open(): Promise<Page> {
  await (await appIn(page)).evaluate(({ services }) => services.stateSaver.save());
  await page.close();
  page = await context.newPage();
  await page.goto(app.origin);
  await page.getByRole('main').getByRole('listitem').first().waitFor();
  await page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', await appIn(page));
  return page;
}

/** Returns to the list of chats, and allows the app again everything that the test had forbidden. */
const goHome = async () =>
  (await appIn(page)).evaluate(({ store }) => {
    window.gate.refused = [];
    store.together(() => {
      for (const name of ['settingsSection', 'appToast', 'sendError'] as const) store.set(name, null);
      store.set('openSheets', []);
      store.set('inThread', false);
      store.set('activeTab', 'chats');
    });
  });

await open();
// Wait until the example photo has reached the friend, because the test will soon disturb the app's uploads.
if (isLong) await vi.waitUntil(async () => (await findWrongStatuses(page, friend.page)).length === 0, 60_000);

test.each(Object.entries(everydayTasks))(
  'if the gateway or the device refuses something that the app needs, the app does not claim success, and no button stays busy: %s',
  async (_room, tasks) => {
    const faults: string[] = [];
    for (const [name, { prepare, act, end, done, without, refusal, isDone }] of Object.entries(tasks)) {
      /**
       * Simulates the user action while the app cannot use `refused`, such as the microphone. Returns the names of everything that the app
       * has tried to use.
       */
      async function actWithout(refused: string, word?: string): Promise<string[]> {
        await (isLong ? open() : goHome());
        await prepare?.(page, about);
        await page.evaluate(
          (refused) => Object.assign(window.gate, { refused: [refused], said: [], alerts: [], asked: [] }),
          refused,
        );
        await act(page, about);
        const message = `${name}, without ${refused}`;
        async function mustAgree() {
          const look = () => findWrongStatuses(page, friend.page);
          const untrue = await vi.waitUntil(async () => (await look()).length === 0, 60_000).catch(look);
          if (untrue !== true) faults.push(`${message}: ${untrue}`);
        }
        // Texts on the screen may disappear within seconds, so also look for `word` among the recorded texts.
        const isTold = async (word: string) =>
          (await page.evaluate((word) => window.gate.said.some((text) => text.includes(word)), word)) ||
          page.getByText(word).first().isVisible();
        if (word) await expect.poll(() => isTold(word), { message }).toBe(true);
        // If the app reports success without words, wait until the user action has its effect, or until an alert says why not.
        const isOver = async () => (await page.evaluate(() => window.gate.alerts.length > 0)) || isDone?.(page);
        if (isDone && !done) await expect.poll(isOver, { message }).toBe(true);
        await expect.poll(() => page.locator('[aria-busy=true]').count(), { message }).toBe(0);
        if (isLong) await mustAgree();
        const { said, alerts } = await page.evaluate(() => window.gate);
        await end?.(page, about);
        const { asked } = await page.evaluate(() => window.gate);
        const isClaimed = done
          ? said.some((text) => text.includes(done))
          : !alerts.length && (await isDone?.(page)) === true;
        // The device has room again, and the gateway works. What the app has reported as failed must not happen now.
        if (word) await page.evaluate(() => Object.assign(window.gate, { refused: [] }));
        if (word && isClaimed) faults.push(`${message}: the app claims success`);
        // What the app has reported must still be true after a reload.
        else if (isDone && (word || isClaimed) && (await open().then(isDone)) !== isClaimed)
          faults.push(
            `${message}: the app claims ${isClaimed ? 'success' : 'failure'}, but a reload shows the opposite`,
          );
        if (isLong) await open().then(mustAgree);
        return asked;
      }
      const asked = new Set(await actWithout(without, refusal));
      if (!isLong) continue;
      // If a user action fails halfway, its error does not say what the test had forbidden, so add that.
      const note = (one: string) => (error: Error) => void faults.push(`${name}, without ${one}: ${error.message}`);
      // If the app cannot use one function of the browser, such as the clipboard, it may try another one that it did not need before. That
      // one is added to `asked`, so this loop also tests the user action without it.
      for (const one of asked) for (const more of (await actWithout(one).catch(note(one))) ?? []) asked.add(more);
    }
    expect(faults).toEqual([]);
  },
  isLong ? 1_800_000 : undefined,
);

/**
 * Resolves when the page shows these words, even for a moment. The timeout is longer than that of a click, so that a failed click is
 * reported first.
 */
const whenSaid = (page: Page, words: string, what: string) =>
  page.evaluate(
    ([words, what, patienceMs]) =>
      new Promise<void>((done, fail) => {
        setTimeout(() => fail(new Error(`${what}: the page never says "${words}"`)), patienceMs);
        const look = () => {
          if (!document.body.textContent.includes(words)) return;
          observer.disconnect();
          done();
        };
        const observer = new MutationObserver(look);
        observer.observe(document.body, { subtree: true, childList: true, characterData: true });
        look();
      }),
    [words, what, 2 * PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS] as const,
  );

async function chooseAllAmiss(choices: typeof fileChoices, begin: () => Promise<Page>): Promise<void> {
  for (const [what, choice] of Object.entries(choices)) {
    const page = await begin();
    await choice.open(page, about);
    await cancel(choice, page);
    await Promise.all([whenSaid(page, UNREADABLE_FILE_ERROR_TEXT, what), chooseUnreadable(choice, page)]);
    await expect.poll(() => page.locator('[aria-busy=true]').count()).toBe(0);
  }
}

test('an unreadable file is reported wherever files can be chosen, and no button stays busy', async () => {
  await chooseAllAmiss(fileChoices, async () => {
    await goHome();
    await page.getByText(UNREADABLE_FILE_ERROR_TEXT).waitFor({ state: 'detached' });
    return page;
  });
  await chooseAllAmiss(firstFileChoices, async () => (await app.newDevice('new_face')).page);
});
