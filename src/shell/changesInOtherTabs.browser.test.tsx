/** What the user changes in another tab has to apply in this tab, too. An iframe of the same origin plays the other tab. */
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { idleTransfer } from '../accounts/facetoface/quorSyncState';
import { withAccountLock } from '../crypto/endAccountElsewhere';
import type { Services } from '../foundation/app';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { isAppUnlocked, markAppUnlocked } from '../vault/appLock';
import { lockInBackground } from './effects/lockInBackground';
import { followChosenGateway } from './followChosenGateway';
import { followSignIn } from './followSignIn';
import { shellStore } from './testing/shellStore';
import { followTheme } from './theme';

const MINUTE_MS = 60_000;
const frame = document.createElement('iframe');
/**
 * The frame has a window only while it is in the document, so its storage is looked up at each
 * call. A browser sends the `storage` event only to other documents of the origin. A write through
 * the frame therefore fires it in this page, while a write to this page's own `localStorage` would
 * not.
 */
const otherTab = () => frame.contentWindow!.localStorage;
/**
 * What each test has started, as functions that stop it. `afterEach` runs them, so that no
 * listener reacts to the writes of the next test.
 */
let undo: (() => void)[] = [];

beforeEach(() => {
  localStorage.clear();
  document.body.append(frame);
});
afterEach(() => {
  for (const stop of undo) stop();
  undo = [];
  frame.remove();
  localStorage.clear();
  // Removes the property that `look` defines on the document itself, which uncovers the browser's
  // own `hidden` again.
  Reflect.deleteProperty(document, 'hidden');
});

test('if another tab changes the theme or the language, or clears all settings, this tab follows immediately', async () => {
  const root = createRoot(document.createElement('div'));
  root.render(<LocaleProvider>{null}</LocaleProvider>);
  undo = [followTheme(), () => root.unmount()];
  const { dataset } = document.documentElement;
  const page = () => [dataset.theme, document.documentElement.lang];
  otherTab().setItem('hv_theme_mode', 'light');
  otherTab().setItem('halvex_locale_v1', 'zh');
  await expect.poll(page).toEqual(['light', 'zh-CN']);
  otherTab().setItem('halvex_locale_v1', 'en');
  await expect.poll(page).toEqual(['light', 'en']);
  // `clear()` fires a single `storage` event whose key is null, so code that only compares key
  // names would miss it.
  otherTab().clear();
  await expect.poll(() => dataset.theme).toBe('dark');
});

test('the page reloads if another tab chooses another gateway, but not for other settings', async () => {
  const reload = vi.fn();
  undo = [followChosenGateway(reload)];
  // Listens before it writes, and counts the reloads only after the event has reached this page. A
  // count of 0 thus means that the change arrived and was ignored.
  const choose = async (name: string, value: string) => {
    const storageEvent = new Promise((resolve) => addEventListener('storage', resolve, { once: true }));
    otherTab().setItem(name, value);
    await storageEvent;
    return reload.mock.calls.length;
  };
  expect(await choose('hv_theme_mode', 'light')).toBe(0);
  expect(await choose('halvex_custom_gateway_origin_v1', 'https://mine.example')).toBe(1);
});

test('the app locks after 15 minutes in the background, and unlocks if a signed-in user switches the app lock off in another tab', async () => {
  let now = 1_000;
  const store = shellStore();
  const services = { session: null } as Services;
  let running = 0;
  // Two clocks that the test moves by hand and separately: `now` can also jump back, as when the
  // user sets the time.
  const clocks = { now: () => now, running: () => running };
  undo = [lockInBackground({ store, services }, clocks)];
  const look = (hidden: boolean) => {
    // `hidden` is a read-only getter of the prototype, so a property on the document itself has to
    // cover it. It must be configurable, or the next call could not redefine it.
    Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
    document.dispatchEvent(new Event('visibilitychange'));
  };
  const lock = JSON.stringify({ v: 2, salt: '00'.repeat(16), hash: '00'.repeat(32) });
  const choose = (pin: string) => {
    const storageEvent = new Promise((resolve) => addEventListener('storage', resolve, { once: true }));
    otherTab().setItem('halvex_app_lock_v1', pin);
    return storageEvent;
  };

  look(true);
  // 20 minutes are past the limit, but the app is marked as unlocked before the page shows again,
  // and so it stays open.
  now += 20 * MINUTE_MS;
  await choose(lock);
  markAppUnlocked();
  look(false);
  expect(store.get().appLocked).toBe(false);

  look(true);
  // Exactly 15 minutes already lock the app, and the mark set by `markAppUnlocked` is gone too.
  now += 15 * MINUTE_MS;
  look(false);
  expect([store.get().appLocked, isAppUnlocked()]).toEqual([true, false]);
  await choose('');
  expect(store.get().appLocked).toBe(true);
  // `lockInBackground` holds this same object, so the session counts without a restart.
  services.session = {} as Services['session'];
  await choose('none');
  expect(store.get().appLocked).toBe(false);

  // The page started in the background. Then one of three things happens: 10 minutes pass, the clock is set back, or 15 minutes pass while
  // the clock stands still.
  await choose(lock);
  for (const [set, isLocked] of [
    [() => (now += 10 * MINUTE_MS), false],
    [() => (now -= 60 * MINUTE_MS), true],
    [() => (running += 15 * MINUTE_MS), true],
  ] as const) {
    for (const stop of undo) stop();
    // Set without `look`, because a page that starts in the background gets no `visibilitychange`
    // event at first.
    Object.defineProperty(document, 'hidden', { value: true, configurable: true });
    undo = [lockInBackground({ store, services }, clocks)];
    store.set('appLocked', false);
    // Has to run after `lockInBackground` has started, so that the time passes under its watch.
    set();
    look(false);
    expect(store.get().appLocked).toBe(isLocked);
  }
});

test('a page that is signed out opens the account once another tab has signed in and has stored everything', async () => {
  const begin = vi.fn();
  let isSignedOut = true;
  const store = shellStore({ quorSync: idleTransfer });
  const accountVault = { hasVault: () => true, isSignedOut: () => isSignedOut };
  undo = [followSignIn({ store, services: { accountVault } }, begin)];
  const write = async () => {
    const storageEvent = new Promise((resolve) => addEventListener('storage', resolve, { once: true }));
    // A `storage` event fires only if the value changes, hence the random one. The 50 ms
    // afterwards give a wrong call of `begin` time to show up.
    otherTab().setItem('hv_theme_mode', String(Math.random()));
    await storageEvent;
    await new Promise((settled) => setTimeout(settled, 50));
  };
  await write();
  // Plays a tab that is still storing the account: the user already counts as signed in, but
  // `begin` has to wait until this lock is released.
  await withAccountLock(async () => {
    isSignedOut = false;
    await write();
    expect(begin).not.toHaveBeenCalled();
  });
  await expect.poll(() => begin.mock.calls.length).toBe(1);
  // Once the vault is unlocked, further writes must not begin a second time.
  store.set('vaultUnlocked', true);
  await write();
  expect(begin).toHaveBeenCalledOnce();
});
