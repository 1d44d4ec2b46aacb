/** Messages that wait for a group's log, or that fail repeatedly, must not delay unrelated messages. */
import { beforeEach, expect, test } from 'vitest';
import { randomHex } from '../foundation/bytes';
import { person } from '../messaging/testing/fixtures';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { encodeReactionControl } from '../protocol/controlMessage';
import { invitePayload } from '../protocol/groups/groupPayloads';
import {
  createGroup,
  didsOf,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

const { friends, start } = peopleInGroups();

/** Logs in again. From then on, the app does not request the logs of groups that the user has left. */
async function comeBack(user: TestUser, kept: string) {
  goOffline(user);
  goOnline(user);
  // Without this wait, later messages in the kept group could be held up merely because its log is
  // still being read after the login, which is not what the test is about.
  await eventually(() => expect(user.services.groupLogs.hasRead(kept)).toBe(true));
}

test.each(['a stranger', 'a member'])(
  '%s who invites the user to a group that the user has left cannot delay messages of others',
  async (who) => {
    const [ann, bob, eve] = await friends('Ann', 'Bob', 'Eve');
    // Friends start as contacts of each other, so Eve becomes a stranger to Ann only by being
    // deleted from Ann's contacts. In that case she is not put into the kept group either.
    if (who === 'a stranger') ann.store.set('contacts', (all) => all.filter(({ did }) => did !== eve.did));
    const kept = await createGroup(bob, 'Kept', who === 'a stranger' ? [ann] : [ann, eve]);
    const left = await createGroup(eve, 'Left', [ann]);
    for (const group of [kept, left]) await eventually(() => expect(groupOf(ann, group)?.members).toContain(ann.did));
    await write(bob, kept, 'before');
    await eventually(() => expect(texts(ann, kept)).toEqual(['before']));
    // The record is read while Ann is still a member, because the invitation below is built from
    // it after she has left.
    const record = groupOf(eve, left)!;
    await ann.services.groupActions.leaveGroup(left);
    await seesGroup(eve, left, { members: didsOf(eve) });
    await comeBack(ann, kept);

    // Position 1 lies before Ann's departure in the log, so the invitation refers to a state of
    // the group that is already outdated.
    await eve.services.groupKeys.tell(ann.did, invitePayload(record, { seq: 1 }));
    const named = { group_id: kept, sender_did: eve.did, id: randomHex(16) };
    // The message names the kept group but a random chain, for which Ann has no key. It is sent
    // before "hello" and "after", so both would be stuck behind it if messages were handled
    // strictly in order.
    const sk = { ...named, chain_id: randomHex(16), epoch: 1, n: 0, ct: '', signature: '' };
    const fanout = { type: 'GROUP_FANOUT', ...named, sk, seq: 1, notify: false };
    await eve.services.session!.gateway.sendFanoutAndWait([ann.did], fanout as never);
    await eve.services.messageSender.send(ann.did, { body: 'hello' });
    await eventually(() => expect(texts(ann, eve.did)).toEqual(['hello']));
    await write(bob, kept, 'after');
    // The whole list is compared, which also shows that Eve's message added no text to the group.
    await eventually(() => expect(texts(ann, kept)).toEqual(['before', 'after']));
  },
);

/** How many of the next attempts to write a group to the disk will fail. */
let toFail = 0;
// The counter is shared by the whole file, so failures left over from one test would otherwise hit
// the next.
beforeEach(() => {
  toFail = 0;
});
/**
 * Returns a test disk whose writes of groups fail as long as the counter above is not zero. Each
 * failure lowers the counter by one, and an infinite counter stays infinite until a test resets
 * it. Other writes go through, so contacts and direct messages can still be stored.
 */
function fragileDisk() {
  const disk = createTestDisk();
  const { updateMany } = disk.app;
  disk.app.updateMany = (names, change) => {
    const isGroup = Array.isArray(names) && names.some((name) => String(name).startsWith('halvex_groups_v1:did'));
    if (!isGroup || !toFail) return updateMany(names, change);
    toFail--;
    // The real function is not called in this case, so a failed attempt leaves nothing on the
    // disk.
    return Promise.reject(new Error('The connection to the database was lost'));
  };
  return disk;
}

test("if a group cannot be stored, its messages wait until it can, and a friend's messages do not wait", async () => {
  // The accounts are started by hand because Bea needs her own disk. Both contact lists are filled
  // before connecting, so that the two are friends from the first message on.
  const [ann, bea] = [await start('Ann'), await start('Bea', { disk: fragileDisk() })];
  ann.store.set('contacts', [person(bea.did, 'Bea')]);
  bea.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), bea.connect()]);

  // Bea is invited to a group that her device cannot store for now.
  toFail = Number.POSITIVE_INFINITY;
  const group = await createGroup(ann, 'Lab', [bea]);
  await write(ann, group, 'one');
  await ann.services.messageSender.send(bea.did, { body: 'hello' });
  await eventually(() => expect(texts(bea, ann.did)).toEqual(['hello']));
  expect(texts(bea, group)).toEqual([]);
  // Bea does not log in again here, so the waiting message has to appear through a new attempt of
  // her running app.
  toFail = 0;
  await eventually(() => expect(texts(bea, group)).toEqual(['one']));

  // The group is renamed while Bea is offline, and her device cannot store the new name at first.
  goOffline(bea);
  await ann.services.groupActions.handleRenameGroup(group, 'Laboratory');
  await eventually(() => expect(groupOf(ann, group)?.name).toBe('Laboratory'));
  // Just the first write of the group fails after Bea's return. The rename is already in Ann's log
  // by then, so Bea has to catch up on it.
  toFail = 1;
  goOnline(bea);
  await write(ann, group, 'two');
  await write(bea, group, 'three');
  await eventually(() => expect(texts(ann, group)).toContain('three'));
  await eventually(() => expect(texts(bea, group)).toContain('two'));
  // A counter of 0 proves that the failure really took place. Without this check, the test could
  // pass without a single failed write.
  expect([toFail, groupOf(bea, group)?.name]).toEqual([0, 'Laboratory']);
});

test("a friend's reaction is applied to its message, even if the message's writer is a stranger whose messages are handled later", async () => {
  const [ann, bob, cal] = await friends('Ann', 'Bob', 'Cal');
  bob.store.set('contacts', (all) => all.filter(({ did }) => did !== cal.did));
  const group = await createGroup(ann, 'Lab', [bob, cal]);
  for (const one of [bob, cal]) await eventually(() => expect(groupOf(one, group)?.members).toHaveLength(3));
  await write(cal, group, 'first');
  await write(ann, group, 'first of Ann');
  // Bob has received a text from each writer before he goes offline, so what follows tests the
  // order of handling and not the first contact with a writer.
  await eventually(() => expect(texts(bob, group)).toHaveLength(2));
  goOffline(bob);

  // Cal's 40 texts pile up while Bob is offline. Ann's reaction belongs to the last one, "text
  // 39", so it would find no message if it were applied before Cal's texts and then dropped.
  const many = Array.from({ length: 40 }, (_, i) => `text ${i}`);
  for (const body of many) await write(cal, group, body);
  await eventually(() => expect(texts(ann, group)).toContain(many.at(-1)));
  const { id } = ann.thread(group).at(-1)!;
  await ann.services.sendControl(group, encodeReactionControl(id, '👍', cal.did));
  goOnline(bob);
  // While no row has a reaction, the text is undefined and the check is repeated. It passes only
  // once the first row with a reaction is "text 39".
  await eventually(() => expect(bob.thread(group).find((row) => row.reactions)?.text).toContain(many.at(-1)));
});
