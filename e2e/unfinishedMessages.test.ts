/** Tests that an unfinished message survives interruptions, and only reaches the chat in which it was begun. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { defaultSettings } from '../server/settings';
import { appIn } from './appInPage';
import { nextBuild } from './nextBuild';
import { comeBackLater, inMessageMenu, leaveThread, makeGroup, message, openThread, reload, write } from './steps';
import { startAppForFile } from './testApp';

/**
 * Crosses two tables into 28 tests: `begun` knows how Ben starts and finishes each of four kinds
 * of message, and `between` holds seven interruptions. A test begins a message, has the app save,
 * interrupts, finishes, and checks on Ada's page that the message arrived. Both pages and the
 * group Lab are shared, so each interruption must end with Lab open for Ben. Further tests remove
 * him from groups of their own, and finally look for strays in the private chat.
 */
const appDir = mkdtempSync(join(tmpdir(), 'halvex-app-'));
cpSync(defaultSettings().appDir, appDir, { recursive: true });
afterAll(() => rmSync(appDir, { recursive: true, force: true }));
const app = await startAppForFile({ appDir });
/** Ada owns the group in which Ben writes. Their private chat is empty, so a misdirected message would show there. */
const [ada, ben] = await app.twoUsers();
/**
 * From here on, `page` is Ben's and `hers` is Ada's.
 */
const [{ page: hers }, { page }] = [ada, ben];
await makeGroup(hers, 'Lab', [ben.name]);
await write(hers, 'where are you?');
await openThread(page, 'Lab');
await message(page, 'where are you?').waitFor();

const field = page.getByLabel('Message…');
const button = (name: string) => page.getByRole('button', { name, exact: true });

const didOf = async (name: string) =>
  (await appIn(page)).evaluate(({ store }, name) => store.get().contacts.find((one) => one.name === name)!.did, name);
const [adasDid, group] = await Promise.all([ada.name, 'Lab'].map(didOf));
const bensDid = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

/** Sends the page the message that the service worker sends when the user taps a notification. */
const tapNotification = (chatWith: string) =>
  page.evaluate((data) => void navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data })), {
    type: 'OPEN_CHAT',
    chatWith,
  });
/**
 * Leaves the page by calling `leave`. While a voice note is being recorded, the browser asks whether to leave; Ben then chooses to stay.
 */
async function leavePage(leave: () => Promise<unknown>, isTalking: boolean) {
  if (!isTalking) return void (await leave());
  // Listens before leaving, as the dialog may open at once. The navigation that Ben refuses is not
  // awaited and its error is swallowed, since it does not complete.
  const asked = page.waitForEvent('dialog');
  void leave().catch(() => {});
  await (await asked).dismiss();
}
const openLab = () => openThread(page, 'Lab');

type Begun = {
  begin(words: string): Promise<unknown>;
  /** Sends the message that `begin` has left unfinished. */
  finish(words: string): Promise<unknown>;
};
/**
 * Polls, because the saved text may return to the field a moment after the chat opens. Nothing is
 * typed again, so equality proves that the words survived.
 */
async function send(words: string) {
  await expect.poll(() => field.inputValue()).toBe(words);
  await field.press('Enter');
  await message(hers, words).waitFor();
}
/** Number of voice notes that Ada has received. */
let heard = 0;
const begun: Record<string, Begun> = {
  'a voice note': {
    async begin() {
      await button('Hold to talk').press('Enter');
      // '0s' does not match, so at least one second has been recorded.
      await page.getByText(/^[1-9]\d*s — tap to send$/).waitFor();
    },
    async finish() {
      // Covers what an interruption may leave: a running recording is stopped, and a note that was
      // not sent is sent again. If neither button shows, the note has to arrive without help.
      const [stop, resend] = [button('Stop and send'), button('Resend')];
      if (await stop.count()) await stop.press('Enter');
      else if (await resend.count()) await resend.click();
      // `++heard` runs once, before the polling starts, so the expected count rises by one for
      // each finished note: 1 after the first, 7 after the last.
      await expect.poll(() => hers.getByRole('button', { name: 'Play', exact: true }).count()).toBe(++heard);
    },
  },
  'a draft': { begin: (words) => field.fill(words), finish: send },
  'an answer': {
    async begin(words) {
      await inMessageMenu(page, 'where are you?', 'Reply');
      await field.fill(words);
    },
    async finish(words) {
      // Shows that the reference to the answered message survived, not just the text.
      await button('Cancel reply').waitFor();
      await send(words);
      const row = hers.locator('[data-msg-id]', { hasText: words });
      expect(await row.innerText()).toContain('where are you?');
    },
  },
  'an edit': {
    async begin(words) {
      await write(page, `not ${words}`);
      await message(hers, `not ${words}`).waitFor();
      await inMessageMenu(page, `not ${words}`, 'Edit');
      await field.fill(words);
    },
    async finish(words) {
      await send(words);
      // The sent text began with 'not', so if it is gone, the edit replaced that message instead
      // of adding one.
      expect(await message(hers, `not ${words}`).count()).toBe(0);
    },
  },
};

/** Forbids Ben for ever to write in the group, or allows it again if `forMs` is -1. */
const mute = async (forMs: 0 | -1) =>
  (await appIn(hers)).evaluate(
    ({ services }, [group, did, forMs]) => services.groupActions.handleMuteGroupMember(group, did, forMs),
    [group!, bensDid, forMs] as const,
  );

const between: Record<string, (isTalking: boolean) => Promise<unknown>> = {
  async 'a notification of another chat'() {
    await tapNotification(adasDid!);
    await page.getByText('Say hello to ada_l').waitFor();
    await leaveThread(page);
    await openLab();
  },
  'a notification of the same chat': () => tapNotification(group!),
  async 'an invite link'(isTalking) {
    const link = `${app.origin}/?addFriend=did:quor:${'c'.repeat(32)}`;
    await leavePage(() => page.goto(link), isTalking);
    if (isTalking) return;
    await page.getByRole('dialog', { name: /^Add as a friend/ }).waitFor();
    await page.keyboard.press('Escape');
    await openLab();
  },
  async Back() {
    await page.goBack();
    await openLab();
  },
  async 'a reload'(isTalking) {
    await leavePage(() => reload(page), isTalking);
    if (!isTalking) await openLab();
  },
  async '"Update Now"'(isTalking) {
    const update = button('Update Now');
    // An offer may remain from the test before. With a voice note Ben cancels the update, so the
    // draft, which comes next, can use the same offer without another build.
    if (!(await update.count())) {
      nextBuild(appDir);
      await comeBackLater(page);
    }
    await update.click();
    if (isTalking) return page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
    await update.waitFor({ state: 'detached' });
    await openLab();
  },
  async muted(isTalking) {
    await mute(0);
    await page.getByLabel('You cannot send messages right now').waitFor();
    if (isTalking) {
      // Stopping while muted cannot send the note, which then waits under 'Resend'; `finish` takes
      // that branch after the mute is lifted.
      await button('Stop and send').press('Enter');
      await button('Resend').waitFor();
    }
    await mute(-1);
    await field.waitFor();
  },
};

for (const [what, comes] of Object.entries(between))
  test.for(Object.entries(begun))(
    `%s can be finished after an interruption: ${what}`,
    async ([name, { begin, finish }]) => {
      const words = `${what} ${name}`;
      await begin(words);
      // Wait until the draft is saved. A page that ends in the same millisecond may lose the last letter.
      await (await appIn(page)).evaluate(({ services }) => services.stateSaver.save());
      await comes(name === 'a voice note');
      await finish(words);
    },
  );

test.for(Object.entries(begun))(
  'a member who is removed from a group keeps %s as a draft',
  async ([name, { begin }]) => {
    // A new group for each kind, because each run ends with Ben removed from it.
    const lab = `No place for ${name}`;
    for (const one of [hers, page]) await leaveThread(one);
    await makeGroup(hers, lab, [ben.name]);
    await write(hers, 'where are you?');
    await openThread(page, lab);
    await message(page, 'where are you?').waitFor();
    await begin('I was about to say');
    await hers.getByTitle('Group info').click();
    await hers.getByRole('button', { name: `More: ${ben.name}` }).click();
    await hers.getByRole('button', { name: `Remove ${ben.name}` }).click();
    await hers
      .getByRole('alertdialog')
      .getByRole('button', { name: `Remove ${ben.name}` })
      .click();
    await page.getByText(/^You are no longer in this group/).waitFor();
    if (name === 'a voice note') await Promise.all([button('Resend'), button('Play')].map((one) => one.waitFor()));
    else expect(await page.getByLabel('Draft:').inputValue()).toBe('I was about to say');
    await hers.keyboard.press('Escape');
  },
);

// Has to stay last. The greeting stands for an empty chat, so a single stray message from a test
// above would make this fail.
test('in all tests of this file, no unfinished message has reached a wrong chat', async () => {
  await leaveThread(hers);
  await openThread(hers, ben.name);
  await hers.getByText('Say hello to ben_k').waitFor();
});
