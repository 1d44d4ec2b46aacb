import { describe, expect, test } from 'vitest';
import type { Did } from '../../foundation/records';
import { applyCommit, emptyLog, type LoggedGroup, wasMuted } from './applyCommit';
import type { GroupChange } from './groupChange';
import { groupIdOf } from './groupId';
import { getEntry } from './immutableMap';
import { parsePayload } from './parseGroupPayload';

const [ANN, BOB, CAL, DAN] = [1, 2, 3, 4].map((n): Did => `did:quor:${String(n).repeat(32)}`) as [Did, Did, Did, Did];
const TEST_GROUP_ID = groupIdOf(ANN, 'r');
const MINUTE_MS = 60_000;

type Made = [minute: number, by: Did, change: GroupChange];

/** The log of a group that Ann founded. Each commit has the minute in which it was made. */
function logOf(members: readonly Did[], ...made: readonly Made[]): LoggedGroup {
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const founded: GroupChange = { kind: 'create', random: 'r', name: 'Lab', dids: [...members], link };
  return [[0, ANN, founded] as Made, ...made].reduce((log, [minute, did, change]) => {
    const next = {
      seq: log.seq + 1,
      by: { did },
      at: minute * MINUTE_MS,
      change,
      number: (getEntry(log.numbers, did) ?? 0) + 1,
    };
    return applyCommit(TEST_GROUP_ID, log, next).log;
  }, emptyLog);
}

const mute = (did: Did, until: number): GroupChange => ({ kind: 'mute', did, name: '', expiresAt: until * MINUTE_MS });

test.each<[string, readonly Made[], { did: Did; heard: readonly number[]; silent: readonly number[] }]>([
  [
    'a member with two mutes that have expired',
    [
      [10, ANN, mute(CAL, 20)],
      [50, ANN, mute(CAL, 60)],
    ],
    { did: CAL, heard: [5, 30, 49, 70], silent: [55] },
  ],
  [
    'a member whose expired mute is lifted by an admin',
    [
      [10, ANN, mute(CAL, 20)],
      [50, ANN, mute(CAL, -1)],
    ],
    { did: CAL, heard: [30, 49, 70], silent: [15] },
  ],
  [
    'an owner who hands over the group while all members are muted',
    [
      [10, ANN, { kind: 'mute_all', muteAll: true }],
      [50, ANN, { kind: 'transfer', did: BOB, name: '' }],
    ],
    { did: ANN, heard: [5, 30, 49], silent: [55] },
  ],
  [
    'a member who left and came back while muted',
    [
      [10, ANN, mute(CAL, 90)],
      [20, CAL, { kind: 'leave' }],
      [30, BOB, { kind: 'add', dids: [CAL], names: [''] }],
      [50, ANN, mute(CAL, -1)],
      [55, ANN, mute(CAL, 70)],
      [60, CAL, { kind: 'leave' }],
      [65, BOB, { kind: 'add', dids: [CAL], names: [''] }],
    ],
    { did: CAL, heard: [5, 75], silent: [59, 66, 69] },
  ],
])(
  'a message counts only if its writer was not muted when the gateway accepted it: %s',
  (_, made, { did, heard, silent }) => {
    const log = logOf([BOB, CAL, DAN], ...made);
    const isHeard = (minute: number) => !wasMuted(log, did, minute * MINUTE_MS);
    expect(heard.filter((minute) => !isHeard(minute))).toEqual([]);
    expect(silent.filter(isHeard)).toEqual([]);
  },
);

test.each<[string, GroupChange]>([
  ['leaves and joins again by the link', { kind: 'add', dids: [CAL], names: [''], byLink: true }],
  ['comes back because their removal was undone', { kind: 'kick', did: DAN, name: '', known: [ANN, BOB, CAL, DAN] }],
])('a muted member who returns to the group stays muted: the member %s', (_, back) => {
  const goes: Made =
    back.kind === 'add' ? [20, CAL, { kind: 'leave' }] : [20, DAN, { kind: 'kick', did: CAL, name: '' }];
  const muted: Made[] = [
    [5, ANN, { kind: 'admins', dids: [DAN] }],
    [10, ANN, mute(CAL, 0)],
  ];
  const log = logOf([BOB, CAL, DAN], ...muted, goes, [30, ANN, back]);
  expect(log.record?.members).toContain(CAL);
  expect(log.record?.mutedMembers).toEqual({ [CAL]: 0 });
  expect([15, 40].map((minute) => wasMuted(log, CAL, minute * MINUTE_MS))).toEqual([true, true]);
});

test('removing a member also removes people whom that member added without the remover’s knowledge, but nobody else', () => {
  const add = (did: Did): GroupChange => ({ kind: 'add', dids: [did], names: [''] });
  const log = logOf(
    [BOB, CAL],
    [1, BOB, add(DAN)],
    [2, BOB, { kind: 'leave' }],
    // Ann removes Cal before she learns that Cal has added Bob.
    [3, CAL, add(BOB)],
    [4, ANN, { kind: 'kick', did: CAL, name: '', known: [ANN, CAL, DAN] }],
  );
  expect(log.record?.members).toEqual([ANN, DAN]);
});

test('the notices in the chat also name people who leave or come back because another member was removed', () => {
  const log = logOf(
    [BOB, CAL],
    [1, ANN, { kind: 'admins', dids: [CAL] }],
    // Ann removes Cal before she learns that Cal has added Dan and removed Bob.
    [2, CAL, { kind: 'add', dids: [DAN], names: [''] }],
    [3, CAL, { kind: 'kick', did: BOB, name: '' }],
  );
  const change: GroupChange = { kind: 'kick', did: CAL, name: '', known: [ANN, BOB, CAL] };
  const { verdict } = applyCommit(TEST_GROUP_ID, log, {
    seq: 5,
    by: { did: ANN, name: 'Ann' },
    at: 4 * MINUTE_MS,
    change,
    number: 3,
  });
  if (typeof verdict === 'string') throw new Error(verdict);
  expect(verdict.record.members).toEqual([ANN, BOB]);
  expect(verdict.more?.map(parsePayload)).toMatchObject([
    { kind: 'group_add', added: [BOB], byDid: ANN },
    { kind: 'group_kick', kickedDid: DAN, byDid: ANN },
  ]);
});

describe('undoing the actions of a removed member gives nobody new rights', () => {
  const known = [ANN, BOB, CAL, DAN];
  const admins = (...dids: Did[]): GroupChange => ({ kind: 'admins', dids, known });
  const kick = (did: Did, knows?: Did[]): GroupChange => ({ kind: 'kick', did, name: '', known: knows });
  const founded: Made = [1, ANN, admins(CAL)];

  test('if a removal is undone, the member who comes back is in the list of members only once', () => {
    const log = logOf([BOB, CAL], founded, [2, CAL, kick(BOB)], [3, ANN, kick(CAL, [ANN, BOB, BOB])]);
    expect(log.record?.members).toEqual([ANN, BOB]);
  });

  test.each<[string, Did, GroupChange]>([
    ['the former admin leaves', CAL, { kind: 'leave', known }],
    ['the former admin is removed', DAN, kick(CAL, known)],
  ])(
    'a person whom an admin removed stays out if that admin first loses this role and then leaves or is removed: %s',
    (_, by, last) => {
      const demoted: Made = [3, ANN, { kind: 'admins', dids: [DAN] }];
      const log = logOf([BOB, CAL, DAN], founded, [2, CAL, kick(BOB)], demoted, [4, by, last]);
      expect(log.record?.members).toEqual([ANN, DAN]);
    },
  );

  test('a commit that had no effect cannot be sent again later to make somebody an admin', () => {
    const vain = (count: number) => Array.from({ length: count }, (): Made => [3, ANN, admins()]);
    for (const count of [1, 30]) {
      const again: GroupChange = { kind: 'add', dids: [CAL], names: [''] };
      const log = logOf([BOB, CAL], founded, founded, [2, CAL, { kind: 'leave' }], [2, BOB, again], ...vain(count));
      const next = { seq: log.seq + 1, by: { did: ANN }, at: 9 * MINUTE_MS, change: admins(CAL), number: 3 };
      expect(applyCommit(TEST_GROUP_ID, log, next).verdict).toBe('refused');
    }
  });

  test('a wrongly removed member comes back when the admin who did it is removed, even if that admin has filled the group with other people', () => {
    const many = Array.from({ length: 198 }, (_, i): Did => `did:quor:${String(i).padStart(32, 'a')}`);
    const [victim] = many as [Did];
    const fill: GroupChange = { kind: 'add', dids: [DAN], names: [''] };
    const last = kick(CAL, [ANN, CAL, ...many]);
    const { record } = logOf([CAL, ...many], founded, [2, CAL, kick(victim)], [3, CAL, fill], [4, ANN, last]);
    expect(record?.members).toContain(victim);
    expect(record?.members).not.toContain(DAN);
  });
});
