import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceSettings } from './deviceSettings';
import { stubPage } from './testing/stubPage';

const { theme, locale, presenceMode, keepAlive, appLock, chatFont, messageSound, screenProtection } = deviceSettings;
const PIN = { v: 2, salt: '0a'.repeat(16), hash: '0b'.repeat(32) } as const;

beforeEach(() => stubPage());
afterEach(() => {
  for (const setting of Object.values(deviceSettings)) setting.reset();
  vi.unstubAllGlobals();
});

test.each<[what: string, { key: string; get(): unknown }, stored: string | null, value: unknown]>([
  ['if no theme is stored, the app is dark', theme, null, 'dark'],
  ['a stored theme is used', theme, 'system', 'system'],
  ['a stored choice of who sees the online status is used', presenceMode, 'hidden', 'hidden'],
  ['an unknown choice of who sees the online status is ignored', presenceMode, 'Hidden', 'mutual'],
  ['a setting stored as "0" is off', keepAlive, '0', false],
  ['a setting that is neither "0" nor "1" has its initial value', keepAlive, 'yes', true],
  ['a setting stored as an empty text has its initial value', messageSound, '', true],
  ['an unknown text size is ignored', chatFont, 'xl', 'md'],
  ['a setting stored as "true" is on', screenProtection, 'true', true],
  ['a stored app lock is used', appLock, JSON.stringify(PIN), PIN],
  ['an app lock without a hash is ignored', appLock, JSON.stringify({ ...PIN, hash: '' }), null],
  ['an app lock that is not an object is ignored', appLock, 'null', null],
  ['an app lock with incomplete JSON is ignored', appLock, '{"v":2,', null],
])(
  'a setting has the value in local storage, or its initial value if the stored one is invalid: %s',
  (_what, { key, get }, stored, value) => {
    if (stored !== null) localStorage.setItem(key, stored);
    expect(get()).toEqual(value);
    // `get` must return the same object until the setting changes, because React takes a different object for a changed value.
    expect(get()).toBe(get());
  },
);

test.each<[stored: string | null, browser: string | undefined, expected: string]>([
  ['en', 'zh-CN', 'en'],
  ['zh', 'en-US', 'zh'],
  [null, 'zh-TW', 'zh'],
  [null, 'ZH-hk', 'zh'],
  [null, 'fr-FR', 'en'],
  [null, undefined, 'zh'],
  ['EN', 'zh-CN', 'zh'],
  ['', 'de', 'en'],
])('with the language setting %j in a browser set to %s, the app speaks %s', (stored, browser, expected) => {
  if (stored !== null) localStorage.setItem(locale.key, stored);
  vi.stubGlobal('navigator', { language: browser });
  expect(locale.get()).toBe(expected);
});

test('each device setting is stored in its own format, and subscribers hear of changes until they unsubscribe', () => {
  const seen: unknown[] = [];
  const stop = theme.subscribe((value) => seen.push(value));
  theme.set('light');
  theme.reset();
  stop();
  theme.set('system');
  keepAlive.set(false);
  appLock.set(PIN);
  expect(seen).toEqual(['light', 'dark']);
  expect(localStorage.getItem('hv_theme_mode')).toBe('system');
  expect(localStorage.getItem('halvex_keep_alive_enabled_v1')).toBe('0');
  expect(JSON.parse(localStorage.getItem('halvex_app_lock_v1') ?? '')).toEqual(PIN);
});

test('a setting that cannot be stored is used until the page is closed, but an app lock that cannot be stored is not set', () => {
  theme.set('light');
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  const seen: unknown[] = [];
  const undo = [theme.subscribe((value) => seen.push(value)), appLock.subscribe((value) => seen.push(value))];
  theme.set('system');
  expect([appLock.store(PIN), appLock.get(), theme.get(), seen]).toEqual([false, null, 'system', ['system']]);
  full.mockRestore();
  theme.set('dark');
  expect([theme.get(), localStorage.getItem(theme.key)]).toEqual(['dark', 'dark']);

  vi.stubGlobal('localStorage', undefined);
  locale.set('en');
  expect([locale.get(), theme.get()]).toEqual(['en', 'dark']);
  for (const stop of undo) stop();
});
