/** Tests the error messages of actions that are not allowed in a group, and the changes that allowed actions make. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import type { App } from '../foundation/app';
import { departure } from '../foundation/departure';
import type { Did, GroupRecord } from '../foundation/records';
import type { TextKey } from '../foundation/texts/catalogs';
import { setLocale, type TextParams, translate } from '../foundation/translate';
import { BEA, CAL, GROUP_DID, ME, messagingStore, person, T } from '../messaging/testing/fixtures';
import type { GroupChange } from '../protocol/groups/groupChange';
import { reduceGroup } from '../protocol/groups/reduceGroup';
import { createGroupActions } from './groupActions';
import type { GroupActions } from './groupServices';

beforeEach(() => stubPage());
afterEach(() => setLocale('en'));

const DAN = `did:quor:${'d'.repeat(32)}`;
const nobody = (count: number): Did[] =>
  Array.from({ length: count }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);

/** The user owns a group in which Bea is an admin and Cal a member. Dan was removed from it. */
function harness(record: Partial<GroupRecord> = {}) {
  const group: GroupRecord = {
    ...{
      id: GROUP_DID,
      name: 'Lab',
      members: [ME, BEA, CAL],
      createdBy: ME,
      createdAt: T,
      bannedDids: [DAN],
      epoch: 1,
    },
    ...{ protocolVersion: 1, muteAll: false, admins: [BEA], link: { hash: 'a'.repeat(64), expiresAt: T + 9 } },
    ...record,
  };
  const store = messagingStore({
    groups: [group],
    contacts: [
      person(GROUP_DID, 'Lab', { isGroup: true }),
      person(CAL, 'Cal', { remark: 'My boring cousin' }),
      person(DAN, 'Dan', { remark: 'Old Dan' }),
    ],
  });
  const changes: GroupChange[] = [];
  const said: string[] = [];
  const services = {
    session: {},
    groupLogs: {
      learn: async () => {},
      create: async () => group,
      removedBy: () => [],
      async change(_id: string, change: GroupChange) {
        const verdict = reduceGroup(group, change, { did: ME, name: 'Me' }, T);
        if (typeof verdict === 'string') return verdict;
        changes.push(change);
        return 'done';
      },
    },
    overlays: { confirm: async (question: { title: string; text: string }) => said.push(question.title) > 0 },
    threads: { openThread: () => {} },
    toast: (text: string) => void said.push(text),
  };
  const actions = createGroupActions({ store, services, now: () => T } as unknown as App & { now(): number });
  return { actions, changes, said };
}

const asAdmin = { createdBy: CAL, admins: [ME, BEA] };
const asMember = { createdBy: BEA, admins: [] };

test("an action that is not allowed in a group changes nothing and gives the reason in the user's language", async () => {
  const cases: [record: Partial<GroupRecord>, act: (a: GroupActions) => Promise<unknown>, why: TextKey, TextParams?][] =
    [
      [asMember, (a) => a.handleRenameGroup(GROUP_DID, 'Mine'), 'groupErr.notAdmin'],
      [asAdmin, (a) => a.handleRenameGroup(GROUP_DID, '  '), 'groupErr.needGroupName'],
      [{ isClosed: true }, (a) => a.handleRenameGroup(GROUP_DID, 'Late'), 'groupErr.cannotRename'],
      [{ members: [], bannedDids: [ME] }, (a) => a.handleUpdateGroupNotice(GROUP_DID, 'Hi'), 'groupErr.cannotNotice'],
      [asAdmin, (a) => a.handleToggleGroupMuteAll(GROUP_DID, true), 'groupErr.notOwner'],
      [asAdmin, (a) => a.handleSetGroupAdmins(GROUP_DID, [CAL]), 'groupErr.notOwner'],
      [asAdmin, (a) => a.handleKickMember(GROUP_DID, BEA, 'Bea'), 'groupErr.notAdmin'],
      [asAdmin, (a) => a.handleMuteGroupMember(GROUP_DID, BEA, 0), 'groupErr.cannotMute'],
      [{}, (a) => a.handleTransferOwnership(GROUP_DID, DAN), 'groupErr.cannotTransfer'],
      [asMember, (a) => a.handleCreateGroupInviteLink(GROUP_DID), 'groupErr.notAdmin'],
      [asAdmin, (a) => a.dissolveGroup(GROUP_DID), 'groupErr.notOwner'],
      [{}, (a) => a.handleAddMembers(GROUP_DID, [CAL.toUpperCase(), ME]), 'groupErr.pickNewFriends'],
      [{}, (a) => a.handleAddMembers(GROUP_DID, [DAN]), 'groupErr.removedBefore', { name: 'Old Dan' }],
      [{}, (a) => a.handleAddMembers(GROUP_DID, nobody(198)), 'groupErr.tooManyMembers', { n: 200 }],
      [{}, (a) => a.handleCreateGroup('Big', nobody(200)), 'groupErr.tooManyMembers', { n: 200 }],
    ];
  const away = (act: (a: GroupActions) => Promise<unknown>) => (a: GroupActions) => {
    departure.set('left');
    return act(a).finally(departure.reset);
  };
  cases.push(
    [{}, away((a) => a.handleUpdateGroupNotice(GROUP_DID, 'Hi')), 'sendErr.accountLeft'],
    [{}, away((a) => a.handleCreateGroup('Small', [BEA])), 'sendErr.accountLeft'],
    [{}, away((a) => a.leaveGroup(GROUP_DID)), 'sendErr.accountLeft'],
  );
  for (const locale of ['en', 'zh'] as const) {
    setLocale(locale);
    for (const [record, act, why, params] of cases) {
      const { actions, changes } = harness(record);
      const said = await act(actions).then(
        () => 'done',
        (error: Error) => error.message,
      );
      expect(said, why).toBe(translate(why, params));
      expect(changes, why).toEqual([]);
    }
  }
});

test('group changes contain the names that people gave themselves, and not those that the user gave them', async () => {
  const { actions, changes, said } = harness();
  await actions.handleCreateGroup('Full', nobody(199));
  await actions.handleRenameGroup(GROUP_DID, ` ${'x'.repeat(40)}`);
  await actions.handleMuteGroupMember(GROUP_DID, CAL, 3_600_000);
  await actions.handleMuteGroupMember(GROUP_DID, CAL, 0);
  await actions.handleKickMember(GROUP_DID, CAL, 'My boring cousin');
  await actions.handleRevokeGroupInviteLink(GROUP_DID);
  expect(changes).toMatchObject([
    { kind: 'rename', name: 'x'.repeat(32) },
    { kind: 'mute', did: CAL, name: 'Cal', expiresAt: T + 3_600_000 },
    { kind: 'mute', did: CAL, expiresAt: 0 },
    // The new invite link expires when the old one would have expired.
    { kind: 'kick', did: CAL, name: 'Cal', link: { hash: expect.not.stringContaining('aaaa'), expiresAt: T + 9 } },
    { kind: 'link' },
  ]);
  expect(said).toContain('Lab');

  const revoked = harness({ link: undefined });
  await revoked.actions.handleKickMember(GROUP_DID, CAL, 'Cal');
  expect(revoked.changes).toMatchObject([{ kind: 'kick', link: undefined }]);
});

test('a person without an invite link cannot join the group', async () => {
  const { actions, said } = harness({ id: 'did:quor:group:0000000000000000' });
  expect(await actions.joinGroupFromUrlOrInput('@bea')).toBe(false);
  expect(await actions.joinGroupFromUrlOrInput(GROUP_DID)).toBe(true);
  expect(said).toEqual([translate('groupErr.linkNeeded')]);
});
