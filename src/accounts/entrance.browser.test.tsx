import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { AppContext, type AppState, createStore, type Services } from '../foundation/app';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { addTexts } from '../foundation/texts/catalogs';
import { setLocale } from '../foundation/translate';
import { createQuorIdService } from '../messaging/contacts/quorIdService';
import { createOverlays, OverlayRoot } from '../ui';
import { accessibilityFaults } from '../ui/testing/accessibilityFaults';
import { enableAnimations } from '../ui/testing/enableAnimations';
import { showToCamera } from '../ui/testing/fakeCamera';
import type { GateResult, RestoreInput } from '../vault/gateActions';
import { deriveDid } from '../vault/seedDerivation';
import type { VaultHints } from '../vault/vaultRecord';
import { AppLockScreen } from './AppLockScreen';
import { BootSplash } from './BootSplash';
import { gateScreenTexts, VaultGate } from './VaultGate';

addTexts(gateScreenTexts);
await enableAnimations();

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';
const ANN: VaultHints = { quorId: 'ann', nickname: 'Ann B', evmAddress: `0x${'a'.repeat(40)}` };
const ACCOUNT_MIGRATION_LINK = 'halvex://migrate?v=2&salt=00&iv=00&ct=00';

let root: Root;
beforeEach(() => {
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  localStorage.clear();
});

const button = (name: string | RegExp) => page.getByRole('button', { name });
const show = (screen: ReactNode, services: Partial<Services> = {}) =>
  root.render(
    <LocaleProvider>
      <AppContext value={{ store: createStore({} as AppState), services: services as Services }}>
        <OverlayRoot overlays={createOverlays()}>{screen}</OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );

/** Opens a sign-in screen on which every attempt to sign in fails, and whose directory answers only when the test lets it. */
function openGate({ account = null as VaultHints | null } = {}) {
  const asked: Record<string, (did?: string) => void> = {};
  const quorIdService = createQuorIdService({
    fetch: (url) =>
      new Promise((resolve) => {
        asked[String(url).split('/').at(-1) ?? ''] = (did) =>
          resolve(did ? Response.json({ found: true, did }) : new Response(null, { status: 404 }));
      }),
  });
  const tried: unknown[] = [];
  const refuse = async (input: unknown): Promise<GateResult> => {
    tried.push(input);
    return { error: 'Not today', haptic: null, isWrongPassword: true };
  };
  const accountVault = {
    hasVault: () => account !== null,
    getVaultHints: () => account,
    hasBiometricBridge: () => false,
  };
  const gateActions = {
    unlock: refuse,
    unlockByGateway: refuse,
    createAccount: refuse,
    restore: refuse,
    restoreWhole: refuse,
  };
  const services = { quorIdService, accountVault, gateActions } as unknown as Services;
  show(<VaultGate onSuccess={() => {}} />, services);
  /**
   * Waits until the directory is asked for a handle, and returns a function that answers. Called with a DID, it names the handle's owner;
   * without one, it answers "not found".
   */
  const question = (quorId: string) => vi.waitUntil(() => asked[quorId], 30_000);
  return { question, tried };
}

test('a new handle is looked up while it is typed, and a late answer about a former one is ignored', async () => {
  const { question, tried } = openGate({ account: { ...ANN, nickname: ANN.quorId } });
  await button('Create New Account').click();
  const [field, next] = [page.getByLabelText('QuorID Username'), button('Next: name and password')];
  await userEvent.type(field, 'A-n N');
  await expect.element(field).toHaveValue('ann');
  await expect.element(page.getByText('Checking availability…')).toBeVisible();
  await expect.element(next).toBeDisabled();
  (await question('ann'))(`did:quor:${'b'.repeat(32)}`);
  await expect.element(page.getByText('This QuorID is already registered')).toBeVisible();

  await userEvent.type(field, '1');
  await expect.element(next).toBeDisabled();
  const late = await question('ann1');
  await userEvent.type(field, '2');
  late(`did:quor:${'c'.repeat(32)}`);
  // Wait until the app has stored the directory's late answer about the former handle on this device.
  await expect.poll(() => localStorage.getItem('halvex_quorid_registry_v1')).toContain('ann1"');
  await expect.element(page.getByText('Checking availability…')).toBeVisible();
  (await question('ann12'))();
  await expect.element(page.getByText('This QuorID is available')).toBeVisible();

  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByLabelText('Display Nickname')).toHaveValue('ann12');
  await userEvent.keyboard('secret{Tab}{Tab}secres');
  const mismatch = page.getByText('Passwords do not match');
  await expect.element(mismatch).toBeVisible();
  await expect.element(button('Complete Registration')).toBeDisabled();
  // An incomplete repetition of the password is an error only after the user has left the field.
  await userEvent.keyboard('{Backspace}');
  await expect.element(mismatch).not.toBeInTheDocument();
  await userEvent.keyboard('{Tab}');
  await expect.element(mismatch).toBeVisible();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}secret{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not today');
  const typed = { quorId: 'ann12', nickname: 'ann12', password: 'secret', confirmPassword: 'secret' };
  expect(tried).toEqual([typed]);
});

test('after a wrong password, the user can say that they changed the password on another device, and the app tries it again', async () => {
  const { tried } = openGate({ account: ANN });
  await userEvent.type(page.getByLabelText('Local Password'), 'the new one');
  await expect.element(button('Unlock Halvex')).toBeEnabled();
  await expect.element(button('I changed it on another device')).not.toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  await button('I changed it on another device').click();
  await expect.poll(() => tried).toEqual(['the new one', 'the new one']);
});

test('the handle field removes no characters while an input method is composing', async () => {
  openGate();
  const field = page.getByLabelText('QuorID Username');
  await field.click();
  const { send } = cdp() as unknown as { send(method: string, params: object): Promise<unknown> };
  await send('Input.imeSetComposition', { text: "ni'hao", selectionStart: 6, selectionEnd: 6 });
  await expect.element(field).toHaveValue("ni'hao");
  await send('Input.insertText', { text: '你好ab' });
  await expect.element(field).toHaveValue('ab');
});

test('each way to restore an account asks only for what it needs', async () => {
  const { question, tried } = openGate({ account: ANN });
  const submit = (name: string) => button(name).click();
  const last = () => tried.at(-1) as Partial<RestoreInput>;
  const password = () => page.getByLabelText(/^(Account password|Password for all)/);

  await userEvent.keyboard('wrong{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not today');
  await button('Switch account or restore').click();
  await expect.element(button('Sign in and sync friends')).toBeDisabled();
  await page.getByLabelText('QuorID account').fill('@Bob');
  await password().fill('secret');
  await submit('Sign in and sync friends');
  expect(last()).toMatchObject({ text: '', quorId: 'bob', password: 'secret' });

  await button(/Restore with your 12 words/).click();
  const words = page.getByLabelText('Enter 12-word mnemonic');
  await words.fill(RECOVERY_PHRASE);
  // The directory answers that the restored account has no handle.
  (await question(encodeURIComponent(await deriveDid(RECOVERY_PHRASE))))();
  await expect.element(page.getByText('Identity resolved')).toBeVisible();
  await submit('Confirm & Enter');
  const found = last().quorId;
  expect(last()).toMatchObject({ text: RECOVERY_PHRASE, quorId: expect.stringMatching(/^u_/) });
  await button('Change ID').click();
  await expect.element(page.getByLabelText('QuorID account')).toHaveValue(found);
  await userEvent.keyboard('x');
  await submit('Confirm & Enter');
  expect(last().quorId).toBe(`${found}x`);

  await words.fill(ACCOUNT_MIGRATION_LINK);
  await expect.element(words).not.toBeInTheDocument();
  await expect.element(page.getByLabelText('QuorID account')).not.toBeInTheDocument();
  await expect.element(page.getByLabelText('Pairing password')).toHaveFocus();
  await expect.element(button('Sign in and sync friends')).toBeDisabled();
  await userEvent.keyboard('for the code');
  await submit('Sign in and sync friends');
  expect(last()).toMatchObject({ text: ACCOUNT_MIGRATION_LINK, pairingPassword: 'for the code', password: 'secret' });
  await button('Clear').click();
  await expect.element(words).toHaveValue('');
});

test("scanning another device's migration code fills the sign-in form, and the code of a web page is refused", async () => {
  const { question } = openGate();
  showToCamera('https://example.com/');
  await button('Scan Device Migration QR').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Invalid QR payload');
  showToCamera(`halvex://migrate?${new URLSearchParams({ mnemonic: RECOVERY_PHRASE, quorId: 'tess' })}`);
  await button('Scan Device Migration QR').click();
  (await question(encodeURIComponent(await deriveDid(RECOVERY_PHRASE))))();
  await expect.element(page.getByText('@tess')).toBeVisible();
});

test('the app lock checks a PIN of six digits immediately and a shorter one after Enter, and says how long to wait after wrong ones', async () => {
  const tried: string[] = [];
  const onUnlock = async (pin: string) => {
    tried.push(pin);
    return false;
  };
  show(<AppLockScreen onUnlock={onUnlock} />);
  await expect.element(page.getByLabelText('4–6 digits')).toHaveFocus();
  await userEvent.keyboard('12a34');
  expect(tried).toEqual([]);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Wrong PIN');
  await userEvent.keyboard('4321');
  await button('Unlock').click();
  await expect.poll(() => tried).toEqual(['1234', '4321']);
  localStorage.setItem('halvex_app_lock_until_v1', String(Date.now() + 110_000));
  await userEvent.keyboard('123456');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Wait 2 min');
  expect(tried).toEqual(['1234', '4321', '123456']);
});

test('the welcome screen shows its slides in turn, and opens the app by itself after a moment', async () => {
  vi.useFakeTimers();
  const onEnter = vi.fn();
  flushSync(() => show(<BootSplash onEnter={onEnter} />));
  const slide = () => document.querySelector('[data-shown] h2')?.textContent;
  const wait = (ms: number) => flushSync(() => vi.advanceTimersByTime(ms));
  const seen = [slide()];
  wait(2_400);
  seen.push(slide());
  flushSync(() => document.querySelector<HTMLElement>('button[aria-label^="Instant"]')?.click());
  seen.push(slide());
  wait(799);
  expect(onEnter).not.toHaveBeenCalled();
  wait(1_601);
  seen.push(slide());
  wait(10_000);
  vi.useRealTimers();
  expect(onEnter).toHaveBeenCalledOnce();
  const [first, second, third] = [
    'Private, just between you',
    'Backed up, never lost',
    'Instant chat, easy on the battery',
  ];
  expect(seen).toEqual([first, second, third, first]);
});

test('start, lock and sign-in screens pass the accessibility rules of WCAG in both themes', async () => {
  async function check(what: string) {
    // The accessibility checker cannot measure the contrast of text on a gradient.
    document.querySelector('main')!.style.background = 'var(--ground)';
    for (const theme of ['dark', 'light']) {
      document.documentElement.dataset.theme = theme;
      expect(await accessibilityFaults(), `${what}, ${theme}`).toEqual([]);
    }
  }
  // Stop the slides: while a slide fades in, its text has too little contrast for the accessibility checker.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  show(<BootSplash error="No connection" onRetry={() => {}} />);
  await expect.element(page.getByRole('alert')).toBeVisible();
  await check('splash');
  vi.useRealTimers();
  show(<AppLockScreen onUnlock={async () => false} onPasswordUnlock={async () => false} />);
  await expect.element(page.getByText('App locked')).toBeVisible();
  await check('lock');

  const { question } = openGate({ account: ANN });
  await expect.element(page.getByText('(Ann B)')).toBeVisible();
  await check('unlock');
  await button('Forgot your password?').click();
  await check('restore');
  await button('Create New Account').click();
  await page.getByLabelText('QuorID Username').fill('ann1');
  (await question('ann1'))();
  await expect.element(page.getByText('This QuorID is available')).toBeVisible();
  await check('handle');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Confirm Password')).toBeVisible();
  await check('password');
});
