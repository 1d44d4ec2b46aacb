import { expect, test } from 'vitest';
import { translate } from '../foundation/translate';
import { readOnlyReasonOf } from '../messaging/conversationKind';
import type { TestUser } from '../messaging/testing/testUser';
import { systemMessageText } from '../messaging/wording/systemMessageText';
import { MAX_GROUP_MEMBERS } from '../protocol/groups/roles';
import {
  createGroupSeenByAll,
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

const people = peopleInGroups();

const linkOf = (user: TestUser, lab: string) => user.services.groupActions.inviteUrl(groupOf(user, lab)!);
const closure = ({ store }: TestUser, lab: string) => {
  const contact = store.get().contacts.find(({ did }) => did === lab);
  return contact && readOnlyReasonOf(store.get(), contact);
};

test('a person who opens the invite link of a full group is told so, and can join once there is room', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const others = Array.from({ length: MAX_GROUP_MEMBERS - 2 }, (_, i) => `did:quor:${String(i).padStart(32, '0')}`);
  await ann.services.groupLogs.change(lab, { kind: 'add', dids: others, names: [] });
  await eventually(() => expect(groupOf(bob, lab)?.members).toHaveLength(MAX_GROUP_MEMBERS));
  const { joinGroupFromUrlOrInput } = eve.services.groupActions;
  // The gateway's answer to Eve's first request to join arrives late.
  const { gateway } = eve.services.session!;
  const deliver = gateway.sendEnvelopeAndWait.bind(gateway);
  let confirm = () => {};
  const isConfirmed = new Promise<void>((resolve) => {
    confirm = resolve;
  });
  gateway.sendEnvelopeAndWait = async (envelope) => deliver(envelope).finally(() => isConfirmed);
  await joinGroupFromUrlOrInput(linkOf(ann, lab)!);
  await eventually(() => expect(closure(eve, lab)).toBe('full'));
  expect(await write(eve, lab, 'Let me in')).toBe('refused');

  await bob.services.groupLogs.change(lab, { kind: 'leave' });
  await eventually(() => expect(groupOf(ann, lab)?.members).toHaveLength(MAX_GROUP_MEMBERS - 1));
  await joinGroupFromUrlOrInput(linkOf(ann, lab)!);
  confirm();
  await eventually(() => expect(groupOf(eve, lab)?.members).toHaveLength(MAX_GROUP_MEMBERS));
  expect(closure(eve, lab)).toBe(null);
});

test('if the member who lets a person in is removed at that moment, the person is told so and can join again by a new link', async () => {
  const [ann, bob, cal, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Eve');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  await eventually(() => expect(linkOf(bob, lab)).toBeTruthy());
  const former = linkOf(bob, lab)!;
  // Ann removes Bob, but her connection breaks before the gateway has the removal.
  const { gateway } = ann.services.session!;
  const submit = gateway.submitGroupCommit;
  const isSent = new Promise<void>((done) => {
    gateway.submitGroupCommit = () => {
      done();
      return true;
    };
  });
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  await isSent;
  goOffline(ann);
  gateway.submitGroupCommit = submit;
  await bob.services.groupLogs.change(lab, { kind: 'add', dids: [eve.did], names: ['Eve'], byLink: true });
  await eve.services.groupActions.joinGroupFromUrlOrInput(former);
  await seesGroup(eve, lab, { members: didsOf(ann, bob, cal, eve) });
  goOnline(ann);
  await eventually(() => expect(closure(eve, lab)).toBe('removed'));
  const reader = { isGroup: true, contacts: eve.store.get().contacts, me: eve.store.get().myIdentity };
  expect(eve.thread(lab).map((row) => systemMessageText(row, reader))).toContain(
    translate('groupSys.kickYou', { by: 'Ann' }),
  );

  await eventually(() => expect(linkOf(ann, lab)).not.toBe(former));
  await eve.services.groupActions.joinGroupFromUrlOrInput(linkOf(ann, lab)!);
  for (const one of [ann, cal, eve]) await seesGroup(one, lab, { members: didsOf(ann, cal, eve) });
  expect(closure(eve, lab)).toBe(null);
});

test('a person who joins a group while a message is being sent does not get that message, but all later ones', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const { crypto, gateway } = ann.services.session!;
  // Ann's message reaches the gateway before her commit that makes Eve a member, so Eve must not get this message.
  const submit = gateway.submitGroupCommit.bind(gateway);
  let letIn = () => {};
  gateway.submitGroupCommit = (...commit) => {
    letIn = () => submit(...commit);
    return true;
  };
  const encrypt = crypto.groupEncrypt.bind(crypto);
  crypto.groupEncrypt = async (...text) => {
    crypto.groupEncrypt = encrypt;
    await eve.services.groupActions.joinGroupFromUrlOrInput(linkOf(ann, lab)!);
    await eventually(() => expect(groupOf(ann, lab)?.members).toContain(eve.did));
    return encrypt(...text);
  };
  const sentTo = () =>
    people
      .gateway()
      .frames.filter(({ action }) => action === 'RelayFanout')
      .at(-1)?.data.recipients;
  await write(ann, lab, 'before');
  await eventually(() => expect(texts(bob, lab)).toEqual(['before']));
  expect(sentTo()).toEqual([bob.did]);
  letIn();
  await write(ann, lab, 'after');
  await eventually(() => expect(texts(eve, lab)).toEqual(['after']));
  expect(eve.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toEqual([]);
});
