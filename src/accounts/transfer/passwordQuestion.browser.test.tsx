/*
 * Checks in a browser that the question for the account's password closes, and that the recovery
 * phrase stays hidden, once the form no longer allows them. `show` renders a screen with fake
 * services whose password check stays pending until the test ends it. Meanwhile the tests untick
 * boxes or shorten passwords through the shared locators, and then look at what is left on the
 * screen.
 */
import type { ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { AppContext, type AppState, createStore, type Services } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { createOverlays, OverlayRoot } from '../../ui';
import { AccountTransferPanel } from './AccountTransferPanel';
import { RecoveryWordsSheet } from './RecoveryWordsSheet';
import { accountTexts } from './texts';

addTexts({ account: accountTexts });

const RECOVERY_PHRASE_REVEALED_BY_PASSWORD_CHECK = 'test test test test test test test test test test test junk';

let root: Root;
beforeEach(() => {
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  // Unmounting comes first, so that React cleans up effects and removes its own nodes before the
  // page is emptied.
  root.unmount();
  document.body.replaceChildren();
});

/** Shows a screen while an account is open. The check of the account's password succeeds as soon as `finishCheck` is called. */
function show(screen: ReactNode) {
  let finishCheck!: () => void;
  // The promise runs this function at once, so `finishCheck` is already set when `show` returns
  // it.
  const check = new Promise<string>((resolve) => {
    finishCheck = () => resolve(RECOVERY_PHRASE_REVEALED_BY_PASSWORD_CHECK);
  });
  // `revealMnemonic` ignores what was typed, so any password passes. `hasVault` must be true, or
  // the export would start without asking for a password.
  const accountVault = { hasVault: () => true, revealMnemonic: () => check };
  const services = { accountVault } as unknown as Services;
  const store = createStore({ contacts: [] } as unknown as AppState);
  root.render(
    <LocaleProvider>
      <AppContext value={{ store, services }}>
        <OverlayRoot overlays={createOverlays()}>{screen}</OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );
  return { finishCheck };
}

const button = (name: string) => page.getByRole('button', { name });
const isAlone = page.getByRole('checkbox', { name: 'my surroundings are private' });
const accountPassword = page.getByLabelText('Enter your local password');

test('the recovery phrase stays hidden if the user unchecks that they are alone while the password is being checked', async () => {
  const { finishCheck } = show(<RecoveryWordsSheet onClose={() => {}} />);
  await isAlone.click();
  await button('Show my 12 recovery words').click();
  await accountPassword.fill('blue kettle');
  await button('OK').click();
  // This second click unticks the box while the check is pending. If `finishCheck` ran first, the
  // test would cover an ordinary reveal.
  await isAlone.click();
  finishCheck();
  await expect.element(button('Show my 12 recovery words')).toBeDisabled();
  await isAlone.click();
  await expect.element(button('Show my 12 recovery words')).toBeEnabled();
});

test('the question for the account password closes if the user shortens the file password too much, or unchecks that nobody else can see the screen', async () => {
  show(<AccountTransferPanel />);
  const filePassword = page.getByLabelText('Password (min 8 characters)');
  await filePassword.fill('over the hills');
  await page.getByRole('checkbox', { name: 'if I lose this password' }).click();
  await button('Export friends snapshot').click();
  await expect.element(accountPassword).toBeVisible();
  // "short" has 5 characters and the file needs 8, so the open question must close without a click
  // on Cancel.
  await filePassword.fill('short');
  await expect.element(accountPassword).not.toBeInTheDocument();

  await page.getByLabelText('Pairing password').fill('paper boat');
  await isAlone.click();
  await button('Show Migration QR').click();
  await expect.element(accountPassword).toBeVisible();
  // The pairing password is still long enough here, so only the unticked box can close the
  // question.
  await isAlone.click();
  await expect.element(accountPassword).not.toBeInTheDocument();
});
