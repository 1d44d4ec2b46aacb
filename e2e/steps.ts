/** Common steps of users in the app, for all tests. If a screen changes, change its steps here. */
import type { CDPSession, Locator, Page } from 'playwright';
import { type AppInPage, appIn } from './appInPage';

export const TEST_ACCOUNT_PASSWORD = 'correct horse';

/** Marks the offer of notifications and the reminder to save a backup as answered, because they would cover the app. */
const settleOffers = (page: Page) =>
  page.evaluate(() => {
    localStorage.setItem('halvex_push_prompt_done', 'true');
    // Dismiss the reminder to save a backup for a month, because some tests set the clock ahead.
    localStorage.setItem('halvex_backup_nudge_dismissed_at', String(Date.now() + 30 * 86_400_000));
  });

/** Opens the form for a new account from the welcome screen, unless the app has already done so. */
export async function passWelcome(page: Page): Promise<void> {
  await settleOffers(page);
  const enter = page.getByRole('button', { name: 'Create your identity' });
  const field = page.getByLabel('QuorID Username');
  await enter.or(field).waitFor();
  if (await enter.isVisible()) await enter.click({ timeout: 5_000 }).catch(() => {});
  await field.waitFor();
}

/**
 * Reloads the page, but only after the app has removed the entries of closed sheets from the browser's history. To remove them, the app
 * goes back in the history, which would cancel a reload at the same moment.
 */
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

/** Goes through the introduction for new users. */
export async function passOnboarding(page: Page): Promise<void> {
  const card = (title: string) => page.getByRole('dialog', { name: title });
  await card('End-to-end encrypted chat').getByRole('button', { name: 'Next' }).click();
  await card('Two devices are enough').getByRole('button', { name: 'Next' }).click();
  await card('Choose a name and photo').getByRole('button', { name: 'Save and continue' }).click();
  await card('You are ready to chat').getByRole('button', { name: 'Enter chat' }).click();
}

/** Creates an account. If the device already has another one, the app then asks whether to replace it. The caller has to answer that. */
export async function makeAccount(page: Page, quorId: string, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  await page.getByLabel('QuorID Username').fill(quorId);
  await page.getByRole('button', { name: 'Next: name and password' }).click();
  await page.getByLabel('Local Password').fill(password);
  await page.getByLabel('Confirm Password').fill(password);
  await page.getByRole('button', { name: 'Complete Registration' }).click();
}

/** Accepts the invite whose link the user has opened. */
export const agreeToLink = (page: Page): Promise<void> =>
  page
    .getByRole('dialog', { name: /^(Add as a friend|Join their group)/ })
    .getByRole('button', { name: /^(Send request|Join Group)/ })
    .click();

/** Signs up, and continues to the list of chats. If the user has opened an invite link, the app then asks about the invite. */
export async function register(page: Page, quorId: string, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  await passWelcome(page);
  await makeAccount(page, quorId, password);
  await passOnboarding(page);
}

export async function signUp(page: Page, quorId: string, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  await register(page, quorId, password);
  // Find the heading by its HTML element. After an invite link, a sheet may cover the list of chats and hide it from screen readers.
  await page.locator('h1', { hasText: /^Chats/ }).waitFor();
  // Mark the offer of notifications and the reminder to save a backup as answered again, because they appear once more for a new account.
  await settleOffers(page);
}

/** Simulates a return to the page after a minute, when the app looks for updates. */
export const comeBackLater = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 61_000;
    dispatchEvent(new Event('focus'));
  });

/** Opens a section of the Me tab, whose row begins with this text. Any other section closes. */
export async function openSettings(page: Page, section: string): Promise<void> {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: new RegExp(`^${section}`) }).click();
  await page.locator('[data-settings-section]').waitFor();
}

/** Shows the recovery phrase, and returns it. The account section of the Me tab has to be open. The sheet with the phrase stays open. */
export async function revealWords(page: Page, password = TEST_ACCOUNT_PASSWORD): Promise<string> {
  await page.getByRole('button', { name: 'Show my 12 recovery words' }).click();
  const sheet = page.getByRole('dialog', { name: 'Your 12 recovery words' });
  await sheet.getByRole('checkbox', { name: /I understand the risk/ }).check();
  await sheet.getByRole('button', { name: 'Show my 12 recovery words' }).click();
  await sheet.getByLabel('Enter your local password').fill(password);
  await page.keyboard.press('Enter');
  return sheet.getByRole('code').innerText();
}

/** Signs out. Of the user's data, only the account stays on this device, encrypted with its password. */
export async function signOut(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('heading', { name: /Unlock Halvex/ }).waitFor();
}

export async function unlock(page: Page, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  await page.getByLabel('Local Password').fill(password);
  await page.getByRole('button', { name: 'Unlock Halvex' }).click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
}

/** Opens the form for restoring an account, on a device that was never used. */
export async function openRestore(page: Page): Promise<void> {
  await passWelcome(page);
  await page.getByRole('button', { name: /Already have an account/ }).click();
}

export async function restoreByHandle(page: Page, quorId: string, password = TEST_ACCOUNT_PASSWORD): Promise<void> {
  await page.getByLabel('QuorID account').fill(quorId);
  await page.getByLabel('Account password').fill(password);
  await page.getByRole('button', { name: 'Sign in and sync friends' }).click();
}

/** Restores an account by its recovery phrase, under its own handle or a new one. */
export async function restoreByWords(
  page: Page,
  words: string,
  password = TEST_ACCOUNT_PASSWORD,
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

/** Makes two people friends. Both see their list of chats afterwards. */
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

/** Accepts a friend request. Its sheet opens by itself. */
export async function acceptFriend(page: Page, name: string): Promise<void> {
  await page.getByRole('dialog', { name: 'New friends' }).getByText(name, { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Accept' }).click();
}

/** Creates a group of friends, starting from the list of chats. The group's chat is open afterwards. */
export async function makeGroup(page: Page, name: string, members: readonly string[]): Promise<void> {
  await page.getByRole('button', { name: 'New group', exact: true }).click();
  const sheet = page.getByRole('dialog', { name: 'New group' });
  await sheet.getByLabel('Group name').fill(name);
  for (const member of members) await sheet.getByRole('checkbox', { name: member }).click();
  await sheet.getByRole('button', { name: 'Create group' }).click();
  await page.getByLabel('Message…').waitFor();
}

/** Opens a chat from the list of chats. */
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

/** Finds a message in the open chat, but not where it is quoted. */
export const message = (page: Page, text: string): Locator =>
  page.getByRole('log').getByText(text, { exact: true }).and(page.locator('[dir=auto]'));

/** Chooses an entry of a message's menu. */
export async function inMessageMenu(page: Page, text: string, entry: string): Promise<void> {
  await message(page, text).click({ button: 'right' });
  const menu = page.getByRole('dialog', { name: 'Message actions' });
  await menu.getByRole('button', { name: entry, exact: true }).click();
  await menu.waitFor({ state: 'detached' });
}

/** The texts in the open chat, in order. */
export const rowsOf = (page: Page): Promise<string[]> => page.locator('[data-msg-id] span[dir=auto]').allInnerTexts();

/** Opens the safety number from the menu of the open chat, and returns it. */
export async function openSafetyNumber(page: Page): Promise<string> {
  await page.getByRole('button', { name: 'More', exact: true }).click();
  await page.getByRole('button', { name: /^(Verify safety number|Safety number verified)$/ }).click();
  return page
    .getByRole('dialog', { name: 'Safety number' })
    .getByText(/^(\d{5} ?){12}$/)
    .innerText();
}

/** Chooses an entry of a chat's menu in the list of chats. */
export async function inMenuOf(page: Page, name: string, entry: string): Promise<void> {
  await page.getByRole('main').getByText(name, { exact: true }).first().click({ button: 'right' });
  const menu = page.getByRole('dialog', { name });
  await menu.getByRole('button', { name: entry }).click();
  await menu.waitFor({ state: 'detached' });
}

type GivenFile = { name: string; mimeType: string; buffer: Buffer };

/** Sends files from the attachment sheet of the open chat. Large files have to be given by their path. */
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

/** Shares a location or contact card from the attachment sheet. */
export async function share(page: Page, tile: 'Share Location' | 'Contact Card'): Promise<void> {
  await page.getByRole('button', { name: 'Add attachment' }).click();
  await page.getByRole('button', { name: tile }).click();
}

/**
 * Clicks several times with fixed times between the clicks, so that even a slow machine produces a double click. `between` runs after the
 * first click.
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
  // Wait until the control is visible, still and not covered.
  await control.hover();
  const { x, y, width, height } = (await control.boundingBox())!;
  const devTools = await control.page().context().newCDPSession(control.page());
  await clickAt(devTools, { x: x + width / 2, y: y + height / 2 }, 2);
  await devTools.detach();
}
