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
import { holdUp } from '../ui/testing/heldCode';
import { letMove } from '../ui/testing/letMove';
import type { GateResult, RestoreInput } from '../vault/gateActions';
import { deriveDid } from '../vault/seedDerivation';
import type { VaultHints } from '../vault/vaultRecord';
import { AppLockScreen } from './AppLockScreen';
import { BootSplash } from './BootSplash';
import { doorTexts, VaultGate } from './VaultGate';

addTexts(doorTexts);
await letMove();

const PHRASE = 'test test test test test test test test test test test junk';
const ANN: VaultHints = { quorId: 'ann', nickname: 'Ann B', evmAddress: `0x${'a'.repeat(40)}` };
const LINK = 'halvex://migrate?v=2&salt=00&iv=00&ct=00';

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

/** A gate whose directory answers when the test says so, and which lets nobody in. */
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
  /** Waits for the question; what it gives answers with the owner, if there is one. */
  const question = (quorId: string) => vi.waitUntil(() => asked[quorId], 30_000);
  return { question, tried };
}

test('a handle is checked while it is typed, and an answer that comes late is not taken for the next one', async () => {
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
  // The directory's answer has arrived on this device.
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
  // What may still become the password is wrong only once the user goes on.
  await userEvent.keyboard('{Backspace}');
  await expect.element(mismatch).not.toBeInTheDocument();
  await userEvent.keyboard('{Tab}');
  await expect.element(mismatch).toBeVisible();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}secret{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not today');
  const typed = { quorId: 'ann12', nickname: 'ann12', password: 'secret', confirmPassword: 'secret' };
  expect(tried).toEqual([typed]);
});

test('a password that this device does not know can be tried at the gateway, once it was tried here', async () => {
  const { tried } = openGate({ account: ANN });
  await userEvent.type(page.getByLabelText('Local Password'), 'the new one');
  await expect.element(button('Unlock Halvex')).toBeEnabled();
  await expect.element(button('I changed it on another device')).not.toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  await button('I changed it on another device').click();
  await expect.poll(() => tried).toEqual(['the new one', 'the new one']);
});

test('what an input method is composing stays until it is done', async () => {
  openGate();
  const field = page.getByLabelText('QuorID Username');
  await field.click();
  const { send } = cdp() as unknown as { send(method: string, params: object): Promise<unknown> };
  await send('Input.imeSetComposition', { text: "ni'hao", selectionStart: 6, selectionEnd: 6 });
  await expect.element(field).toHaveValue("ni'hao");
  await send('Input.insertText', { text: '你好ab' });
  await expect.element(field).toHaveValue('ab');
});

test('every way back asks for what it needs, and for nothing else', async () => {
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
  await words.fill(PHRASE);
  // Neither this device nor the directory knows the account.
  (await question(encodeURIComponent(await deriveDid(PHRASE))))();
  await expect.element(page.getByText('Identity resolved')).toBeVisible();
  await submit('Confirm & Enter');
  const found = last().quorId;
  expect(last()).toMatchObject({ text: PHRASE, quorId: expect.stringMatching(/^u_/) });
  await button('Change ID').click();
  await expect.element(page.getByLabelText('QuorID account')).toHaveValue(found);
  await userEvent.keyboard('x');
  await submit('Confirm & Enter');
  expect(last().quorId).toBe(`${found}x`);

  await words.fill(LINK);
  await expect.element(words).not.toBeInTheDocument();
  await expect.element(page.getByLabelText('QuorID account')).not.toBeInTheDocument();
  await expect.element(page.getByLabelText('Pairing password')).toHaveFocus();
  await expect.element(button('Sign in and sync friends')).toBeDisabled();
  await userEvent.keyboard('for the code');
  await submit('Sign in and sync friends');
  expect(last()).toMatchObject({ text: LINK, pairingPassword: 'for the code', password: 'secret' });
  await button('Clear').click();
  await expect.element(words).toHaveValue('');
});

test('a code scanned from another device fills the form, any other is refused', async () => {
  const { question } = openGate();
  holdUp('https://example.com/');
  await button('Scan Device Migration QR').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Invalid QR payload');
  holdUp(`halvex://migrate?${new URLSearchParams({ mnemonic: PHRASE, quorId: 'tess' })}`);
  await button('Scan Device Migration QR').click();
  (await question(encodeURIComponent(await deriveDid(PHRASE))))();
  await expect.element(page.getByText('@tess')).toBeVisible();
});

test('the lock takes six digits at once and fewer by Enter, and says when PINs are refused', async () => {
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

test('the welcome turns its slides and goes on by itself, once', async () => {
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

test('every screen passes the rules of WCAG in both themes', async () => {
  async function check(what: string) {
    // On a gradient axe measures no contrasts.
    document.querySelector('main')!.style.background = 'var(--ground)';
    for (const theme of ['dark', 'light']) {
      document.documentElement.dataset.theme = theme;
      expect(await accessibilityFaults(), `${what}, ${theme}`).toEqual([]);
    }
  }
  // Holds the slides: one that is fading in is pale.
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
