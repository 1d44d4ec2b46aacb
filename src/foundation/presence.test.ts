import { expect, test } from 'vitest';
import { isContactOnline, presenceLabel } from './presence';
import { setLocale } from './translate';

test('a contact is online only if the gateway says so, and a group never is', () => {
  expect(isContactOnline({ did: 'did:quor:A' }, { 'did:quor:a': 'online' })).toBe(true);
  expect(isContactOnline({ did: 'did:quor:a' }, { 'did:quor:a': '1h' })).toBe(false);
  expect(isContactOnline({ did: 'did:quor:a', isGroup: true }, { 'did:quor:a': 'online' })).toBe(false);
});

test('the presence of a contact is shown as a text such as "Online"', () => {
  setLocale('en');
  expect([presenceLabel('online'), presenceLabel('1h'), presenceLabel(undefined)]).toEqual([
    'Online',
    'Within 1h',
    'Offline',
  ]);
});
