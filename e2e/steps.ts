/** What people do in the app, as tests say it. Whoever changes a screen changes its steps here. */
import type { CDPSession, Locator, Page } from 'playwright';
import { type AppInPage, appIn } from './appInPage';

export const PASSWORD = 'correct horse';

/** As if they had been asked before: offers and reminders would lie over the app. */
const settleOffers = (page: Page) =>
  page.evaluate(() => {
    localStorage.setItem('halvex_push_prompt_done', 'true');
    // Also for tests that set the clock ahead.
    localStorage.setItem('halvex_backup_nudge_dismissed_at', String(Date.now() + 30 * 86_400_000));
  });

/** The welcome goes on by itself, on a busy machine before the test does. */
export async function passWelcome(page: Page): Promise<void> {
  await settleOffers(page);
  const enter = page.getByRole('button', { name: 'Create your identity' });
  const field = page.getByLabel('QuorID Username');
  await enter.or(field).waitFor();
  if (await enter.isVisible()) await enter.click({ timeout: 5_000 }).catch(() => {});
  await field.waitFor();
}

/** Right after something closed. It takes a step back in the page's history, which would break off a reload of the same moment. */
export async function reload(page: Page): Promise<void> {
  const hasSettled = ({ store, services }: AppInPage) => {
    const { inThread, showArchived, callUi, meetingUi } = store.get();
    const isCalled = Boolean(callUi || meetingUi);
    const open = services.overlays.layers.depth() + Number(inThread) + Number(showArchived) + Number(isCalled);
    return (history.state?.hvDepthV1 ?? 0) === open;
  };
  await page.waitForFunction(hasSettled, await appIn(page));
  await page.reload();
}

/** What greets somebody new. The gate has asked for the name already. */
export async function passOnboarding(page: Page): Promise<void> {
  const card = (title: string) => page.getByRole('dialog', { name: title });
  await card('End-to-end encrypted chat').getByRole('button', { name: 'Next' }).click();
  await card('Two devices are enough').getByRole('button', { name: 'Next' }).click();
  await card('Choose a name and photo').getByRole('button', { name: 'Save and continue' }).click();
  await card('You are ready to chat').getByRole('button', { name: 'Enter chat' }).click();
}

/** Where the device had another account, a question comes next. */
export async function makeAccount(page: Page, quorId: string, password = PASSWORD): Promise<void> {
  await page.getByLabel('QuorID Username').fill(quorId);
  await page.getByRole('button', { name: 'Next: name and password' }).click();
  await page.getByLabel('Local Password').fill(password);
  await page.getByLabel('Confirm Password').fill(password);
  await page.getByRole('button', { name: 'Complete Registration' }).click();
}

/** What whoever came by an invite link is asked next, once. */
export const agreeToLink = (page: Page): Promise<void> =>
  page
    .getByRole('dialog', { name: /^(Add as a friend|Join their group)/ })
    .getByRole('button', { name: /^(Send request|Join Group)/ })
    .click();

/** Ends at the chats, where a link asks its question. */
export async function register(page: Page, quorId: string, password = PASSWORD): Promise<void> {
  await passWelcome(page);
  await makeAccount(page, quorId, password);
  await passOnboarding(page);
}

export async function signUp(page: Page, quorId: string, password = PASSWORD): Promise<void> {
  await register(page, quorId, password);
  // When somebody came by an invite link, a sheet lies above it.
  await page.locator('h1', { hasText: /^Chats/ }).waitFor();
  // A new account begins with none of the answers that were kept for the last one.
  await settleOffers(page);
}

/** Whoever was away for a minute is told of what is new. */
export const comeBackLater = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 61_000;
    dispatchEvent(new Event('focus'));
  });

/** A section of the Me tab, by how its row begins. Whatever was open there closes. */
export async function openSettings(page: Page, section: string): Promise<void> {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: new RegExp(`^${section}`) }).click();
  await page.locator('[data-settings-section]').waitFor();
}

/** From the open account section of the Me tab. They stand in a sheet of their own, which stays open. */
export async function revealWords(page: Page, password = PASSWORD): Promise<string> {
  await page.getByRole('button', { name: 'Show my 12 recovery words' }).click();
  const sheet = page.getByRole('dialog', { name: 'Your 12 recovery words' });
  await sheet.getByRole('checkbox', { name: /I understand the risk/ }).check();
  await sheet.getByRole('button', { name: 'Show my 12 recovery words' }).click();
  await sheet.getByLabel('Enter your local password').fill(password);
  await page.keyboard.press('Enter');
  return sheet.getByRole('code').innerText();
}

/** Everything of the account leaves this device but the locked vault. */
export async function signOut(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('heading', { name: /Unlock Halvex/ }).waitFor();
}

export async function unlock(page: Page, password = PASSWORD): Promise<void> {
  await page.getByLabel('Local Password').fill(password);
  await page.getByRole('button', { name: 'Unlock Halvex' }).click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
}

/** The gate of a device that nobody has used yet, where accounts come back. */
export async function openRestore(page: Page): Promise<void> {
  await passWelcome(page);
  await page.getByRole('button', { name: /Already have an account/ }).click();
}

export async function restoreByHandle(page: Page, quorId: string, password = PASSWORD): Promise<void> {
  await page.getByLabel('QuorID account').fill(quorId);
  await page.getByLabel('Account password').fill(password);
  await page.getByRole('button', { name: 'Sign in and sync friends' }).click();
}

/** Under the handle that the account has, unless another one is given. */
export async function restoreByWords(
  page: Page,
  words: string,
  password = PASSWORD,
  newHandle?: string,
): Promise<void> {
  await page.getByRole('button', { name: /Restore with your 12 words/ }).click();
  await page.getByLabel('Enter 12-word mnemonic').fill(words);
  const changing = page.getByRole('button', { name: 'Change ID' });
  await changing.waitFor();
  if (newHandle) {
    await changing.click();
    await page.getByLabel('QuorID account').fill(newHandle);
  }
  await page.getByLabel('Password for all your devices').fill(password);
  await page.getByLabel('Confirm Password').fill(password);
  await page.getByRole('button', { name: 'Confirm & Enter' }).click();
}

/** Both see their list of chats afterwards. */
export async function befriend(one: { page: Page; name: string }, other: { page: Page; name: string }): Promise<void> {
  await askToBeFriend(one.page, other.name);
  await acceptFriend(other.page, one.name);
  await leaveThread(other.page);
  await openThread(one.page, other.name);
  await leaveThread(one.page);
}

export async function askToBeFriend(page: Page, quorId: string): Promise<void> {
  await page.getByRole('button', { name: 'Add Friend', exact: true }).click();
  await page.getByLabel('Enter QuorID').fill(quorId);
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('dialog', { name: 'New friends' }).getByText('Waiting for acceptance').waitFor();
  await page.getByRole('button', { name: 'Close' }).click();
}

/** The request opens the sheet by itself. */
export async function acceptFriend(page: Page, name: string): Promise<void> {
  await page.getByRole('dialog', { name: 'New friends' }).getByText(name, { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Accept' }).click();
}

/** Makes a group of friends, from the list of chats. Ends in its thread. */
export async function makeGroup(page: Page, name: string, members: readonly string[]): Promise<void> {
  await page.getByRole('button', { name: 'New group', exact: true }).click();
  const sheet = page.getByRole('dialog', { name: 'New group' });
  await sheet.getByLabel('Group name').fill(name);
  for (const member of members) await sheet.getByRole('checkbox', { name: member }).click();
  await sheet.getByRole('button', { name: 'Create group' }).click();
  await page.getByLabel('Message…').waitFor();
}

/** From the list of chats. */
export async function openThread(page: Page, name: string): Promise<void> {
  await page.getByRole('main').getByText(name, { exact: true }).first().click();
}

export async function leaveThread(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Back', exact: true }).click();
}

export async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Message…').fill(text);
  await page.keyboard.press('Enter');
}

/** In the open thread, and not where it is quoted. */
export const message = (page: Page, text: string): Locator =>
  page.getByRole('log').getByText(text, { exact: true }).and(page.locator('[dir=auto]'));

/** From what the right mouse button offers for a message. */
export async function inMessageMenu(page: Page, text: string, entry: string): Promise<void> {
  await message(page, text).click({ button: 'right' });
  const menu = page.getByRole('dialog', { name: 'Message actions' });
  await menu.getByRole('button', { name: entry, exact: true }).click();
  await menu.waitFor({ state: 'detached' });
}

/** The texts that the open thread shows, in order. */
export const rowsOf = (page: Page): Promise<string[]> => page.locator('[data-msg-id] span[dir=auto]').allInnerTexts();

/** From the menu of the open thread; resolves with the number that the sheet shows. */
export async function openSafetyNumber(page: Page): Promise<string> {
  await page.getByRole('button', { name: 'More', exact: true }).click();
  await page.getByRole('button', { name: /^(Verify safety number|Safety number verified)$/ }).click();
  return page
    .getByRole('dialog', { name: 'Safety number' })
    .getByText(/^(\d{5} ?){12}$/)
    .innerText();
}

/** From what a long press, or the right mouse button, offers for a chat. */
export async function inMenuOf(page: Page, name: string, entry: string): Promise<void> {
  await page.getByRole('main').getByText(name, { exact: true }).first().click({ button: 'right' });
  const menu = page.getByRole('dialog', { name });
  await menu.getByRole('button', { name: entry }).click();
  await menu.waitFor({ state: 'detached' });
}

type GivenFile = { name: string; mimeType: string; buffer: Buffer };

/** From the sheet behind the plus button of the open thread. A large file by its path. */
export async function attach(
  page: Page,
  tile: 'Photos' | 'Encrypted File',
  file: string | GivenFile | GivenFile[],
): Promise<void> {
  await page.getByRole('button', { name: 'Add attachment' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: tile }).click();
  await (await chooser).setFiles(file);
}

/** From the same sheet, at once. */
export async function share(page: Page, tile: 'Share Location' | 'Contact Card'): Promise<void> {
  await page.getByRole('button', { name: 'Add attachment' }).click();
  await page.getByRole('button', { name: tile }).click();
}

/**
 * The browser takes our word for when it was: no machine is too slow for a double click. `between` waits for what the first half
 * does.
 */
export async function clickAt(
  devTools: CDPSession,
  { x, y }: { x: number; y: number },
  clickCount: number,
  between = async (): Promise<unknown> => undefined,
): Promise<void> {
  const now = Date.now() / 1_000;
  const mouse = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', count = 0, afterS = 0) =>
    devTools.send('Input.dispatchMouseEvent', {
      ...{ type, x, y, clickCount: count, timestamp: now + afterS },
      button: count ? 'left' : 'none',
    });
  await mouse('mouseMoved');
  for (let count = 1; count <= clickCount; count++) {
    if (count > 1) await between();
    await mouse('mousePressed', count, count * 0.2);
    await mouse('mouseReleased', count, count * 0.2 + 0.02);
  }
}

export async function doubleClick(control: Locator): Promise<void> {
  // It is there, lies still, and nothing lies above it.
  await control.hover();
  const { x, y, width, height } = (await control.boundingBox())!;
  const devTools = await control.page().context().newCDPSession(control.page());
  await clickAt(devTools, { x: x + width / 2, y: y + height / 2 }, 2);
  await devTools.detach();
}
