import { expect, test } from 'vitest';
import { buildGroupInviteUrl, buildInviteUrl } from '../../foundation/contactInput';
import { BEA, GROUP } from '../../messaging/testing/fixtures';
import { type OpeningLink, withoutOpeningLink } from './openingLink';
import { parseDeepLink } from './parseDeepLink';

const web = 'https://halvex.example';
const chat = { kind: 'chat', did: BEA } as const;
const befriend = { kind: 'befriend', did: BEA } as const;
const code = 'b'.repeat(32);
const toGroup = buildGroupInviteUrl(web, { groupId: GROUP, name: 'Lab 组', owner: BEA, token: 'c0ffee' });

test.each<[string, OpeningLink | null]>([
  [`halvex://chat/${encodeURIComponent(BEA)}?msgId=5`, { ...chat, focusMsgId: 5 }],
  [`halvex://thread?targetDid=${BEA}&msgId=soon`, chat],
  [`halvex://group/${GROUP}`, { kind: 'group', invitation: GROUP }],
  [`halvex://invite/${code}`, befriend],
  ['halvex://chat/did:quor:group:1', null],
  ['halvex://wallet/1', null],
  [`${web}/chat/${encodeURIComponent(BEA)}`, chat],
  [`${web}/?source=pwa&chatWith=${BEA}&focusMsgId=7`, { ...chat, focusMsgId: 7 }],
  [`${web}/?chatWith=${GROUP}&msgId=7`, { kind: 'chat', did: GROUP, focusMsgId: 7 }],
  [toGroup, { kind: 'group', invitation: toGroup }],
  [`${web}/?did=${BEA}`, chat],
  [buildInviteUrl(web, BEA, 'Bea', 'bea'), { ...befriend, name: 'Bea' }],
  [`${web}/?code=`, null],
  [`${web}/chat/%E0%A4%A`, null],
  ['javascript:alert(1)', null],
  ['', null],
])('%s', (link, expected) => {
  expect(parseDeepLink(link)).toEqual(expected);
});

test('a link that was followed leaves the address, and nothing else does', () => {
  expect(withoutOpeningLink(`${buildInviteUrl(web, BEA, 'Bea', 'bea')}&tab=2#top`)).toBe('/?tab=2#top');
  expect(withoutOpeningLink(toGroup)).toBe('/');
});
