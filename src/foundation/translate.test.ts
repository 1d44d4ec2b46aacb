import { afterEach, expect, test, vi } from 'vitest';
import type { TextKey } from './texts/catalogs';
import { detectInitialLocale, getLocale, type Locale, setLocale, subscribeLocale, translate } from './translate';

afterEach(() => vi.unstubAllGlobals());

test.each<[stored: string | null, browser: string | undefined, expected: Locale]>([
  ['en', 'zh-CN', 'en'],
  ['zh', 'en-US', 'zh'],
  [null, 'zh-TW', 'zh'],
  [null, 'ZH-hk', 'zh'],
  [null, 'fr-FR', 'en'],
  [null, undefined, 'zh'],
  ['EN', 'zh-CN', 'zh'],
  ['', 'de', 'en'],
])('stored %j in a browser that speaks %s: %s', (stored, browser, expected) => {
  vi.stubGlobal('localStorage', { getItem: () => stored });
  vi.stubGlobal('navigator', { language: browser });
  expect(detectInitialLocale()).toBe(expected);
});

test('blocked storage keeps neither the detection nor a choice from working', () => {
  const blocked = () => {
    throw new Error('blocked');
  };
  vi.stubGlobal('localStorage', { getItem: blocked, setItem: blocked });
  vi.stubGlobal('navigator', { language: 'fr' });
  expect(detectInitialLocale()).toBe('en');
  setLocale('zh');
  expect(getLocale()).toBe('zh');
});

test('a choice is stored and told to every subscriber; anything but the two languages is ignored', () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', { setItem: (key: string, value: string) => stored.set(key, value) });
  const seen: string[] = [];
  const stop = subscribeLocale((locale) => seen.push(`${locale} ${getLocale()}`));
  setLocale('en');
  setLocale('en');
  setLocale('fr' as Locale);
  stop();
  expect([seen, [...stored], getLocale()]).toEqual([['en en', 'en en'], [['halvex_locale_v1', 'en']], 'en']);
});

test.each<[what: string, key: string, params: Record<string, string | number | null> | undefined, text: string]>([
  ['a key in the other language', 'common.all', undefined, 'All'],
  ['a key without a namespace', 'shareScreen', undefined, 'Share Screen'],
  ['an unknown key', 'common.nothing', undefined, 'common.nothing'],
  ['a namespace', 'common', undefined, 'common'],
  ['a key that runs on', 'common.all.more', undefined, 'common.all.more'],
  ['an inherited member', 'common.constructor', undefined, 'common.constructor'],
  ['an inherited namespace', '__proto__.toString', undefined, '__proto__.toString'],
  ['an empty text', 'vault.wordIndexSuffix', undefined, ''],
  ['zero', 'chats.unreadCount', { n: 0 }, '0 unread'],
  ['no parameters at all', 'chats.unreadCount', undefined, '{n} unread'],
  ['a missing parameter', 'chats.unreadCount', {}, ' unread'],
  ['an inherited parameter', 'chats.unreadCount', Object.create({ n: 5 }), ' unread'],
  ['a name that looks like an instruction', 'chats.recalledNamed', { name: '$& {name}' }, '$& {name} unsent a message'],
])('%s: %s', (_what, key, params, text) => {
  expect(translate(key as TextKey, params, 'en')).toBe(text);
});
