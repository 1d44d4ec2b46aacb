import { expect, test } from 'vitest';
import { isContactOnline, presenceAudienceDids, presenceLabel } from './presence';
import { setLocale } from './translate';

test('only people who are not excluded may see the user online', () => {
  const contacts = [
    { did: 'DID:quor:a' },
    { did: 'did:quor:blocked' },
    { did: 'did:quor:helper', isAi: true },
    { did: 'did:quor:agent:guide' },
    { did: 'did:quor:group:1', isGroup: true },
    { did: 'did:quor:channel:1_abc' },
    { did: 'did:web:b' },
  ];
  expect(presenceAudienceDids(contacts, ['DID:QUOR:Blocked'])).toEqual(['did:quor:a']);
  expect(isContactOnline({ did: 'did:quor:A' }, { 'did:quor:a': 'online' })).toBe(true);
  expect(isContactOnline({ did: 'did:quor:a' }, { 'did:quor:a': '1h' })).toBe(false);
  expect(isContactOnline({ did: 'did:quor:a', isGroup: true }, { 'did:quor:a': 'online' })).toBe(false);
});

test('presence reads as a word or as a sentence', () => {
  setLocale('en');
  const sentence = { lastSeenPrefix: true };
  expect([
    presenceLabel('online', sentence),
    presenceLabel('1h'),
    presenceLabel('1h', sentence),
    presenceLabel(undefined),
  ]).toEqual(['Online', 'Within 1h', 'Last seen · Within 1h', 'Offline']);
});
