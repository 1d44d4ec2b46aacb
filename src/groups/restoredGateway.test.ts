/** The gateway is restored from an old copy, which lacks changes that members have already seen. `MEMBERS=20` uses a larger group. */
import { expect, test, vi } from 'vitest';
import { asIfKilled, runGateway, temporaryFolder } from '../../server/testing/runGateway';
import { stubPage } from '../device/testing/stubPage';
import type { TestUser } from '../messaging/testing/testUser';
import { encodeCommit } from '../protocol/groups/groupCommit';
import { signChange } from './testing/attack';
import {
  befriend,
  createGroup,
  didsOf,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  texts,
  viewOf,
  write,
} from './testing/people';

const people = peopleInGroups();
const TEST_GROUP_MEMBER_COUNT = Number(process.env.MEMBERS ?? 6);

/** Starts a gateway with its data in `dataDir`, and users who are all friends of each other. */
async function meet(dataDir: string, names: readonly string[]) {
  const gateway = await runGateway({ dataDir, lookupsPerMinute: 100_000 });
  stubPage(gateway.origin);
  const users = await Promise.all(names.map((name) => people.start(name, { origin: gateway.origin })));
  befriend(users);
  await Promise.all(users.map((user) => user.connect()));
  /** Restarts the gateway at the same address with the data in the folder `copy`. */
  async function restart(copy: string) {
    await gateway.stop();
    await runGateway({ dataDir: copy, port: Number(new URL(gateway.origin).port), lookupsPerMinute: 100_000 });
  }
  return { users, restart };
}

test('group changes that a restored gateway lost come back even if their authors stay offline, and one notice reports it', async () => {
  const dataDir = temporaryFolder();
  const names = ['Ann', 'Bob', 'Cal', ...Array.from({ length: TEST_GROUP_MEMBER_COUNT - 3 }, (_, i) => `Member ${i}`)];
  const { users, restart } = await meet(dataDir, names);
  const [ann, bob, cal, ...others] = users as [TestUser, TestUser, TestUser, ...TestUser[]];
  const [dan, ...more] = others as [TestUser, ...TestUser[]];
  const late = more.slice(0, TEST_GROUP_MEMBER_COUNT >> 1);
  const lab = await createGroup(ann, 'Lab', [bob, cal, ...others]);
  for (const user of users)
    await eventually(() => expect(groupOf(user, lab)?.members).toHaveLength(TEST_GROUP_MEMBER_COUNT));
  const copy = asIfKilled(dataDir);

  // Half of the other members are offline while the group is changed.
  for (const user of late) goOffline(user);
  const actions = ann.services.groupActions;
  await actions.handleSetGroupAdmins(lab, [bob.did]);
  await eventually(() => expect(groupOf(bob, lab)?.admins).toEqual([bob.did]));
  await bob.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  for (let i = 1; i <= 6; i++) await actions.handleRenameGroup(lab, `Lab ${i}`);
  await bob.services.groupActions.handleUpdateGroupNotice(lab, 'Bring tea');
  await actions.handleMuteGroupMember(lab, dan.did, 0);
  await eventually(() => expect(dan.services.groupLogs.seqOf(lab)).toBe(11));
  const before = viewOf(dan, lab)!;
  expect(before).toMatchObject({ name: 'Lab 6', notice: 'Bring tea', banned: [cal.did], muted: [dan.did] });

  ann.close();
  bob.close();
  await restart(copy);
  for (const user of late) goOnline(user);
  for (const user of others) await eventually(() => expect(viewOf(user, lab), user.name).toEqual(before));
  await eventually(() => expect(dan.services.groupLogs.seqOf(lab)).toBe(11));
  // Members who come online after the others have restored all lost changes do not notice the loss.
  const told = others.flatMap((user) => groupOf(user, lab)?.split ?? []);
  expect(Math.max(...told.map(({ missing }) => missing))).toBe(10);
  expect(told.every(({ strange }) => strange === 0)).toBe(true);
  for (const user of late) expect(groupOf(user, lab)?.split).toBeUndefined();
  expect(groupOf(cal, lab)?.members).toEqual([]);

  const speaker = late[0]!;
  await write(speaker, lab, 'Who has the tea?');
  for (const user of others) await eventually(() => expect(texts(user, lab)).toContain('Who has the tea?'));
  expect(texts(cal, lab)).toEqual([]);
  expect(viewOf(speaker, lab)?.members).toEqual(didsOf(ann, bob, ...others));
  await dan.services.groupLogs.dismissSplitNotice(lab);
  expect(groupOf(dan, lab)?.split).toBeUndefined();
});

test('an admin who was removed cannot use their old rights after the gateway was restored from a copy', async () => {
  const dataDir = temporaryFolder();
  const { users, restart } = await meet(dataDir, ['Ann', 'Bob', 'Cal', 'Eve']);
  const [ann, bob, cal, eve] = users as [TestUser, TestUser, TestUser, TestUser];
  const lab = await createGroup(ann, 'Lab', [bob, cal, eve]);
  await ann.services.groupActions.handleSetGroupAdmins(lab, [eve.did]);
  for (const user of users) await eventually(() => expect(groupOf(user, lab)?.admins).toEqual([eve.did]));
  const copy = asIfKilled(dataDir);
  await ann.services.groupActions.handleKickMember(lab, eve.did, 'Eve');
  const others = [ann, bob, cal];
  for (const user of others) await eventually(() => expect(groupOf(user, lab)?.bannedDids).toEqual([eve.did]));

  for (const user of others) goOffline(user);
  // Eve uses a modified app, which ignores the group's log.
  const { gateway, crypto } = eve.services.session!;
  gateway.onGroupSync(() => {});
  let filed = 0;
  gateway.onGroupCommit(() => void filed++);
  await restart(copy);
  await eventually(() => expect(gateway.isReady()).toBe(true));
  for (const [i, { did }] of [bob, cal].entries()) {
    const proof = { id: `late ${i}`, number: i + 1, identityKey: crypto.ed25519Hex };
    const change = { kind: 'kick', did, name: '' } as const;
    const payload = await encodeCommit({ groupId: lab, change, proof }, crypto.signCommit);
    gateway.submitGroupCommit(lab, 1, payload);
  }
  await eventually(() => expect(filed).toBe(2));

  // The gateway has lost the commit that removed Eve. Bob's and Cal's apps have read it, so they can hand it in again while Ann is offline.
  for (const user of [bob, cal]) goOnline(user);
  const isRight = { members: didsOf(ann, bob, cal), banned: [eve.did] };
  for (const user of [bob, cal]) await eventually(() => expect(viewOf(user, lab), user.name).toMatchObject(isRight));
  await eventually(() => expect(bob.services.groupLogs.seqOf(lab)).toBe(5));
  goOnline(ann);
  await write(cal, lab, 'Still here');
  for (const user of [ann, bob]) await eventually(() => expect(texts(user, lab)).toContain('Still here'));
  expect(texts(eve, lab)).toEqual([]);
  expect(groupOf(bob, lab)?.split).toMatchObject({ held: 0, missing: 1 });
});

test("if the gateway loses a removal and the remover's modified app does not send it again, other members' apps do, and later changes do not wait for it", async () => {
  const dataDir = temporaryFolder();
  const { users, restart } = await meet(dataDir, ['Ann', 'Bob', 'Cal']);
  const [ann, bob, cal] = users as [TestUser, TestUser, TestUser];
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await ann.services.groupActions.handleSetGroupAdmins(lab, [bob.did]);
  await eventually(() => expect(groupOf(bob, lab)?.admins).toEqual([bob.did]));
  const copy = asIfKilled(dataDir);
  goOffline(bob);
  // Ann uses a modified app, which does not hand in commits that the gateway has lost.
  const { gateway } = ann.services.session!;
  gateway.onGroupSync(() => {});
  let filed = 0;
  gateway.onGroupCommit(() => void filed++);
  const stranger = `did:quor:${'a'.repeat(32)}`;
  await signChange(ann, lab, { kind: 'kick', did: stranger, name: '' }, 50);
  await eventually(() => expect(groupOf(cal, lab)?.bannedDids).toEqual([stranger]));

  goOffline(cal);
  await restart(copy);
  await eventually(() => expect(gateway.isReady()).toBe(true));
  filed = 0;
  await signChange(ann, lab, { kind: 'notice', text: 'Bring tea' }, 51);
  await eventually(() => expect(filed).toBe(1));
  for (const user of [bob, cal]) goOnline(user);
  await bob.services.groupActions.handleRenameGroup(lab, 'Garden');
  for (const user of [bob, cal])
    await eventually(() => expect(viewOf(user, lab), user.name).toMatchObject({ name: 'Garden', banned: [stranger] }));
});

test.each([
  'the invitation is sent again by the member who added them',
  'the next message of another member mentions the group',
])(
  'if the gateway lost the change that added a member, and a message arrived too early, the new member finds the group as soon as %s',
  async (how) => {
    const dataDir = temporaryFolder();
    const { users, restart } = await meet(dataDir, ['Ann', 'Bob', 'Eve']);
    const [ann, bob, eve] = users as [TestUser, TestUser, TestUser];
    const lab = await createGroup(ann, 'Lab', [bob]);
    await eventually(() => expect(groupOf(bob, lab)?.members).toHaveLength(2));
    const copy = asIfKilled(dataDir);
    goOffline(eve);
    const { settledResults, calls } = vi.spyOn(ann.services.session!.gateway, 'sendEnvelopeAndWait').mock;
    await ann.services.groupActions.handleAddMembers(lab, [eve.did]);
    const isInvited = () => calls.some(([{ group_id }], i) => group_id && settledResults[i]?.type === 'fulfilled');
    await eventually(() => expect(isInvited()).toBe(true));
    await eventually(() => expect(groupOf(bob, lab)?.members).toHaveLength(3));
    goOffline(ann);

    // Keep Bob's app from noticing that the gateway is restored with an older log.
    const { gateway } = bob.services.session!;
    const whenRead = vi.spyOn(bob.services.groupLogs, 'whenRead').mockResolvedValue();
    const sync = vi.spyOn(gateway, 'syncGroupCommits').mockReturnValue(true);
    await restart(copy);
    goOnline(eve);
    const forget = vi.spyOn(eve.services.groupLogs, 'forget');
    await write(bob, lab, 'too early');
    await eventually(() => expect(forget).toHaveBeenCalledWith(lab));
    expect(groupOf(eve, lab)).toBeUndefined();

    if (how.startsWith('the invitation')) goOnline(ann);
    else {
      whenRead.mockRestore();
      sync.mockRestore();
      goOffline(bob);
      goOnline(bob);
      await eventually(() => expect(groupOf(bob, lab)?.split).toMatchObject({ missing: 1, held: 0 }));
      await write(bob, lab, 'in time');
      await eventually(() => expect(texts(eve, lab)).toEqual(['in time']));
    }
    await eventually(() => expect(viewOf(eve, lab)?.members).toEqual(didsOf(ann, bob, eve)));
  },
);

test('a member who left can be added again after the gateway was restored from a copy with a shorter log', async () => {
  const dataDir = temporaryFolder();
  const { users, restart } = await meet(dataDir, ['Ann', 'Bob', 'Eve']);
  const [ann, bob, eve] = users as [TestUser, TestUser, TestUser];
  const lab = await createGroup(ann, 'Lab', [bob, eve]);
  for (const user of users) await eventually(() => expect(groupOf(user, lab)?.members).toHaveLength(3));
  const copy = asIfKilled(dataDir);
  for (let i = 1; i <= 5; i++) await ann.services.groupActions.handleUpdateGroupNotice(lab, `Notice ${i}`);
  await eventually(() => expect(eve.services.groupLogs.seqOf(lab)).toBe(6));
  await eve.services.groupActions.leaveGroup(lab);
  for (const user of [ann, bob]) await eventually(() => expect(groupOf(user, lab)?.members).toHaveLength(2));
  await restart(copy);
  for (const user of [ann, bob])
    await eventually(() => expect(groupOf(user, lab)?.split).toMatchObject({ missing: 2, held: 0 }));
  // When Eve left the group, the last commit of its log had the number 7.
  expect(ann.services.groupLogs.seqOf(lab)).toBeLessThan(6);

  await ann.services.groupActions.handleAddMembers(lab, [eve.did]);
  await eventually(() => expect(groupOf(bob, lab)?.members).toHaveLength(3));
  await write(bob, lab, 'Welcome back');
  await eventually(() => expect(texts(eve, lab)).toContain('Welcome back'));
  for (const user of users) await eventually(() => expect(viewOf(user, lab)?.members).toEqual(didsOf(...users)));
});
