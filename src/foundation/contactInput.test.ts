import { expect, test } from 'vitest';
import { buildGroupInviteUrl, buildInviteUrl, type ContactTarget, parseContactInput } from './contactInput';

const hex = '21fe31dfa154a261626bf854046fd227';
const did = `did:quor:${hex}`;

test('an invite link to a person contains their DID, name and handle', () => {
  const link = buildInviteUrl('https://halvex.example', did, 'A B&c', '@@al_1');
  expect(link).toBe(`https://halvex.example/?chatWith=did%3Aquor%3A${hex}&name=A+B%26c&quorId=al_1&code=${hex}`);
  expect(parseContactInput(` ${link} `)).toEqual({ did, name: 'A B&c', quorId: 'al_1', isGroup: false, rawUrl: link });
  expect(buildInviteUrl('https://halvex.example/?name=old', did, 'new')).not.toContain('old');
});

test('an invite link to a group hides its token from servers', () => {
  const invitation = { groupId: 'did:quor:group:0123456789abcdef', name: 'Lab & 组', owner: did, token: 'c0ffee+/=' };
  const others = [1, 2, 3, 4].map((n) => `did:quor:${String(n).repeat(32)}`);
  for (const asked of [{}, { others }, { expiresAt: 1_767_225_600_000 }]) {
    const link = buildGroupInviteUrl('https://halvex.example', { ...invitation, ...asked });
    expect(new URL(link).search).not.toMatch(/c0ffee|1111/);
    const { groupId, ...rest } = invitation;
    expect(parseContactInput(link)).toEqual({ ...rest, ...asked, did: groupId, isGroup: true, rawUrl: link });
  }
});

test.each<[input: string, target: ContactTarget | null]>([
  ['', null],
  [`?code=${hex.toUpperCase()}`, { did, isGroup: false, rawUrl: `?code=${hex.toUpperCase()}` }],
  ['https://x.example/?chatWith=did:quor:A&type=group', { did: 'did:quor:a', isGroup: true, rawUrl: '' }],
  [
    'https://x.example/?chatWith=did:quor:A&name=gp%E2%80%AEj.%0Aexe',
    { did: 'did:quor:a', name: 'gpj. exe', isGroup: false, rawUrl: '' },
  ],
  ['https://x.example/', null],
  ['https://[broken/?code=abc', null],
  ['https://shop.example/?code=SAVE20', null],
  ['@Al_1', { did: '', quorId: 'al_1', name: '@al_1' }],
  ['@ab', null],
  ['abc', { did: '', quorId: 'abc', name: '@abc' }],
  ['a_word_of_21_letters_', null],
  ['你好你好', null],
  [hex.toUpperCase(), { did }],
  ['group:0123456789abcdef', { did: 'group:0123456789abcdef', isGroup: true }],
  ['DID:QUOR:GROUP:1', { did: 'did:quor:group:1', isGroup: false }],
])('a contact that the user enters as %j is recognised, or refused if it is invalid', (input, target) => {
  const expected = target?.rawUrl === '' ? { ...target, rawUrl: input } : target;
  expect(parseContactInput(input)).toEqual(expected);
});
