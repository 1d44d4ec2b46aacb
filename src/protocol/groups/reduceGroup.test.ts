import { expect, test } from 'vitest';
import type { Did, GroupRecord } from '../../foundation/records';
import { type Group, toRecord } from './bans';
import type { GroupChange } from './groupChange';
import { groupIdOf } from './groupId';
import { parsePayload } from './parseGroupPayload';
import { readGroupChange } from './readGroupChange';
import { foundGroup, reduceGroup } from './reduceGroup';

const person = (n: number): Did => `did:quor:${n.toString(16).padStart(32, '0')}`;
const [ANN, BEN, CAL, DEA, EVE] = [1, 2, 3, 4, 5].map(person) as [Did, Did, Did, Did, Did];
const link = { hash: 'a'.repeat(64), expiresAt: 0 };
const newLink = { hash: 'b'.repeat(64), expiresAt: 0 };
const create: GroupChange = { kind: 'create', random: 'r', name: 'Lab', dids: [BEN, CAL, DEA], link };
const TEST_GROUP_ID = groupIdOf(ANN, 'r');
const founded = foundGroup(TEST_GROUP_ID, create, { did: ANN }, 7)!;
const lab: GroupRecord = { ...toRecord(founded.record), admins: [BEN] };

test('only the founder can write the first commit of a group', () => {
  expect(founded.record).toMatchObject({ name: 'Lab', createdBy: ANN, members: [ANN, BEN, CAL, DEA], epoch: 1, link });
  expect(foundGroup(TEST_GROUP_ID, create, { did: BEN }, 7)).toBeNull();
  expect(foundGroup(TEST_GROUP_ID, { ...create, random: 'other' }, { did: ANN }, 7)).toBeNull();
  expect(
    foundGroup(
      TEST_GROUP_ID,
      { ...create, dids: Array.from({ length: 200 }, (_, i) => person(i + 10)) },
      { did: ANN },
      7,
    ),
  ).toBeNull();
});

const add = (...dids: Did[]): GroupChange => ({ kind: 'add', dids, names: dids.map(() => 'Eve') });
const kick = (did: Did): GroupChange => ({ kind: 'kick', did, name: '', link: newLink });
const mute = (did: Did, expiresAt: number): GroupChange => ({ kind: 'mute', did, name: '', expiresAt });

const effects: [what: string, by: Did, change: GroupChange, next: Partial<GroupRecord>][] = [
  ['any member can add people', DEA, add(EVE, BEN), { members: [ANN, BEN, CAL, DEA, EVE] }],
  [
    'an admin removes a member, and the group gets a new link',
    BEN,
    kick(CAL),
    { members: [ANN, BEN, DEA], bannedDids: [CAL], link: newLink },
  ],
  ['the owner removes an admin', ANN, kick(BEN), { members: [ANN, CAL, DEA], admins: [], bannedDids: [BEN] }],
  ['a member leaves the group', CAL, { kind: 'leave' }, { members: [ANN, BEN, DEA], bannedDids: [] }],
  [
    'an owner leaves, and the first admin becomes the owner',
    ANN,
    { kind: 'leave' },
    { createdBy: BEN, admins: [], members: [BEN, CAL, DEA] },
  ],
  [
    'an admin sets the notice of the group',
    BEN,
    { kind: 'notice', text: 'x' },
    { notice: { text: 'x', updatedAt: 9, updatedBy: BEN, updatedByName: 'Who' } },
  ],
  ['only members can become admins', ANN, { kind: 'admins', dids: [CAL, EVE, ANN] }, { admins: [CAL] }],
  [
    'a new owner is no longer listed as an admin',
    ANN,
    { kind: 'transfer', did: BEN, name: '' },
    { createdBy: BEN, admins: [] },
  ],
  ['an admin mutes a member for a time', BEN, mute(CAL, 20), { mutedMembers: { [CAL]: 20 } }],
  ['a group that is renamed to "Group" has no name', BEN, { kind: 'rename', name: ' Group ' }, { name: '' }],
  ['the owner dissolves the group', ANN, { kind: 'dissolve' }, { isClosed: true }],
];
test.each(effects)('a change of a group takes effect: %s', (_what, by, change, next) => {
  const verdict = reduceGroup(lab, readGroupChange(JSON.parse(JSON.stringify(change)))!, { did: by, name: 'Who' }, 9);
  const { record, row } = verdict as { record: Group; row: string };
  expect(toRecord(record)).toMatchObject(next);
  expect(parsePayload(row)).toMatchObject({ groupId: TEST_GROUP_ID });
  if (change.kind !== 'leave')
    expect(reduceGroup(record, change, { did: by }, 9)).toSatisfy((next) => typeof next === 'string');
});

const refused: [what: string, by: Did, change: GroupChange][] = [
  ['a change by a person who is no member', EVE, add(EVE)],
  ['a member who renames the group', CAL, { kind: 'rename', name: 'Mine' }],
  ['a member who bans the owner', CAL, kick(ANN)],
  ['an admin who removes themselves', BEN, kick(BEN)],
  ['an admin who appoints other admins', BEN, { kind: 'admins', dids: [CAL] }],
  ['a new owner who is no member', ANN, { kind: 'transfer', did: EVE, name: '' }],
  ['more than two hundred members', ANN, add(...Array.from({ length: 197 }, (_, i) => person(i + 10)))],
  ['a second first commit', ANN, create],
];
test.each(refused)('a change of a group is refused: %s', (_what, by, change) => {
  expect(reduceGroup(lab, change, { did: by }, 9)).toBe('refused');
});

test('the notice about a person who joined by the link names the member who let them in', () => {
  const change = readGroupChange({ ...add(EVE), byLink: true })!;
  const { row } = reduceGroup(lab, change, { did: ANN, name: 'Ann' }, 9) as { row: string };
  expect(parsePayload(row)).toMatchObject({ kind: 'group_add', added: [EVE], byDid: ANN, byName: 'Ann', byLink: true });
});

test('not even the owner can change a dissolved group or add a removed person again', () => {
  expect(reduceGroup({ ...lab, isClosed: true }, add(EVE), { did: ANN }, 9)).toBe('refused');
  expect(reduceGroup({ ...lab, bannedDids: [EVE] }, add(EVE), { did: ANN }, 9)).toBe('refused');
});

test.each<GroupChange>([{ kind: 'transfer', did: BEN, name: '' }, { kind: 'leave' }])(
  'a muted member who becomes the owner is not muted any more: $kind',
  (change) => {
    const muted = { ...lab, mutedMembers: { [BEN]: 0, [CAL]: 0 } };
    const { record } = reduceGroup(muted, change, { did: ANN }, 9) as { record: Group };
    expect(record.mutedMembers).toEqual({ [CAL]: 0 });
  },
);

test('a person who never was a member can be banned, and the chat gets no notice about it', () => {
  const rowOf = (did: Did) => (reduceGroup(lab, kick(did), { did: BEN }, 9) as { row?: string }).row;
  expect([DEA, EVE].map((did) => rowOf(did) !== undefined)).toEqual([true, false]);
  expect(reduceGroup(lab, kick(EVE), { did: BEN }, 9)).toMatchObject({ record: { members: lab.members } });
});
