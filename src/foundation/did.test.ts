import { expect, test } from 'vitest';
import { fromHex } from './bytes';
import {
  bundleMatchesDid,
  didFromIdentityKey,
  didShortCode,
  handleToDid,
  includesDid,
  isGroupDid,
  isPersonDid,
  isUserDid,
  normalizeDid,
  sameDid,
  withoutDid,
} from './did';

const key = 'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a';
const person = 'did:quor:21fe31dfa154a261626bf854046fd227';

test('a person’s DID is a hash of their key, so another key does not match it', () => {
  expect(didFromIdentityKey(fromHex(key)!)).toBe(person);
  expect(bundleMatchesDid(` ${person.toUpperCase()}`, { identity_key: ` ${key.toUpperCase()} ` })).toBe(true);
  for (const identity_key of [key.replace('d', 'e'), `${key}00`, '', 7, undefined])
    expect(bundleMatchesDid(person, { identity_key })).toBe(false);
  expect(bundleMatchesDid(person, null)).toBe(false);
});

test.each([
  [person, 'person', '21fe31dfa154a261626bf854046fd227'],
  [' DID:QUOR:AB ', 'person', 'ab'],
  ['did:quor:channel:1700000000000_abc123', 'channel', 'channel:1700000000000_abc123'],
  ['did:quor:group:0123456789abcdef', 'group', 'group:0123456789abcdef'],
  ['did:quor:agent:guide', 'other', 'agent:guide'],
  ['did:web:example', 'other', 'did:web:example'],
])('the kind of the DID "%s" is recognised', (did, kind, code) => {
  expect([isPersonDid(did), isUserDid(did), isGroupDid(did)]).toEqual([
    kind === 'person',
    kind === 'person' || kind === 'channel',
    kind === 'group',
  ]);
  expect(didShortCode(did)).toBe(code);
});

test('DIDs are compared without case and spaces, and two empty DIDs do not count as the same', () => {
  expect(normalizeDid('  ')).toBe('');
  expect(sameDid(' DID:quor:A', 'did:quor:a ')).toBe(true);
  expect([sameDid('', ''), sameDid(undefined, null), includesDid([''], '')]).toEqual([false, false, false]);
  expect(withoutDid(['did:quor:B', 'Did:Quor:A'], 'did:quor:a')).toEqual(['did:quor:B']);
  expect(['@@Alpha1', '@', ' DID:quor:X '].map(handleToDid)).toEqual(['did:quor:alpha1', '', 'did:quor:x']);
});
