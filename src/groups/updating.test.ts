/** What happens to groups while some members already have a newer version of the app and others do not. */
import { expect, onTestFinished, test } from 'vitest';
import { fromHex, fromUtf8, toHex, utf8 } from '../foundation/bytes';
import { translate } from '../foundation/translate';
import { readOnlyReasonOf } from '../messaging/conversationKind';
import type { TestUser } from '../messaging/testing/testUser';
import { VERSION_NEEDED } from '../protocol/groups/groupChange';
import { encodeCommit } from '../protocol/groups/groupCommit';
import { newEntry } from './logs/groupEntry';
import { type ReadCommit, readOn } from './logs/readOn';
import {
  createGroup,
  createGroupSeenByAll,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

/**
 * Different versions of the app are imitated with the same code: a test edits the log stored on a
 * user's disk, rewrites a commit in the gateway's `commits` table, or raises a number in
 * `VERSION_NEEDED`. Closing a user and starting them again on the same `disk` plays the part of
 * the update. An app that meets a commit it cannot read keeps the group as it was before, marks it
 * with `needsUpdate` and refuses changes other than leaving. After the restart it reads on from
 * the gateway.
 */
const people = peopleInGroups();

test('after an update of the app, the log of a group is read again, and the group is shown as before until then', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await ann.services.groupActions.handleUpdateGroupNotice(lab, 'Bring tea');
  await seesGroup(bob, lab, { notice: 'Bring tea' });
  bob.close();
  // Bob's app is closed first, so that it cannot overwrite this edit. The stored record gets a
  // wrong name and loses its notice, which makes it visible whether the group comes from the disk
  // ('Laboratory') or from the log read again ('Lab').
  await bob.disk.app.update(`halvex_groups_v1:${lab}`, (stored) => {
    const { log, ...entry } = stored as { log: { record: object } };
    return { ...entry, log: { ...log, rules: 0, record: { ...log.record, name: 'Laboratory', notice: undefined } } };
  });

  const updated = await people.start('Bob', { disk: bob.disk });
  // The app is not connected yet, so this can come from the disk alone.
  expect(groupOf(updated, lab)).toMatchObject({ name: 'Laboratory' });
  await updated.connect();
  await seesGroup(updated, lab, { name: 'Lab', notice: 'Bring tea' });
  expect(groupOf(updated, lab)?.split).toBeUndefined();
  await write(updated, lab, 'as ever');
  await eventually(() => expect(texts(ann, lab)).toEqual(['as ever']));
});

/** Signs a change twice: as this app does, and in the form of the next version, which this app cannot read. */
async function newerChange({ services }: TestUser, groupId: string, name: string, number: number) {
  const { crypto } = services.session!;
  // The number is part of the proof, so callers must pass the place that the commit will take in
  // the log. After a creation as commit 1, that is 2.
  const proof = { id: name, number, identityKey: crypto.ed25519Hex };
  // `signCommit` is used for this form alone. The newer form is the same JSON body with `needs`
  // set to 2, turned back into hexadecimal text.
  const known = await encodeCommit({ groupId, change: { kind: 'rename', name }, proof }, crypto.signCommit);
  const body = JSON.parse(fromUtf8(fromHex(known)!)!);
  return { known, newer: toHex(utf8(JSON.stringify({ ...body, needs: 2 }))) };
}

test("an app that is too old for a group's latest change says so, and continues after the update", async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  const { query } = people.gateway().store;
  const { known, newer } = await newerChange(ann, lab, 'Laboratory', 2);
  // Bob must be offline before the row is inserted, so that he meets the message and the
  // unreadable commit together when he returns.
  goOffline(bob);
  await write(cal, lab, 'still here');
  await eventually(() => expect(texts(ann, lab)).toEqual(['still here']));
  // Another gateway, which has a newer version and uses the same database, has accepted a change that Bob's app cannot read.
  await query('INSERT INTO commits VALUES (?, 2, ?, ?, ?)', lab, ann.did, Date.now(), newer);
  goOnline(bob);

  await eventually(() => expect(groupOf(bob, lab)).toMatchObject({ name: 'Lab', needsUpdate: true }));
  const contact = bob.store.get().contacts.find(({ did }) => did === lab)!;
  expect(readOnlyReasonOf(bob.store.get(), contact)).toBe('outdated');
  // The unreadable change stops the reading of the log, but not the display of a message from a
  // member already known.
  await eventually(() => expect(texts(bob, lab)).toEqual(['still here']));
  // The action rejects with a text for the user, while the log beneath it resolves to 'refused'.
  // Both ways to change the group have to be closed.
  await expect(bob.services.groupActions.handleMuteGroupMember(lab, cal.did, 0)).rejects.toThrow(
    translate('chats.groupOutdated'),
  );
  expect(await bob.services.groupLogs.change(lab, { kind: 'rename', name: 'Bobs' })).toBe('refused');

  bob.close();
  // The running code cannot learn a new format, so the update is imitated by giving commit 2 its
  // readable form.
  await query('UPDATE commits SET payload_hex = ? WHERE group_id = ? AND seq = 2', known, lab);
  const updated = await people.start('Bob', { disk: bob.disk });
  // Before connecting, the mark is still there, because it comes from the disk. It disappears when
  // the log has been read on.
  expect(groupOf(updated, lab)).toMatchObject({ name: 'Lab', needsUpdate: true });
  await updated.connect();
  await seesGroup(updated, lab, { name: 'Laboratory' });
  expect(groupOf(updated, lab)).toMatchObject({ needsUpdate: undefined, split: undefined });
  await write(updated, lab, 'back again');
  await eventually(() => expect(texts(cal, lab)).toEqual(['still here', 'back again']));
});

test('a user can leave a group for which their app is too old', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const { query } = people.gateway().store;
  const { newer } = await newerChange(ann, lab, 'Laboratory', 2);
  goOffline(bob);
  await query('INSERT INTO commits VALUES (?, 2, ?, ?, ?)', lab, ann.did, Date.now(), newer);
  goOnline(bob);
  await eventually(() => expect(groupOf(bob, lab)?.needsUpdate).toBe(true));
  await bob.services.groupActions.leaveGroup(lab);
  // Commit 1 is the creation and commit 2 the inserted change, so a later row must be Bob's
  // leaving.
  const makers = () => query('SELECT sender FROM commits WHERE group_id = ? AND seq > 2', lab);
  await eventually(async () => expect(await makers()).toEqual([{ sender: bob.did }]));
  const stored = () => bob.disk.app.getMany({ prefix: `halvex_groups_v1:${lab}` });
  // The entry is not deleted but kept with the state 'left'. Matching against an array of one also
  // checks that no second entry exists.
  await eventually(async () => expect([...(await stored()).values()]).toMatchObject([{ user: { is: 'left' } }]));
});

test("a stranger's group for which the app is too old is not stored, and its messages arrive after the update", async () => {
  // The two are started without becoming friends, so the group reaches Bob as a stranger's.
  const [eve, bob] = [await people.start('Eve'), await people.start('Bob')];
  await eve.connect();
  const { query } = people.gateway().store;
  const lab = await createGroup(eve, 'Lab', []);
  await eventually(() => expect(eve.services.groupLogs.seqOf(lab)).toBe(1));
  const { known, newer } = await newerChange(eve, lab, 'Laboratory', 2);
  // The readable form is submitted as the successor of commit 1, because Eve's own app has to read
  // it before it can add Bob. It is exchanged for the newer form before Bob connects for the first
  // time.
  eve.services.session!.gateway.submitGroupCommit(lab, 1, known);
  await seesGroup(eve, lab, { name: 'Laboratory' });
  await eve.services.groupLogs.change(lab, { kind: 'add', dids: [bob.did], names: ['Bob'] });
  await write(eve, lab, 'Buy this');
  // The message has to be at the gateway before the test goes on, as Bob is to receive it only
  // after his update.
  await eventually(() => expect(eve.thread(lab).at(-1)?.status).toBe('sent'));
  await query('UPDATE commits SET payload_hex = ? WHERE group_id = ? AND seq = 2', newer, lab);
  await bob.connect();
  await eventually(() => expect(bob.services.groupLogs.needsUpdate(lab)).toBe(true));
  const stored = () => bob.disk.app.getMany({ prefix: `halvex_groups_v1:${lab}` });
  // Bob's app knows in memory that the group needs an update, but a stranger's group must not take
  // up space on the disk.
  await eventually(async () => expect((await stored()).size).toBe(0));

  bob.close();
  await query('UPDATE commits SET payload_hex = ? WHERE group_id = ? AND seq = 2', known, lab);
  const updated = await people.start('Bob', { disk: bob.disk });
  await updated.connect();
  // The message was sent before the update and could not be shown then. It must still be delivered
  // to the restarted app.
  await eventually(() => expect(texts(updated, lab)).toEqual(['Buy this']));
});

test("an app that is too old for a group's log does not request the log again for each later commit", () => {
  // Commit 9 is far ahead of the new entry, which would normally look like a gap to be filled.
  // Since the entry already has `needs: 2`, the result must be 'stopped', with the entry's mark
  // kept.
  const later: ReadCommit = { seq: 9, by: { did: 'did:quor:ann' }, at: 1, top: 'x' };
  const stopped = newEntry(`did:quor:group:${'1'.repeat(16)}`, { needs: 2 });
  expect(readOn(stopped, { commits: [later] }, 'did:quor:bob', 1)).toMatchObject({
    state: 'stopped',
    entry: { needs: 2 },
  });
});

test('a member cannot stop the apps of others by a change that falsely claims to need a newer version', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const { newer } = await newerChange(ann, lab, 'Laboratory', 2);
  // Here the change goes through the gateway instead of straight into its database, so the gateway
  // can turn it down.
  ann.services.session!.gateway.submitGroupCommit(lab, 1, newer);
  await ann.services.groupActions.handleRenameGroup(lab, 'Ferns');
  await seesGroup(bob, lab, { name: 'Ferns' });
  // The creation is commit 1 and 'Ferns' is commit 2, so the false change has not taken a place in
  // the log.
  expect([bob.services.groupLogs.seqOf(lab), groupOf(bob, lab)?.needsUpdate]).toEqual([2, undefined]);
});

test('a group change that was not sent yet and that older apps cannot read is dropped if its author is no longer an admin', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await ann.services.groupActions.handleSetGroupAdmins(lab, [bob.did]);
  await seesGroup(bob, lab, { admins: [bob.did] });
  goOffline(bob);
  const versions = VERSION_NEEDED as Record<string, number>;
  // `VERSION_NEEDED` is shared by all tests of this file. Restoring is registered before the value
  // changes, so it happens even if the test fails.
  onTestFinished(() => {
    versions.notice = 1;
  });
  versions.notice = 2;
  await bob.services.groupActions.handleUpdateGroupNotice(lab, 'Bring tea');
  // Bob sees his own notice at once, although the commit is still waiting on his device.
  await seesGroup(bob, lab, { notice: 'Bring tea' });
  await ann.services.groupActions.handleSetGroupAdmins(lab, []);
  await seesGroup(ann, lab, { admins: [] });
  // Creation, appointment and dismissal are commits 1 to 3. Bob must come back after the third,
  // when he no longer has the right to his change.
  await eventually(() => expect(ann.services.groupLogs.seqOf(lab)).toBe(3));
  goOnline(bob);
  await seesGroup(bob, lab, { admins: [], notice: '' });
  await eventually(() => expect(bob.toasts).toContain(translate('group.changeLost', { name: 'Lab' })));
  // The number is still 3, so Bob's change was dropped and not added to the log. His app takes
  // back the notice and tells him about the loss.
  expect(ann.services.groupLogs.seqOf(lab)).toBe(3);
});

test("if a group change that older apps cannot read reaches the gateway twice, its author's next change is still sent", async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const versions = VERSION_NEEDED as Record<string, number>;
  onTestFinished(() => {
    versions.notice = 1;
  });
  versions.notice = 2;
  const { gateway } = ann.services.session!;
  const submit = gateway.submitGroupCommit.bind(gateway);
  // Every commit goes out twice, and the caller gets the result of the second sending.
  gateway.submitGroupCommit = (...commit) => {
    submit(...commit);
    return submit(...commit);
  };
  await ann.services.groupActions.handleUpdateGroupNotice(lab, 'Bring tea');
  // The second change is made without waiting for the others to see the first, so it has to get
  // past the doubled commit. The repetition must not be mistaken for a lost change either.
  await ann.services.groupActions.handleUpdateGroupNotice(lab, 'Bring cake');
  await seesGroup(bob, lab, { notice: 'Bring cake' });
  expect(ann.toasts).not.toContain(translate('group.changeLost', { name: 'Lab' }));
});
