/** Tests what members of a group can rely on, even if some are offline or change the group at the same time. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Contact, GroupId } from '../foundation/records';
import { translate } from '../foundation/translate';
import type { Accepted } from '../gateway/connectionRequest';
import { createBreakableConnection } from '../gateway/testing/tabs';
import type { InboundDelivery } from '../gateway/wire';
import { whyNotJoined } from '../messaging/contactList';
import { countUnread } from '../messaging/conversations';
import { MESSAGE_OUTBOX_KEY } from '../messaging/sending/messageOutbox';
import { CONTACTS_KEY } from '../messaging/stored/contactStore';
import { person } from '../messaging/testing/fixtures';
import { encodeReactionControl, encodeReceiptControl } from '../protocol/controlMessage';
import { kickPayload } from '../protocol/groups/groupPayloads';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import { createMessageActions } from '../thread/row/messageActions';
import {
  createGroup,
  createGroupSeenByAll,
  didsOf,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  viewOf,
  write,
  writeAndDrop,
} from './testing/people';

const people = peopleInGroups();

test('the first message of a new group reaches all members, and the gateway cannot read it', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const { frames, settings } = people.gateway();
  const before = frames.length;
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  const secret = 'ptarmigan-4711-lante';
  await write(ann, lab, secret);
  for (const member of [bob, cal]) {
    await eventually(() => expect(texts(member, lab), member.name).toEqual([secret]));
    expect(countUnread(member.thread(lab)), member.name).toBe(1);
  }

  const sent = frames.slice(before).filter(({ did }) => did === ann.did);
  const named = (action: string) => sent.filter((frame) => frame.action === action).map(({ data }) => data);
  expect(named('GroupCommit')).toMatchObject([{ group_id: lab, epoch: 1 }]);
  expect(named('RelayFanout')).toHaveLength(1);
  expect(JSON.stringify(named('RelayFanout'))).toContain('"suite_id":"SENDER_KEYS_V1"');
  for (const member of [bob, cal]) {
    const letters = named('Relay').filter(({ envelope }) => JSON.stringify(envelope).includes(member.did));
    expect(letters.map(({ notify }) => notify).sort(), member.name).toEqual([false, true]);
  }
  expect(JSON.stringify(frames)).not.toContain(secret);
  for (const file of readdirSync(settings.dataDir, { recursive: true, withFileTypes: true }))
    if (file.isFile()) expect(readFileSync(join(file.parentPath, file.name)).includes(secret), file.name).toBe(false);
});

test('all members see the same group, even if one was offline, and two members change the group in the same second', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal, dan]);
  goOffline(dan);

  const act = (user: typeof ann) => user.services.groupActions;
  await act(ann).handleSetGroupAdmins(lab, [bob.did]);
  await seesGroup(bob, lab, { admins: [bob.did] });
  await act(bob).handleRenameGroup(lab, 'Mosses');
  // Wait until Ann's app has Bob's change, because the change would be refused if she removed him first.
  await seesGroup(ann, lab, { name: 'Mosses' });
  await act(ann).handleKickMember(lab, bob.did, 'Bob');
  await act(ann).handleUpdateGroupNotice(lab, 'At six');
  const expected = { name: 'Mosses', notice: 'At six', members: didsOf(ann, cal, dan), banned: [bob.did], admins: [] };
  goOnline(dan);
  for (const member of [ann, cal, dan]) await seesGroup(member, lab, expected);

  await act(ann).handleSetGroupAdmins(lab, [cal.did]);
  await seesGroup(cal, lab, { admins: [cal.did] });
  await Promise.all([act(ann).handleRenameGroup(lab, 'Ferns'), act(cal).handleUpdateGroupNotice(lab, 'At seven')]);
  for (const member of [ann, cal, dan]) await seesGroup(member, lab, { name: 'Ferns', notice: 'At seven' });
  expect(viewOf(dan, lab)).toEqual(viewOf(ann, lab));
  expect(viewOf(cal, lab)).toEqual(viewOf(ann, lab));
});

test('a person can join a group by its invite link and write to all members, unless the link was revoked', async () => {
  const [ann, bob, cal, dan, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Dan', 'Eve');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  const link = () => ann.services.groupActions.inviteUrl(groupOf(ann, lab)!);
  const shown = link()!;
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  // Bob is a plain member. Every member may share the invite link.
  await eventually(() => expect(bob.services.groupActions.inviteUrl(groupOf(bob, lab)!)).toBe(shown));

  await ann.services.groupActions.handleUpdateGroupNotice(lab, 'At six');
  expect(await dan.services.groupActions.joinGroupFromUrlOrInput(shown)).toBe(true);
  await seesGroup(dan, lab, { members: didsOf(ann, bob, cal, dan) });
  await eventually(() => expect(groupOf(dan, lab)?.standing).toBeUndefined());
  await write(dan, lab, 'Hello from Dan');
  for (const member of [ann, bob, cal])
    await eventually(() => expect(texts(member, lab), member.name).toContain('Hello from Dan'));
  await write(bob, lab, 'Welcome');
  await eventually(() => expect(texts(dan, lab)).toContain('Welcome'));
  // Dan sees one notice that he joined, none that somebody invited him, and no messages from before.
  const notices = dan.thread(lab).flatMap(({ isSystem, text }) => (isSystem ? parsePayload(text).kind : []));
  expect(notices).toEqual(['group_add']);

  await ann.services.groupActions.handleRevokeGroupInviteLink(lab);
  expect(link()).toBe(null);
  await eve.services.groupActions.joinGroupFromUrlOrInput(shown);
  const seenByEve = () =>
    whyNotJoined(eve.store.get().groups, eve.store.get().contacts.find(({ did }) => did === lab)!);
  await eventually(() => expect(seenByEve()).toBe('linkOver'));
  const before = people.gateway().frames.length;
  expect(await write(eve, lab, 'Let me in')).toBe('refused');
  expect(eve.toasts).toContain(translate('sendErr.linkOver'));
  await write(ann, lab, 'Only us');
  await eventually(() => expect(texts(cal, lab)).toContain('Only us'));
  expect(texts(eve, lab)).toEqual([]);
  expect(groupOf(ann, lab)?.members).not.toContain(eve.did);
  const byEve = people.gateway().frames.slice(before);
  expect(byEve.filter(({ did, action }) => did === eve.did && action === 'RelayFanout')).toEqual([]);

  await ann.services.groupActions.handleCreateGroupInviteLink(lab, Date.now() + 60_000);
  const next = link()!;
  const late = next.replace(/until=\d+/, 'until=1767225600');
  await eve.services.groupActions.joinGroupFromUrlOrInput(late);
  expect([eve.toasts.at(-1), seenByEve()]).toEqual([translate('groupErr.linkExpired'), 'linkOver']);
  await eve.services.groupActions.joinGroupFromUrlOrInput(next);
  await seesGroup(eve, lab, { members: didsOf(ann, bob, cal, dan, eve) });
});

test('a person who asks to join by an invite link, deletes the chat and asks again is let in while the owner is offline', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  for (const member of [ann, bob, cal]) goOffline(member);
  const contact = () => dan.store.get().contacts.find(({ did }) => did === lab);
  await dan.services.groupActions.joinGroupFromUrlOrInput(link);
  await eventually(() => expect(contact()?.name).toBe('Lab'));
  await dan.services.conversationActions.purgePeerLocal(lab, true);
  expect(contact()).toBe(undefined);
  await dan.services.groupActions.joinGroupFromUrlOrInput(link);
  expect(contact()?.name).toBe('Lab');
  expect(await write(dan, lab, 'Let me in')).toBe('refused');
  expect(dan.toasts).toContain(translate('sendErr.notLetIn'));

  // Bob and Cal both get Dan's request to join, and the app of each would let him in.
  for (const member of [bob, cal]) goOnline(member);
  for (const member of [bob, cal, dan]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal, dan) });
  await write(dan, lab, 'Hello');
  for (const member of [bob, cal]) await eventually(() => expect(texts(member, lab)).toEqual(['Hello']));
  const rows = (user: typeof ann) => user.thread(lab).filter(({ text }) => parsePayload(text).kind === 'group_add');
  for (const member of [bob, cal]) await eventually(() => expect(rows(member), member.name).toHaveLength(1));

  const { frames } = people.gateway();
  const invitations = frames.filter(({ action, data }) => action === 'Relay' && data.notify === true);
  // There were three invitations: two when the group was created, and one to Dan.
  expect(invitations).toHaveLength(3);

  // Ann receives Dan's request to join only now, after he has left again.
  await dan.services.groupActions.leaveGroup(lab);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  goOnline(ann);
  await write(ann, lab, 'I am back');
  await eventually(() => expect(texts(bob, lab)).toContain('I am back'));
  await write(dan, ann.did, 'How was it?');
  await eventually(() => expect(texts(ann, dan.did)).toEqual(['How was it?']));
  expect(groupOf(ann, lab)?.members).not.toContain(dan.did);
});

test('a user who has withdrawn a request to join a group stays outside, but can ask again or be added by a friend', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  const askedBy = async (user: typeof ann) => {
    for (const member of [ann, bob]) goOffline(member);
    const before = people.gateway().frames.length;
    await user.services.groupActions.joinGroupFromUrlOrInput(link);
    const requests = () =>
      people
        .gateway()
        .frames.slice(before)
        .filter(({ did, action }) => did === user.did && action === 'Relay');
    await eventually(() => expect(requests()).toHaveLength(2));
  };
  const chats = new Set<string>();
  for (const user of [cal, dan]) {
    await askedBy(user);
    await user.services.groupActions.leaveGroup(lab);
    const stop = user.store.subscribe(() => {
      for (const { did } of user.store.get().contacts) if (did === lab) chats.add(user.name);
    });
    for (const member of [ann, bob]) goOnline(member);
    // The members do not know that the user no longer wants to join, so one of their apps lets the user in. The user's app then leaves the
    // group.
    await eventually(() => expect(ann.services.groupLogs.departedAt(lab, user.did), user.name).toBeDefined());
    await write(ann, lab, `Without ${user.name}`);
    await write(ann, user.did, 'Are you there?');
    await eventually(() => expect(texts(user, ann.did)).toContain('Are you there?'));
    expect(groupOf(user, lab)).toBe(undefined);
    stop();
  }
  expect([...chats]).toEqual([]);

  await cal.services.groupActions.joinGroupFromUrlOrInput(link);
  await ann.services.groupActions.handleAddMembers(lab, [dan.did]);
  for (const member of [ann, bob, cal, dan]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal, dan) });
});

test("after deleting a group's chat, the user is still the group's owner, gets new messages, and finds the group on a new phone", async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal, dan]);
  await ann.services.conversationActions.purgePeerLocal(lab, true);
  expect(ann.store.get().contacts.some(({ did }) => did === lab)).toBe(false);
  await write(bob, lab, 'Are you there?');
  await eventually(() => expect(texts(ann, lab)).toEqual(['Are you there?']));
  expect(ann.store.get().contacts.find(({ did }) => did === lab)).toMatchObject({ isGroup: true, name: 'Lab' });
  await ann.services.groupActions.handleRenameGroup(lab, 'Mosses');
  await seesGroup(cal, lab, { name: 'Mosses' });
  await dan.services.groupActions.leaveGroup(lab);
  await seesGroup(ann, lab, { members: didsOf(ann, bob, cal) });

  const { contacts } = ann.store.get();
  const seedHex = await ann.services.session!.crypto.exportPrivateKey();
  ann.close();
  const again = await people.start('Ann', { seedHex, contacts });
  await again.connect();
  await seesGroup(again, lab, { name: 'Mosses', owner: ann.did, members: didsOf(ann, bob, cal) });
  await write(again, lab, 'New phone');
  for (const member of [bob, cal])
    await eventually(() => expect(texts(member, lab), member.name).toContain('New phone'));
});

test('a removed member cannot join again by an invite link, even on a new device, and is told why', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await seesGroup(cal, lab, { members: [] });
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  await cal.services.groupActions.joinGroupFromUrlOrInput(link);
  expect(cal.toasts).toContain(translate('groupErr.bannedCannotRejoin'));

  const seedHex = await cal.services.session!.crypto.exportPrivateKey();
  cal.close();
  const again = await people.start('Cal', { seedHex });
  await again.connect();
  await again.services.groupActions.joinGroupFromUrlOrInput(link);
  const contact = () => again.store.get().contacts.find(({ did }) => did === lab);
  await eventually(() => expect(contact()).toMatchObject({ removedFromGroup: true }));
  expect(await write(again, lab, 'Let me in')).toBe('refused');
  expect(groupOf(ann, lab)?.members).not.toContain(cal.did);
});

test('a user who is removed from a group while their app reads the invitation is told about the removal', async () => {
  const [ann, cal] = await people.friends('Ann', 'Cal');
  const { groupLogs } = cal.services;
  const { learn } = groupLogs;
  const lab = await new Promise<GroupId>((resolve) => {
    groupLogs.learn = async (id, told) => {
      resolve(id);
      await seesGroup(cal, id, { members: [] });
      return learn(id, told);
    };
    void createGroup(ann, 'Lab', [cal]);
  });
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  // This message arrives after Ann's invitation. So once Cal sees it, his app has received the invitation, too.
  await write(ann, cal.did, 'Sorry!');
  await eventually(() => expect(texts(cal, ann.did)).toEqual(['Sorry!']));
  await eventually(() => expect(groupOf(cal, lab)?.members).toEqual([]));
  expect(await write(cal, lab, 'Why?')).toBe('refused');
});

test("a user who is removed before their app has read the log of a friend's group is told about the removal", async () => {
  const [ann, cal] = await people.friends('Ann', 'Cal');
  const { gateway } = cal.services.session!;
  const { syncGroupCommits } = gateway;
  const asked: Parameters<typeof syncGroupCommits>[] = [];
  gateway.syncGroupCommits = (...question) => asked.push(question) > 0;
  const lab = await createGroupSeenByAll(ann, 'Lab', [cal]);
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await eventually(() => expect(ann.services.groupLogs.logged(lab)?.members).toEqual([ann.did]));
  gateway.syncGroupCommits = syncGroupCommits;
  for (const question of asked) gateway.syncGroupCommits(...question);
  await eventually(() => expect(cal.services.groupLogs.logged(lab)?.members).toEqual([ann.did]));
  // This message arrives after Ann's invitation. So once Cal sees it, his app has received the invitation, too.
  await write(ann, cal.did, 'Sorry!');
  await eventually(() => expect(texts(cal, ann.did)).toEqual(['Sorry!']));
  expect(groupOf(cal, lab)?.members).toEqual([]);
});

test('a plain member whom an invite link names cannot refuse people who ask to join', async () => {
  const [ann, eve, dan] = await people.friends('Ann', 'Eve', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [eve]);
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  await ann.services.groupActions.handleRevokeGroupInviteLink(lab);
  await dan.services.groupActions.joinGroupFromUrlOrInput(link);
  await eve.services.groupKeys.tell(dan.did, kickPayload(lab, dan.did, 'Dan', eve.did, 'Eve'));
  await write(eve, dan.did, 'no way');
  await eventually(() => expect(texts(dan, eve.did)).toEqual(['no way']));
  expect(dan.store.get().contacts.find(({ did }) => did === lab)?.removedFromGroup).toBeFalsy();
});

test('a group can have 200 members, including the user', async () => {
  const [ann] = await people.friends('Ann');
  const dids = Array.from({ length: 200 }, (_, i) => `did:quor:${(i + 1).toString(16).padStart(32, '0')}`);
  const create = (members: string[]) => ann.services.groupActions.handleCreateGroup('Everybody', members);
  await expect(create(dids)).rejects.toThrow('200');
  await create(dids.slice(1));
  expect(ann.store.get().groups.map(({ members }) => members.length)).toEqual([200]);
});

test('group messages that a gateway loses are not reported as read and are sent again, but not to members who joined later', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob]);
  await eventually(() => expect(bob.thread(lab)).toHaveLength(1));
  await writeAndDrop(ann, bob, lab, 'one');

  const readByBob = () =>
    ann.thread(lab).flatMap(({ isSystem, readByDids }) => (isSystem ? [] : (readByDids?.includes(bob.did) ?? false)));
  const readTooEarly = new Set<string>();
  ann.store.subscribe(() => {
    const has = new Set(texts(bob, lab));
    for (const [i, text] of texts(ann, lab).entries()) if (readByBob()[i] && !has.has(text)) readTooEarly.add(text);
  });
  bob.store.set('activeContactDid', lab);
  bob.store.set('inThread', true);
  await write(ann, lab, 'two');
  await eventually(() => expect(readByBob()).toEqual([true, true]));
  for (const text of ['three', 'four']) await writeAndDrop(ann, bob, lab, text);
  // This reaction arrives before the message to which it belongs.
  await ann.services.sendControl(lab, encodeReactionControl(ann.thread(lab).at(-1)!.id, '👍', ann.did));
  await write(ann, lab, 'five');
  await eventually(() => expect(readByBob()).toEqual([true, true, true, true, true]));
  expect([...readTooEarly]).toEqual([]);
  expect(texts(bob, lab)).toEqual(['one', 'two', 'three', 'four', 'five']);
  await eventually(() => expect(bob.thread(lab).at(-2)).toMatchObject({ reactions: [{ emoji: '👍' }] }));

  await ann.services.groupActions.handleAddMembers(lab, [cal.did]);
  await seesGroup(cal, lab, { members: didsOf(ann, bob, cal) });
  const { id } = ann.thread(lab).at(-1)!;
  await cal.services.sendControl(ann.did, encodeReceiptControl(id, lab, { missing: [[0, id]] }));
  await write(ann, lab, 'six');
  await eventually(() => expect(texts(cal, lab)).toContain('six'));
  expect(texts(cal, lab)).toEqual(['six']);
});

test('a lost group message that is sent again and the next message can arrive together without delaying each other', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroup(ann, 'Lab', [bob]);
  await eventually(() => expect(bob.thread(lab)).toHaveLength(1));
  const { id } = ann.thread(lab)[0]!;
  await write(ann, lab, 'one');
  await eventually(() => expect(texts(bob, lab)).toEqual(['one']));
  bob.store.set('conversations', (all) => ({ ...all, [lab]: [] }));

  const held: InboundDelivery[] = [];
  bob.services.session!.gateway.onIncomingMessage(async (delivery) => void held.push(delivery));
  const hasCome = (type: string) => eventually(() => expect(held.map(({ envelope }) => envelope.type)).toContain(type));
  await bob.services.sendControl(
    ann.did,
    encodeReceiptControl(id, lab, { missing: [[0, ann.thread(lab).at(-1)!.id]] }),
  );
  await hasCome('MESSAGE');
  await write(ann, lab, 'two');
  await hasCome('GROUP_FANOUT');
  await Promise.all(held.map(bob.services.inboundDispatcher));
  await eventually(() => expect(texts(bob, lab)).toEqual(['one', 'two']));
});

test("a group message is sent again unchanged if the gateway's answer was lost, and newly encrypted if a member left meanwhile", async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await write(ann, lab, 'one');
  const { gateway } = ann.services.session!;
  const { sendFanoutAndWait } = gateway;
  const sent: { id: unknown; takenAt: Accepted }[] = [];
  gateway.sendFanoutAndWait = async (recipients, envelope) => {
    const takenAt = await sendFanoutAndWait.call(gateway, recipients, envelope);
    sent.push({ id: envelope.id, takenAt });
    // Each message is sent twice, because the gateway's first answer is lost.
    return sent.length % 2 ? false : takenAt;
  };
  expect(await write(ann, lab, 'two')).toBe('parked');
  await ann.services.messageOutbox.resetAttempts();
  await ann.services.messageOutbox.flush();
  expect(sent[1]).toEqual(sent[0]);

  // Cal is removed before the message is sent again. He could decrypt the earlier envelope, so the message has to be encrypted again.
  expect(await write(ann, lab, 'three')).toBe('parked');
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await ann.services.messageOutbox.resetAttempts();
  await ann.services.messageOutbox.flush();
  expect(sent[3]!.id).not.toBe(sent[2]!.id);
  await eventually(() => expect(texts(bob, lab)).toEqual(['one', 'two', 'three']));
});

test('after a restart, a group that was not saved in the contact list is back there, but deleted chats stay deleted', async () => {
  const [ann, bob, eve, cal] = await people.friends('Ann', 'Bob', 'Eve', 'Cal');
  const isEve = ({ did }: { did: string }) => did === eve.did;
  cal.store.set('contacts', (all) => all.filter((contact) => !isEve(contact)));
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  const archived = await createGroup(ann, 'Archived', [cal]);
  const deleted = await createGroup(ann, 'Deleted', [cal]);
  const unwanted = await createGroup(eve, 'Win a prize', [cal]);
  const rowOf = (user: typeof cal, id: string) => user.store.get().contacts.find(({ did }) => did === id);
  for (const id of [lab, archived, deleted, unwanted]) await eventually(() => expect(rowOf(cal, id)).toBeDefined());
  expect(rowOf(cal, unwanted)?.unconfirmed).toBe(true);
  await ann.services.peerSignals.sendExpireSetting(lab, 3_600);
  await eventually(() => expect(groupOf(cal, lab)?.timer?.seconds).toBe(3_600));
  cal.services.conversationActions.toggleArchiveContact(archived);
  await cal.services.stateSaver.save();
  for (const id of [deleted, unwanted]) await cal.services.conversationActions.purgePeerLocal(id, true);
  await cal.services.stateSaver.save();
  const { disk } = cal;
  cal.close();
  await disk.app.update(CONTACTS_KEY, (stored) => (stored as Contact[]).filter(({ did }) => did !== lab));

  const again = await people.start('Cal', { disk });
  await again.connect();
  await eventually(() => expect(rowOf(again, lab)).toMatchObject({ name: 'Lab', expireAfterSec: 3_600 }));
  expect(rowOf(again, archived)?.archived).toBe(true);
  for (const id of [deleted, unwanted]) {
    expect(groupOf(again, id)?.members).toContain(cal.did);
    expect(rowOf(again, id)).toBe(undefined);
  }
});

test('each stranger can add the user to at most twenty groups in which the user has not written', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const eve = await people.start('Eve');
  await eve.connect();
  const groups: GroupId[] = [];
  for (let i = 0; i < 22; i++) groups.push(await createGroup(eve, `Win a prize ${i}`, [bob]));
  await eventually(() => expect(eve.services.groupLogs.seqOf(groups.at(-1)!)).toBeGreaterThan(0));
  for (const id of groups) await write(eve, id, 'come in');
  await eventually(() => expect(bob.store.get().groups).toHaveLength(20));
  const lab = await createGroup(ann, 'Lab', [bob]);
  await write(ann, lab, 'hello');
  await eventually(() => expect(texts(bob, lab)).toEqual(['hello']));
  expect(bob.store.get().groups).toHaveLength(21);

  // Eve can add Bob to at most twenty groups in which he has not written. Once he has written in one of them, she can add him to another.
  const { id } = bob.store.get().groups.find(({ standing }) => standing)!;
  await write(bob, id, 'who are you?');
  const next = await createGroup(eve, 'Another', [bob]);
  await eventually(() => expect(groupOf(bob, next)).toBeDefined());
});

test('a group message that its writer unsends while the connection is dead reaches nobody, even three minutes later', async () => {
  const line = await createBreakableConnection(people.gateway().port);
  onTestFinished(line.close);
  let pastMs = 0;
  const now = () => Date.now() + pastMs;
  const [ann, bob] = [
    await people.start('Ann', { origin: `http://127.0.0.1:${line.port}`, now }),
    await people.start('Bob', { now }),
  ];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  for (const user of [ann, bob]) await user.connect();
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  line.cut();
  void write(ann, lab, 'a secret');
  await eventually(async () => {
    const waiting = await ann.disk.app.get(MESSAGE_OUTBOX_KEY);
    expect(Object.values(waiting as object)).toMatchObject([{ state: { name: 'sealed' } }]);
  });
  goOffline(ann);
  const text = ann.thread(lab).at(-1)!;
  await createMessageActions({ ...ann, now }).sendRecall(lab, text);
  pastMs = 180_000;
  people.gateway().advance(pastMs);
  line.mend();
  goOnline(ann);
  await eventually(async () => expect(await ann.services.messageOutbox.getPendingCount()).toBe(0));
  await write(ann, lab, 'later');
  await eventually(() => expect(texts(bob, lab)).toEqual(['later']));
  expect(ann.thread(lab).find(({ id }) => id === text.id)?.recalled).toBe(true);
});

test('the timer for disappearing messages of a group survives the deletion of the chat, and new members get it', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  const timerOf = (user: typeof ann) => user.store.get().contacts.find(({ did }) => did === lab)?.expireAfterSec;
  await ann.services.peerSignals.sendExpireSetting(lab, 3_600);
  for (const member of [bob, cal]) await eventually(() => expect(timerOf(member), member.name).toBe(3_600));

  await bob.services.conversationActions.purgePeerLocal(lab, true);
  await ann.services.peerSignals.sendExpireSetting(lab, 300);
  await write(cal, lab, 'Are you there?');
  await eventually(() => expect(timerOf(bob)).toBe(300));

  // Bob and Cal are plain members. They can add people, but cannot choose the timer for disappearing messages.
  goOffline(ann);
  await bob.services.groupActions.handleAddMembers(lab, [dan.did]);
  await eventually(() => expect(timerOf(dan)).toBe(300));
  await cal.services.peerSignals.sendExpireSetting(lab, 30);
  await write(cal, lab, 'Not for me to say');
  await eventually(() => expect(texts(dan, lab)).toContain('Not for me to say'));
  for (const member of [bob, dan]) expect(timerOf(member), member.name).toBe(300);

  // Cal, a plain member, tells a new member that messages in this group disappear after 30 seconds, which is not true. The new member's app
  // believes this only until the owner is online again.
  const open = await createGroup(bob, 'Open', [cal]);
  await eventually(() => expect(cal.services.groupLogs.logged(open)?.members).toHaveLength(2));
  const openTimer = () => dan.store.get().contacts.find(({ did }) => did === open)?.expireAfterSec;
  await cal.services.groupLogs.learn(open, { timer: { seconds: 30, setAt: Date.now() } });
  goOffline(bob);
  await cal.services.groupActions.handleAddMembers(open, [dan.did]);
  await eventually(() => expect(openTimer()).toBe(30));
  goOnline(bob);
  await eventually(() => expect(openTimer() ?? 0).toBe(0));
});
