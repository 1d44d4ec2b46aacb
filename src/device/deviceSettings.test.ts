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
  ['nothing', theme, null, 'dark'],
  ['a theme', theme, 'system', 'system'],
  ['a mode', presenceMode, 'hidden', 'hidden'],
  ['a mode that nobody knows', presenceMode, 'Hidden', 'mutual'],
  ['a switch that is off', keepAlive, '0', false],
  ['half a switch', keepAlive, 'yes', true],
  ['no text at all', messageSound, '', true],
  ['a size that nobody knows', chatFont, 'xl', 'md'],
  ['a switch with words', screenProtection, 'true', true],
  ['a lock', appLock, JSON.stringify(PIN), PIN],
  ['a lock without a hash', appLock, JSON.stringify({ ...PIN, hash: '' }), null],
  ['a lock that is no object', appLock, 'null', null],
  ['a lock cut off', appLock, '{"v":2,', null],
])('a device setting reads stored text, or has its initial value: %s', (_what, { key, get }, stored, value) => {
  if (stored !== null) localStorage.setItem(key, stored);
  expect(get()).toEqual(value);
  // React needs the same object for an unchanged setting.
  expect(get()).toBe(get());
});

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

test('a setting that local storage refuses still holds in its own tab, but an app lock that cannot be stored does not', () => {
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
