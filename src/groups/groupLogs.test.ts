/** Tests the logs of groups with a real gateway: which changes are added to a log, and how the other members' apps apply them. */
import { expect, test } from 'vitest';
import { translate } from '../foundation/translate';
import type { GroupCommit } from '../gateway/wire';
import type { TestUser } from '../messaging/testing/testUser';
import { toRecord } from '../protocol/groups/bans';
import type { GroupChange } from '../protocol/groups/groupChange';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import { GROUPS_KEY } from './logs/groupEntries';
import {
  createGroup,
  didsOf,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  seesGroup,
} from './testing/people';

const people = peopleInGroups();

test('a group that was created offline is committed with all its changes once there is a connection', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const logs = ann.services.groupLogs;
  goOffline(ann);
  // This works without a connection because `create` stores the founding change as the user's own
  // pending change and returns the resulting record at once. Commits follow later.
  const { id } = await logs.create('Lab', [bob.did, cal.did]);
  const changes: GroupChange[] = [
    { kind: 'rename', name: 'Mosses' },
    { kind: 'admins', dids: [bob.did] },
    { kind: 'kick', did: cal.did, name: 'Cal' },
  ];
  // Each change is awaited before the next, as `change` judges it by the stored group including
  // the pending changes before it. `done` therefore means accepted on this device, not yet in the
  // log.
  for (const change of changes) expect(await logs.change(id, change)).toBe('done');
  // The pending rename already gives the group this name, so the verdict is `repeat` and nothing
  // is stored. A refused change is not stored either.
  expect(await logs.change(id, { kind: 'rename', name: 'Mosses' })).toBe('repeat');
  expect(await logs.change(id, { kind: 'kick', did: ann.did, name: '' })).toBe('refused');
  expect(groupOf(ann, id)).toMatchObject({ name: 'Mosses', members: [ann.did, bob.did], epoch: 2 });

  goOnline(ann);
  // The log holds the creation and the three accepted changes, 1 + 3 = 4. If the repeated or the
  // refused change had been queued, the number would be higher.
  await eventually(() => expect(logs.seqOf(id)).toBe(4));
  const logged = toRecord(logs.logged(id)!);
  expect(logged).toMatchObject({ name: 'Mosses', members: [ann.did, bob.did], bannedDids: [cal.did] });
  // Both begin with the outdated name, and `begin` then requests the log. Seeing "Mosses"
  // afterwards shows that the stored name was replaced.
  for (const member of [bob, cal]) member.services.groupLogs.begin(id, { name: 'Lab' });
  await seesGroup(bob, id, { name: 'Mosses', members: didsOf(ann, bob), admins: [bob.did] });
  // A removed member may read the group's log up to their removal.
  await eventually(() => expect(groupOf(cal, id)).toMatchObject({ members: [], bannedDids: [cal.did] }));
  expect(cal.services.groupLogs.seqOf(id)).toBe(4);
  expect(cal.services.groupLogs.departedAt(id, cal.did)).toBeGreaterThan(0);

  // Commits do not list the people who were removed earlier. Otherwise an admin who removes thousands of people could make all later
  // commits too long.
  await logs.change(id, { kind: 'rename', name: 'Ferns' });
  // Wait for the fifth commit first, because the next line takes the newest `GroupCommit` frame
  // and would otherwise find an earlier one.
  await eventually(() => expect(logs.seqOf(id)).toBe(5));
  const { payload_hex } = people.gateway().frames.findLast(({ action }) => action === 'GroupCommit')!.data;
  // The payload is hex, so it must be decoded before it can be searched for Cal's DID as text.
  expect(Buffer.from(String(payload_hex), 'hex').toString()).not.toContain(cal.did);
});

test("notices about a user's own group changes disappear if the changes had no effect", async () => {
  const [ann, bob, cal, dan, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Dan', 'Eve');
  const lab = await createGroup(ann, 'Lab', [bob, cal, dan]);
  await ann.services.groupActions.handleSetGroupAdmins(lab, [bob.did]);
  // Bob's app judges his changes by its own copy of the group. It must know that he is an admin
  // before he goes offline, or his removal of Dan would be refused.
  await seesGroup(bob, lab, { admins: [bob.did] });
  await seesGroup(cal, lab, { admins: [bob.did] });
  const rows = (user: TestUser) => user.thread(lab).map(({ text }) => parsePayload(text));
  // Gives the DID of the remover for each removal notice in the thread, in order, so that a
  // replaced notice shows up as a different DID.
  const removals = (user: TestUser) => rows(user).flatMap((row) => (row.kind === 'group_kick' ? [row.byDid] : []));

  // Bob removes Dan while offline, but Ann removes Dan first. Bob's app was also about to add Eve, who had the invite link, but Ann removes
  // Eve, too.
  goOffline(bob);
  const letIn: GroupChange = { kind: 'add', dids: [eve.did], names: ['Eve'], byLink: true };
  expect(await bob.services.groupLogs.change(lab, letIn)).toBe('done');
  await bob.services.groupActions.handleKickMember(lab, dan.did, 'Dan');
  // Bob's notice is placed while he is offline, as soon as the change is stored.
  expect(removals(bob)).toEqual([bob.did]);
  await ann.services.groupActions.handleKickMember(lab, eve.did, 'Eve');
  await ann.services.groupActions.handleKickMember(lab, dan.did, 'Dan');
  // Cal serves as the witness that both of Ann's removals are in the log before Bob reconnects.
  // Without this wait, Bob's changes could get there first.
  await seesGroup(cal, lab, { banned: [dan.did, eve.did].sort() });
  goOnline(bob);
  // Bob's own notice about Dan gives way to Ann's. There is only one entry, although Ann removed
  // two people: Eve never was a member in the log, so her removal adds no notice here.
  await eventually(() => expect(removals(bob)).toEqual([ann.did]));
  const lost = () => bob.toasts.filter((text) => text === translate('group.changeLost', { name: 'Lab' }));
  // Dan is gone, as Bob wanted, so his superseded changes bring no message about a lost change.
  expect(lost()).toEqual([]);

  // Bob removes Cal while offline, but Ann removes Bob first. So Bob no longer has the right to remove anybody.
  goOffline(bob);
  await bob.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  await seesGroup(cal, lab, { banned: [dan.did, eve.did, bob.did].sort() });
  goOnline(bob);
  await seesGroup(bob, lab, { members: [] });
  // The two notices are Ann's removals of Dan and of Bob himself. Bob's notice about Cal has
  // disappeared.
  await eventually(() => expect(removals(bob)).toEqual([ann.did, ann.did]));
  // `lost` filters all of Bob's toasts, and there were none before, so this one belongs to the
  // removal of Cal.
  await eventually(() => expect(lost()).toHaveLength(1));
});

test('an admin who lost their rights while removing a member is told that the removal had no effect', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await ann.services.groupActions.handleSetGroupAdmins(lab, [bob.did]);
  await seesGroup(bob, lab, { admins: [bob.did] });
  const seq = ann.services.groupLogs.seqOf(lab);
  // biome-ignore lint/complexity/useLiteralKeys: simulates an incoming frame
  const line = bob.services.session!.gateway['callbacks'];
  // Keep the real handler, because the next lines replace it to hold back commits while Bob stays
  // connected. He can still send, but his app does not learn what has changed.
  const { onGroupCommit } = line;
  const held: GroupCommit[] = [];
  line.onGroupCommit = (commit) => void held.push(commit);
  await ann.services.groupActions.handleSetGroupAdmins(lab, []);
  // Ann's change has now reached Bob's connection but not his group, so his app still takes him
  // for an admin and lets him remove Cal.
  await eventually(() => expect(held).toHaveLength(1));
  await bob.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await eventually(() => expect(held).toHaveLength(2));
  // Hand over the commits in log order: first the loss of Bob's rights, then his removal of Cal,
  // which therefore has no effect.
  for (const commit of held) onGroupCommit?.(commit);
  await eventually(() => expect(bob.toasts.at(-1)).toBe(translate('group.changeLost', { name: 'Lab' })));
  // Both commits count, so the ineffective removal is in the log as well. Only its effect on the
  // members is missing.
  expect(ann.services.groupLogs.seqOf(lab)).toBe(seq + 2);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
});

test('if an offline admin removes a member, an invite link that was revoked meanwhile stays revoked, and one that the member knows is replaced', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroup(ann, 'Lab', [bob, cal, dan]);
  const { groupActions } = ann.services;
  await groupActions.handleSetGroupAdmins(lab, [bob.did]);
  await seesGroup(bob, lab, { admins: [bob.did] });
  const known = (one = ann) => groupOf(one, lab)?.link?.hash;
  async function removeLate(one: TestUser, meanwhile: () => Promise<unknown>) {
    goOffline(bob);
    await bob.services.groupActions.handleKickMember(lab, one.did, one.name);
    await meanwhile();
    // The member's app must have the same link state as Ann's before Bob's removal is sent. After
    // a revocation, both are undefined; after a new link, both have its hash.
    await eventually(() => expect(known(one)).toBe(known()));
    goOnline(bob);
    await eventually(() => expect(groupOf(ann, lab)?.bannedDids).toContain(one.did));
  }
  await removeLate(cal, () => groupActions.handleRevokeGroupInviteLink(lab));
  expect(groupOf(ann, lab)?.link).toBe(undefined);
  await eventually(() => expect(groupOf(bob, lab)?.link).toBe(undefined));

  let shared: string | undefined;
  await removeLate(dan, async () => {
    await groupActions.handleCreateGroupInviteLink(lab);
    shared = known();
  });
  // Two undefined values must be ruled out first, because the next comparison is only meaningful
  // if both links exist.
  expect([known(), shared]).not.toContain(undefined);
  expect(known()).not.toBe(shared);
  // Ann gets the new invite link with its token, which the group's log does not contain.
  await eventually(() => expect(groupActions.inviteUrl(groupOf(ann, lab)!)).toContain('token'));
});

test('a group change is shown as waiting until the gateway has accepted it, even while the gateway has no room for more changes', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  // The creation must no longer be waiting, so that the list checked below contains only the
  // removal.
  await eventually(() => expect(groupOf(ann, lab)?.waiting).toBeUndefined());
  goOffline(ann);
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  const row = ann.thread(lab).at(-1)!;
  expect(parsePayload(row.text).kind).toBe('group_kick');
  // `waiting` holds the ids of the notices whose changes are not in the log yet, which ties the
  // mark to this one row.
  expect(groupOf(ann, lab)?.waiting).toEqual([row.id]);
  const removed = translate('toast.kickOut', { name: 'Cal' });
  await eventually(() => expect(ann.toasts.at(-1)).toBe(translate('group.changeWaits', { what: removed })));

  // biome-ignore lint/complexity/useLiteralKeys: simulates an incoming frame
  const { onGroupRefused } = ann.services.session!.gateway['callbacks'];
  for (let i = 0; i < 2; i++) onGroupRefused?.({ group_id: lab, reason: 'no room' });
  await eventually(() => expect(ann.toasts.slice(-2)).toContain(translate('group.gatewayFull')));
  goOnline(ann);
  // The removal was kept despite both refusals and reaches the log after the reconnection.
  await seesGroup(bob, lab, { banned: [cal.did] });
  await eventually(() => expect(groupOf(ann, lab)?.waiting).toBeUndefined());
  await ann.services.groupActions.handleRevokeGroupInviteLink(lab);
  await eventually(() => expect(ann.toasts.at(-1)).toBe(translate('group.linkRevoked')));
  // Counted at the end over all toasts: two refusals for lack of room lead to one message.
  expect(ann.toasts.filter((text) => text === translate('group.gatewayFull'))).toHaveLength(1);
});

test('a commit that arrives too early is applied after the commit that precedes it in the log', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroup(ann, 'Lab', [bob]);
  // The group's name is shown as soon as the invitation has arrived. So wait until the group's log was read, too.
  await eventually(() => expect(bob.services.groupLogs.seqOf(lab)).toBe(1));
  // biome-ignore lint/complexity/useLiteralKeys: simulates an incoming frame
  const line = bob.services.session!.gateway['callbacks'];
  const { onGroupCommit } = line;
  const held: GroupCommit[] = [];
  line.onGroupCommit = (commit) => void held.push(commit);
  // Ignore synced parts of the log, so that the names can only come from the two held commits.
  line.onGroupSync = () => {};
  for (const name of ['Mosses', 'Ferns']) await ann.services.groupActions.handleRenameGroup(lab, name);
  await eventually(() => expect(held).toHaveLength(2));
  // Bob is at 1, so this is commit 3 arriving before commit 2. If it were dropped instead of kept,
  // the group would stay at "Mosses".
  onGroupCommit?.(held[1]!);
  onGroupCommit?.(held[0]!);
  await seesGroup(bob, lab, { name: 'Ferns' });
});

test('signed commits are stored apart from the group, and deleted when the user leaves it', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroup(ann, 'Lab', [bob]);
  await ann.services.groupActions.handleRenameGroup(lab, 'Mosses');
  await seesGroup(bob, lab, { name: 'Mosses' });
  const stored = (): Promise<ReadonlyMap<string, unknown>> => bob.disk.app.getMany({ prefix: GROUPS_KEY });
  // Counts the stored keys of signed commits, which share the groups' prefix but contain
  // `:signed:`.
  const proofs = async () => [...(await stored()).keys()].filter((key) => key.includes(':signed:')).length;
  // One for the creation and one for the rename.
  await eventually(async () => expect(await proofs()).toBe(2));
  // The group's own entry must exist and stay small, since the signed commits have their own keys.
  expect(JSON.stringify((await stored()).get(`${GROUPS_KEY}:${lab}`)).length).toBeLessThan(5_000);
  await bob.services.groupActions.leaveGroup(lab);
  await eventually(async () => expect(await proofs()).toBe(0));
});
