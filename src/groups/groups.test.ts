/** What people who share a group can rely on, whoever is away and whoever changes what. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { translate } from '../foundation/translate';
import { countUnread } from '../messaging/conversations';
import {
  didsOf,
  eventually,
  found,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  viewOf,
  write,
} from './testing/people';

const people = peopleInGroups();

test('a new group has its text at once, and the gateway learns nothing of it', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const { frames, settings } = people.gateway();
  const before = frames.length;
  const lab = await found(ann, 'Lab', [bob, cal]);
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

test('who was away and who was there see the same group, also when two change it in the same second', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await found(ann, 'Lab', [bob, cal, dan]);
  for (const member of [bob, cal, dan]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal, dan) });
  goOffline(dan);

  const act = (user: typeof ann) => user.services.groupActions;
  await act(ann).handleSetGroupAdmins(lab, [bob.did]);
  await seesGroup(bob, lab, { admins: [bob.did] });
  await act(bob).handleRenameGroup(lab, 'Mosses');
  // Whoever is removed first changes nothing any more.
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

test('a link lets somebody in whom all can read, until it is revoked', async () => {
  const [ann, bob, cal, dan, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Dan', 'Eve');
  const lab = await found(ann, 'Lab', [bob, cal]);
  const link = () => ann.services.groupActions.inviteUrl(groupOf(ann, lab)!);
  const shown = link()!;
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  // Every member may share it.
  await eventually(() => expect(bob.services.groupActions.inviteUrl(groupOf(bob, lab)!)).toBe(shown));

  expect(await dan.services.groupActions.joinGroupFromUrlOrInput(shown)).toBe(true);
  await seesGroup(dan, lab, { members: didsOf(ann, bob, cal, dan) });
  await eventually(() => expect(groupOf(dan, lab)?.standing).toBeUndefined());
  await write(dan, lab, 'Hello from Dan');
  for (const member of [ann, bob, cal])
    await eventually(() => expect(texts(member, lab), member.name).toContain('Hello from Dan'));
  await write(bob, lab, 'Welcome');
  await eventually(() => expect(texts(dan, lab)).toContain('Welcome'));

  await ann.services.groupActions.handleRevokeGroupInviteLink(lab);
  expect(link()).toBe(null);
  await eve.services.groupActions.joinGroupFromUrlOrInput(shown);
  const before = people.gateway().frames.length;
  expect(await write(eve, lab, 'Let me in')).toBe('refused');
  expect(eve.toasts).toContain(translate('sendErr.notLetIn'));
  await write(ann, lab, 'Only us');
  await eventually(() => expect(texts(cal, lab)).toContain('Only us'));
  expect(texts(eve, lab)).toEqual([]);
  expect(groupOf(ann, lab)?.members).not.toContain(eve.did);
  const byEve = people.gateway().frames.slice(before);
  expect(byEve.filter(({ did, action }) => did === eve.did && action === 'RelayFanout')).toEqual([]);
});

test('a deleted chat comes back with its rights, and a new device finds the group', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await found(ann, 'Lab', [bob, cal, dan]);
  for (const member of [bob, cal, dan]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal, dan) });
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

test('who was removed comes in by no link, on no device, and is told so', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await found(ann, 'Lab', [bob, cal]);
  for (const member of [bob, cal]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal) });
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

test('a group takes in two hundred people, the user included', async () => {
  const [ann] = await people.friends('Ann');
  const dids = Array.from({ length: 200 }, (_, i) => `did:quor:${(i + 1).toString(16).padStart(32, '0')}`);
  const create = (members: string[]) => ann.services.groupActions.handleCreateGroup('Everybody', members);
  await expect(create(dids)).rejects.toThrow('200');
  await create(dids.slice(1));
  expect(ann.store.get().groups.map(({ members }) => members.length)).toEqual([200]);
});

test('the timer of a group outlives its deleted chat, and whoever is new keeps it, too', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await found(ann, 'Lab', [bob, cal]);
  for (const member of [bob, cal]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal) });
  const timerOf = (user: typeof ann) => user.store.get().contacts.find(({ did }) => did === lab)?.expireAfterSec;
  await ann.services.peerSignals.sendExpireSetting(lab, 3_600);
  for (const member of [bob, cal]) await eventually(() => expect(timerOf(member), member.name).toBe(3_600));

  await bob.services.conversationActions.purgePeerLocal(lab, true);
  await ann.services.peerSignals.sendExpireSetting(lab, 300);
  await write(cal, lab, 'Are you there?');
  await eventually(() => expect(timerOf(bob)).toBe(300));

  // Plain members let people in as well, and choose nothing.
  goOffline(ann);
  await bob.services.groupActions.handleAddMembers(lab, [dan.did]);
  await eventually(() => expect(timerOf(dan)).toBe(300));
  await cal.services.peerSignals.sendExpireSetting(lab, 30);
  await write(cal, lab, 'Not for me to say');
  await eventually(() => expect(texts(dan, lab)).toContain('Not for me to say'));
  for (const member of [bob, dan]) expect(timerOf(member), member.name).toBe(300);
});
