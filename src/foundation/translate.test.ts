/*
 * Checks how keys are looked up and how parameters are filled in. The first test goes through the
 * device's language setting, while the table of cases passes 'en' to `translate`, so it does not
 * depend on what that test leaves behind.
 */
import { expect, test } from 'vitest';
import { addTexts, type TextKey } from './texts/catalogs';
import { getLocale, type Locale, setLocale, translate } from './translate';

test('only English and Chinese can be chosen as the language', () => {
  setLocale('en');
  // The catalogs have no 'fr', so `setLocale` ignores it and 'en' stays.
  setLocale('fr' as Locale);
  expect([getLocale(), translate('tabs.contacts')]).toEqual(['en', 'Contacts']);
});

// An empty text counts as found, since `translate` falls back to the key only for undefined.
addTexts({ feature: { empty: ['', ''] } });

// Without parameters the braces stay in the text, but with an empty object they are replaced by
// nothing.
test.each<[what: string, key: string, params: Record<string, string | number | null> | undefined, text: string]>([
  ['a known key', 'common.all', undefined, 'All'],
  ['a key without a namespace', 'shareScreen', undefined, 'Share Screen'],
  ['an unknown key', 'common.nothing', undefined, 'common.nothing'],
  ['a namespace', 'common', undefined, 'common'],
  ['the key of a text with a further part', 'common.all.more', undefined, 'common.all.more'],
  ['a key that names an inherited property', 'common.constructor', undefined, 'common.constructor'],
  ['an inherited namespace', '__proto__.toString', undefined, '__proto__.toString'],
  ['a key with an empty text', 'feature.empty', undefined, ''],
  ['a count of 0', 'chats.unreadCount', { n: 0 }, '0 unread'],
  ['no parameters at all', 'chats.unreadCount', undefined, '{n} unread'],
  ['a missing parameter', 'chats.unreadCount', {}, ' unread'],
  ['an inherited parameter', 'chats.unreadCount', Object.create({ n: 5 }), ' unread'],
  ['a count of 1', 'thread.members', { n: 1 }, '1 member'],
  ['a count of 21', 'thread.members', { n: 21 }, '21 members'],
  ['a name that looks like a placeholder', 'chats.recalledNamed', { name: '$& {name}' }, '$& {name} unsent a message'],
])(
  '`translate` returns the text for a key, and the key itself if there is no text: %s, %s',
  (_what, key, params, text) => {
    expect(translate(key as TextKey, params, 'en')).toBe(text);
  },
);
