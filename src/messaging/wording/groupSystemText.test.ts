import { afterEach, beforeEach, expect, test } from 'vitest';
import type { GroupRecord } from '../../foundation/records';
import { setLocale } from '../../foundation/translate';
import * as write from '../../protocol/groups/groupPayloads';
import { BEA, CAL, GROUP_DID, ME, message, person, T } from '../testing/fixtures';
import { systemMessageText } from './systemMessageText';

beforeEach(() => setLocale('en'));
afterEach(() => setLocale('en'));

const DAN = `did:quor:${'d'.repeat(32)}`;
const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal', { remark: 'Cousin Cal' })];
const reader = { isGroup: true, contacts, me: { did: ME, nickname: 'Max', createdAt: 0 } };
const says = (text: string, senderDid = GROUP_DID) =>
  systemMessageText(message(T, text, { isSystem: true, senderDid }), reader);
const group = { id: GROUP_DID, name: 'Lab', members: [], createdBy: CAL, createdAt: T } as unknown as GroupRecord;

test('notices of a group say "you" for their reader, and show others by the names that the reader knows', () => {
  const cases: [payload: string, sentence: string][] = [
    [write.addPayload(GROUP_DID, [CAL, DAN], ['x', 'Dan'], BEA, 'y'), 'Bea added Cousin Cal, ~Dan'],
    [write.addPayload(GROUP_DID, [DAN], [''], ME, 'Max'), 'You added User dddddd'],
    [write.addPayload(GROUP_DID, [DAN], ['Dan'], DAN, 'Dan'), '~Dan joined by QR code'],
    [write.addPayload(GROUP_DID, [DAN], ['Dan'], BEA, '', true), 'Bea let ~Dan in by the invite link'],
    [write.addPayload(GROUP_DID, [ME], ['Max'], BEA, '', true), 'Bea let you in by the invite link'],
    [write.addPayload(GROUP_DID, [ME, DAN], ['Max', 'Dan'], BEA, ''), 'Bea added you, ~Dan'],
    [write.kickPayload(GROUP_DID, ME, 'Max', CAL, 'Boss'), 'Cousin Cal removed you from the group'],
    [write.kickPayload(GROUP_DID, DAN, 'Bea', BEA, 'Bea'), 'Bea removed ~Bea'],
    [write.kickPayload(GROUP_DID, DAN, 'Dan', ME, 'Max'), 'You removed ~Dan'],
    [write.leavePayload(GROUP_DID, BEA, 'Somebody else'), 'Bea left the group'],
    [write.leavePayload(GROUP_DID, ME, 'Max'), 'You left the group'],
    [write.renamePayload(GROUP_DID, 'Moss', BEA, ''), 'Bea renamed the group to “Moss”'],
    [write.renamePayload(GROUP_DID, 'Moss', ME, 'Max'), 'You renamed the group to “Moss”'],
    [write.noticePayload(GROUP_DID, 'At six', ME, '', T), 'You posted an announcement: At six'],
    [write.noticePayload(GROUP_DID, '', BEA, '', T), 'Bea removed the announcement'],
    [write.transferPayload(GROUP_DID, ME, '', BEA, ''), 'Bea made you the group owner'],
    [write.transferPayload(GROUP_DID, CAL, '', ME, ''), 'You made Cousin Cal the group owner'],
    [write.muteMemberPayload(GROUP_DID, CAL, '', -1, BEA, ''), 'Bea unmuted Cousin Cal'],
    [write.muteMemberPayload(GROUP_DID, CAL, '', 0, ME, ''), 'You muted Cousin Cal for good'],
    [write.muteMemberPayload(GROUP_DID, DAN, 'Dan', T + 3_599_000, BEA, ''), 'Bea muted ~Dan for 1 hr'],
    [write.muteMemberPayload(GROUP_DID, ME, '', T + 7 * 86_400_000 + 900, BEA, ''), 'Bea muted you for 7 days'],
    [write.muteMemberPayload(GROUP_DID, ME, '', -1, BEA, ''), 'Bea unmuted you'],
    [write.dissolvePayload(GROUP_DID, BEA), 'The owner dissolved this group'],
    [write.createdPayload('群聊', 3), 'Group “Group” created · 3 members'],
    [write.keySyncPayload('Lab', 4, 'onchain'), 'Synced group key for “Lab” from sequencer (seq #4 · on-chain)'],
    [
      '{"kind":"group_invite","protocolVersion":2}',
      'Received a newer group protocol (v2). Upgrade the app before joining.',
    ],
    ['{"kind":"group_rename"}', '{"kind":"group_rename"}'],
  ];
  for (const [payload, sentence] of cases) expect(says(payload), payload).toBe(sentence);
});

test('Chinese notices have no spaces around "you"', () => {
  setLocale('zh');
  expect(says(write.addPayload(GROUP_DID, [ME], ['Max'], BEA, '', true))).toBe('Bea 通过邀请链接让你加入了群聊');
  expect(says(write.addPayload(GROUP_DID, [ME], ['Max'], BEA, ''))).toBe('Bea 邀请你加入了群聊');
});

test('an invitation to a group names the person who sent it, not the owner', () => {
  expect(says(write.invitePayload(group), BEA)).toBe('Bea invited you to join “Lab”');
  expect(says(write.invitePayload(group), GROUP_DID)).toBe('Cousin Cal invited you to join “Lab”');
});
