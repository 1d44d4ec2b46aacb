/** Whatever people do every day, on a device and with a gateway that refuse some of it. */
import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { appIn } from './appInPage';
import { meetEverything } from './everyScreen';
import { PATIENCE_MS } from './patience';
import { everydayTasks } from './refusals/everydayTasks';
import { cancel, chooseUnreadable, fileChoices, firstFileChoices } from './refusals/fileChoices';
import { standAtTheGate } from './refusals/gate';
import { untrueRows } from './refusals/untrueRows';
import { startAppForFile } from './testApp';

/**
 * Each task without the one thing that it needs. With `REFUSE_EACH=1` also without each other thing that it asks for, one after the other,
 * which takes some minutes.
 */
const isLong = Boolean(process.env.REFUSE_EACH);

const app = await startAppForFile();
let { page, friend } = await meetEverything(app, {
  permissions: ['geolocation', 'notifications', 'microphone', 'camera'],
});
const context = page.context();
await context.addInitScript(standAtTheGate);
if (isLong) context.setDefaultTimeout(15_000);
const about = { friend, group: 'Weekend hikes' };

const UNREADABLE = 'This file cannot be read. Please choose it again';

/** A tab that is closed asks nobody whether what was begun there may go. */
async function open(): Promise<Page> {
  await (await appIn(page)).evaluate(({ services }) => services.stateSaver.save());
  await page.close();
  page = await context.newPage();
  await page.goto(app.origin);
  await page.getByRole('main').getByRole('listitem').first().waitFor();
  await page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', await appIn(page));
  return page;
}

/** Nothing has come of what was refused, so the page can go on. */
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
// Else the photo of a moment ago would wait for whatever is refused first.
if (isLong) await vi.waitUntil(async () => (await untrueRows(page, friend.page)).length === 0, 60_000);

test.each(Object.entries(everydayTasks))(
  'what was refused is not said to be done, and leaves no button busy: %s',
  async (_room, tasks) => {
    const faults: string[] = [];
    for (const [name, { prepare, act, end, done, without, refusal, isDone }] of Object.entries(tasks)) {
      /** Answers what it asked for. */
      async function actWithout(refused: string, word?: string): Promise<string[]> {
        await (isLong ? open() : goHome());
        await prepare?.(page, about);
        await page.evaluate(
          (refused) => Object.assign(window.gate, { refused: [refused], said: [], asked: [] }),
          refused,
        );
        await act(page, about);
        const message = `${name}, without ${refused}`;
        async function mustAgree() {
          const look = () => untrueRows(page, friend.page);
          const untrue = await vi.waitUntil(async () => (await look()).length === 0, 60_000).catch(look);
          if (untrue !== true) faults.push(`${message}: ${untrue}`);
        }
        // It may pass within seconds: the gate has heard it then.
        const isTold = async (word: string) =>
          (await page.evaluate((word) => window.gate.said.some((text) => text.includes(word)), word)) ||
          page.getByText(word).first().isVisible();
        if (word) await expect.poll(() => isTold(word), { message }).toBe(true);
        await expect.poll(() => page.locator('[aria-busy=true]').count(), { message }).toBe(0);
        if (isLong) await mustAgree();
        const { said } = await page.evaluate(() => window.gate);
        await end?.(page, about);
        const { asked } = await page.evaluate(() => window.gate);
        const isClaimed = done !== undefined && said.some((text) => text.includes(done));
        if (word ? isClaimed : isClaimed && isDone && !(await open().then(isDone))) faults.push(message);
        if (isLong) await open().then(mustAgree);
        return asked;
      }
      const asked = new Set(await actWithout(without, refusal));
      if (!isLong) continue;
      // Some of it may be needed to get to the last press.
      const note = (one: string) => (error: Error) => void faults.push(`${name}, without ${one}: ${error.message}`);
      // Where it comes further, it asks for more.
      for (const one of asked) for (const more of (await actWithout(one).catch(note(one))) ?? []) asked.add(more);
    }
    expect(faults).toEqual([]);
  },
  isLong ? 1_800_000 : undefined,
);

/**
 * Resolves once the page says these words, however soon it says something else. It waits longer than a press does, so that the test names a
 * press that fails.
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
    [words, what, 2 * PATIENCE_MS] as const,
  );

async function chooseAllAmiss(choices: typeof fileChoices, begin: () => Promise<Page>): Promise<void> {
  for (const [what, choice] of Object.entries(choices)) {
    const page = await begin();
    await choice.open(page, about);
    await cancel(choice, page);
    await Promise.all([whenSaid(page, UNREADABLE, what), chooseUnreadable(choice, page)]);
    await expect.poll(() => page.locator('[aria-busy=true]').count()).toBe(0);
  }
}

test('a file that nobody can read is called so, wherever it was chosen, and leaves no button busy', async () => {
  await chooseAllAmiss(fileChoices, async () => {
    await goHome();
    await page.getByText(UNREADABLE).waitFor({ state: 'detached' });
    return page;
  });
  await chooseAllAmiss(firstFileChoices, async () => (await app.newDevice('new_face')).page);
});
