import { expect, test } from 'vitest';
import {
  contactDisplayName,
  displayNickname,
  formatDisplayName,
  givenName,
  isDefaultNickname,
  memberDisplayName,
  senderDisplayName,
} from './displayNames';
import { type Locale, setLocale } from './translate';

const did = 'did:quor:21fe31dfa154a261626bf854046fd227';
const inBoth = (show: () => string) =>
  (['en', 'zh'] satisfies Locale[]).map((locale) => {
    setLocale(locale);
    return show();
  });

test.each([
  ['a person without a name', () => formatDisplayName(' ', did), 'User 21fe31', '用户 21fe31'],
  ['a name that is a DID', () => formatDisplayName('DID:quor:ab'), 'User ab', '用户 ab'],
  ['a person without name and DID', () => formatDisplayName(undefined), 'Someone', '有人'],
  ['a default name with a number', () => displayNickname('quoruser-aB12'), 'QuorUser-aB12', '新用户-aB12'],
  ['an empty name', () => displayNickname(''), 'QuorUser', '新用户'],
  [
    'a chosen name that resembles a default name',
    () => displayNickname('QuorUser-123456789'),
    'QuorUser-123456789',
    'QuorUser-123456789',
  ],
  ['a name of invisible characters', () => formatDisplayName('\u200b\u3164\u200d ', did), 'User 21fe31', '用户 21fe31'],
  ['a name with marks that reverse the text', () => displayNickname('\u202eAl\u200b\n'), 'Al', 'Al'],
  ['a name with a joined emoji', () => displayNickname('Al 👩‍🚀❤️'), 'Al 👩‍🚀❤️', 'Al 👩‍🚀❤️'],
  ['an unnamed group', () => contactDisplayName({ did, name: '群聊', isGroup: true }), 'Group', '群聊'],
  [
    'the user’s own name for a contact',
    () => contactDisplayName({ did, name: 'Al', remark: ' Boss ' }),
    'Boss',
    'Boss',
  ],
  ['an unnamed group member', () => memberDisplayName('有人'), 'Someone', '有人'],
])('a name is shown correctly in English and Chinese: %s', (_what, show, english, chinese) => {
  expect(inBoth(show)).toEqual([english, chinese]);
});

test('the sender of a message is shown by the name that the user gave them', () => {
  setLocale('en');
  const contacts = [{ did: 'DID:quor:b', name: 'Bo', remark: 'Bobby' }];
  const me = { did, nickname: 'Me' };
  expect(
    [did.toUpperCase(), 'did:quor:B', 'did:quor:cdefgh1'].map((from) => senderDisplayName(from, contacts, me)),
  ).toEqual(['Me', 'Bobby', 'User cdefgh']);
  // Other people are told the name that the contact chose, not the name that the user gave to the contact.
  expect(givenName('did:quor:b', contacts, me)).toBe('Bo');
  expect(givenName('did:quor:c', [{ did: 'did:quor:c', name: '~Cy~' }])).toBe('Cy~');
  expect([isDefaultNickname('新用户-1f'), isDefaultNickname('Al')]).toEqual([true, false]);
});
