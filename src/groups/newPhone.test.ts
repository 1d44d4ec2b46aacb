/**
 * A new phone can read what was written in a busy group while the user had no phone, even messages that are older than the keys that the
 * phone gets.
 */
import { expect, test, vi } from 'vitest';
import { watchedKv } from '../device/testing/watchedKv';
import type { GroupId } from '../foundation/records';
import { person } from '../messaging/testing/fixtures';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { skRequestPayload } from '../protocol/groups/groupPayloads';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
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

const numbered = (name: string, count: number) => Array.from({ length: count }, (_, i) => `${name} ${i}`);
const writeAll = (user: TestUser, groupId: GroupId, bodies: readonly string[]) =>
  Promise.all(bodies.map((body) => write(user, groupId, body)));
const rowOf = (user: TestUser, groupId: GroupId, body: string) =>
  user.thread(groupId).find(({ text }) => decodeEnvelope(text).body === body)!;

/**
 * The user loses their phone. Returns a function that signs the user in on a new phone, with the contacts of the account and, if
 * `withChats` is set, its chats.
 */
async function loses(user: TestUser, { withChats = false } = {}) {
  await user.services.stateSaver.save();
  const { contacts, conversations } = user.store.get();
  const seedHex = await user.services.session!.crypto.exportPrivateKey();
  user.close();
  return async (prepare: (phone: TestUser) => unknown = () => {}) => {
    const phone = await people.start(user.name, { seedHex, contacts });
    prepare(phone);
    if (withChats) phone.store.set('conversations', conversations);
    await phone.connect();
    await phone.touch();
    return phone;
  };
}

/**
 * From now on, records the answers to this user's requests for missing messages. The returned function lists them. Answers with keys are
 * left out, because they may arrive at any time.
 */
function hearAnswers({ services }: TestUser): () => string[] {
  const heard = vi.spyOn(services.groupKeys, 'takePayload');
  return () => heard.mock.calls.flatMap(([text]) => (text.includes('"group_missed"') ? text : []));
}

/** Waits until the check succeeds, while the user keeps touching the screen, so that their device counts as in use. */
const looksUntil = (user: TestUser, check: () => unknown) =>
  eventually(() => {
    user.services.otherDevice.touched();
    return check();
  });

test('a new phone shows each message of a group member once and in order, except those that this member has unsent or deleted', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Family', [bob, cal]);
  const signIn = await loses(ann);
  // Bob writes more messages than a key can decrypt, and more than may wait for their key at the same time.
  const written = numbered('bob', 430);
  await writeAll(bob, lab, written);
  await eventually(() => expect(texts(cal, lab)).toEqual(written));
  await write(cal, lab, 'cal');
  await createMessageActions({ ...bob, now: Date.now }).sendRecall(lab, rowOf(bob, lab, 'bob 5'));
  await bob.services.stateSaver.deleteMessages(lab, [rowOf(bob, lab, 'bob 7').id]);

  const phone = await signIn();
  const isNotice = (text: string) => text.startsWith('🔒');
  await looksUntil(phone, () => {
    const shown = texts(phone, lab);
    expect(shown.filter((text) => !isNotice(text))).toEqual(
      [...written, 'cal'].filter((text) => !['bob 5', 'bob 7'].includes(text)),
    );
    expect(shown.filter(isNotice)).toHaveLength(1);
  });
});

test('reactions to old group messages arrive on a new phone together with the messages', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Family', [bob, cal]);
  const signIn = await loses(ann);
  const pairs = [
    [bob, cal],
    [cal, bob],
  ] as const;
  for (const [writer, other] of pairs) {
    await write(writer, lab, `${writer.name} first`);
    await eventually(() => expect(texts(other, lab)).toContain(`${writer.name} first`));
  }
  for (const [writer, other] of pairs)
    await createMessageActions({ ...writer, now: Date.now }).sendReaction(
      lab,
      rowOf(writer, lab, `${other.name} first`).id,
      '🎉',
    );
  for (const [writer] of pairs) await writeAll(writer, lab, numbered(writer.name, 205));

  const phone = await signIn();
  await looksUntil(phone, () => {
    expect(texts(phone, lab)).toHaveLength(412);
    for (const [writer, other] of pairs)
      expect(rowOf(phone, lab, `${writer.name} first`).reactions).toEqual([{ emoji: '🎉', dids: [other.did] }]);
  });
});

test('old group messages arrive on a new phone once the member who wrote them is online again, even if the phone restarts meanwhile', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Family', [bob, cal]);
  const signIn = await loses(ann);
  const written = numbered('bob', 230);
  await writeAll(bob, lab, written);
  goOffline(bob);

  let phone = await signIn();
  const waiting = () => phone.thread(lab).filter(({ canSyncGroup }) => canSyncGroup).length;
  await looksUntil(phone, () => expect(waiting()).toBe(written.length));
  await phone.services.groupKeys.handleSyncGroupKey(lab);
  expect(phone.toasts.at(-1)).toBe('这些群消息仍无法解密，请等其他成员上线后再试');
  // Bob is online just long enough to send his key.
  goOnline(bob);
  await looksUntil(phone, () => expect(texts(phone, lab)).toContain('bob 199'));
  goOffline(bob);
  await phone.services.stateSaver.save();
  phone.close();
  phone = await people.start('Ann', { disk: phone.disk });
  await phone.connect();
  // The gateway is not told which messages were stored, so it delivers all of them again after the next start of the app.
  vi.spyOn(phone.services.session!.gateway, 'confirmSaved').mockImplementation(() => {});
  goOnline(bob);
  await looksUntil(phone, () => expect(texts(phone, lab)).toEqual(written));
  await phone.services.stateSaver.save();
  phone.close();
  phone = await people.start('Ann', { disk: phone.disk });
  await write(cal, lab, 'later');
  await phone.connect();
  await looksUntil(phone, () => expect(texts(phone, lab)).toContain('later'));
  expect(texts(phone, lab)).toEqual([...written, 'later']);
});

test('a new group member gets no messages from before they joined, even if their app asks for them', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await writeAll(ann, lab, ['secret one', 'secret two']);
  await ann.services.groupActions.handleAddMembers(lab, [cal.did]);
  await seesGroup(cal, lab, { members: didsOf(ann, bob, cal) });
  await write(ann, lab, 'hello Cal');
  await eventually(() => expect(texts(cal, lab)).toEqual(['hello Cal']));

  const taken = ann.thread(lab).flatMap(({ isSystem, takenAt }) => (isSystem ? [] : (takenAt ?? [])));
  expect(taken).toHaveLength(3);
  const heard = hearAnswers(cal);
  for (const asker of [cal, bob]) await asker.services.groupKeys.tell(ann.did, skRequestPayload(lab, { taken }));
  await eventually(() =>
    expect(heard()).toEqual([expect.stringContaining('hello Cal'), expect.stringContaining('gone')]),
  );
  expect(heard().join()).not.toContain('secret');
});

test("a new phone can read messages whose key was lost with the writer's old phone", async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await write(ann, lab, 'before Cal');
  await eventually(() => expect(texts(bob, lab)).toEqual(['before Cal']));
  const bobSignsIn = await loses(bob);
  await ann.services.groupActions.handleAddMembers(lab, [cal.did]);
  await seesGroup(cal, lab, { members: didsOf(ann, bob, cal) });
  await writeAll(ann, lab, ['one', 'two', 'unsent']);
  await eventually(() => expect(texts(cal, lab)).toHaveLength(3));
  await createMessageActions({ ...ann, now: Date.now }).sendRecall(lab, rowOf(ann, lab, 'unsent'));
  await eventually(() => expect(ann.thread(lab).filter(({ takenAt }) => takenAt)).toHaveLength(4));

  const annsPhone = await (await loses(ann, { withChats: true }))();
  const bobsPhone = await bobSignsIn();
  await looksUntil(bobsPhone, () => {
    annsPhone.services.otherDevice.touched();
    expect(texts(bobsPhone, lab)).toEqual(['one', 'two']);
  });

  // Ann's new phone also knows that Cal was not a member yet when the first message was written, and does not send it to him.
  const { takenAt } = rowOf(annsPhone, lab, 'before Cal');
  const heard = hearAnswers(cal);
  await cal.services.groupKeys.tell(ann.did, skRequestPayload(lab, { taken: [takenAt!] }));
  await eventually(() => expect(heard()).toEqual([expect.stringContaining('gone')]));
});

test('group messages that a phone could not read before it was lost are readable on the next phone, with their edits', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const signIn = await loses(ann);
  await writeAll(bob, lab, ['one', 'two']);
  const { sendEdit } = createMessageActions({ ...bob, now: Date.now });
  await sendEdit(lab, rowOf(bob, lab, 'two').id, 'two!');
  await eventually(() => expect(bob.thread(lab).every(({ isChangeWaiting }) => !isChangeWaiting)).toBe(true));
  goOffline(bob);

  // Messages arrive before the new phone has noticed that the account had another phone.
  const phone = await signIn(({ services }) => vi.spyOn(services.otherDevice, 'isKnown').mockReturnValue(false));
  await looksUntil(phone, () => expect(phone.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toHaveLength(2));
  // Wait until the app has told the gateway which messages it has stored.
  await new Promise((done) => setTimeout(done, 300));
  const next = await (await loses(phone))();
  goOnline(bob);
  await looksUntil(next, () => expect(texts(next, lab)).toEqual(['one', 'two!']));
});

test('group messages wait at the gateway while a phone is too full to store the group', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Family', [bob]);
  const seedHex = await ann.services.session!.crypto.exportPrivateKey();
  ann.close();
  await write(bob, lab, 'hello');

  const disk = createTestDisk();
  let refused = 0;
  let isFull = true;
  const app = watchedKv(disk.app, async (put) => {
    if (!isFull) return put();
    refused++;
    throw new DOMException('Full', 'QuotaExceededError');
  });
  const phone = await people.start('Ann', { seedHex, contacts: [person(bob.did, 'Bob')], disk: { ...disk, app } });
  await phone.connect();
  await eventually(() => expect(refused).toBeGreaterThan(0));
  isFull = false;
  // Log in again, because the gateway then delivers everything again that was not confirmed.
  goOffline(phone);
  goOnline(phone);
  await looksUntil(phone, () => expect(texts(phone, lab)).toEqual(['hello']));
});

test('members can read what a user writes to a group on a new phone, even if the message’s key is lost and the phone cannot read their first request for it', async () => {
  const [ann, bob, dan] = await people.friends('Ann', 'Bob', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Family', [bob, dan]);
  await write(ann, lab, 'hello');
  await write(dan, lab, 'hi');
  for (const one of [ann, dan]) await eventually(() => expect(texts(one, lab)).toEqual(['hello', 'hi']));
  goOffline(ann);
  const phone = await (await loses(dan))();
  await seesGroup(phone, lab, { members: didsOf(ann, bob, dan) });
  await write(phone, lab, 'from my new phone');
  await eventually(() => expect(texts(bob, lab)).toContain('from my new phone'));

  const { gateway } = ann.services.session!;
  gateway.onIncomingMessage(async (delivery) => {
    if (delivery.envelope.type === 'GROUP_FANOUT') await ann.services.inboundDispatcher(delivery);
  });
  goOnline(ann);
  await eventually(() => expect(ann.thread(lab).some(({ canSyncGroup }) => canSyncGroup)).toBe(true));
  gateway.onIncomingMessage(ann.services.inboundDispatcher);
  await eventually(() => expect(texts(ann, lab)).toContain('from my new phone'));
});

test('a request to join a group is sent again if the owner cannot read it on a new phone', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await write(eve, ann.did, 'May I come?');
  await write(ann, eve.did, 'Sure');
  await eventually(() => expect(texts(eve, ann.did)).toHaveLength(2));
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  // Bob goes offline, because his app could let Eve in before Ann's does.
  goOffline(bob);
  const signIn = await loses(ann);
  const { services } = eve;
  await services.groupActions.joinGroupFromUrlOrInput(link);
  const isSent = vi.spyOn(services.session!.gateway, 'sendEnvelopeAndWait').mock;
  await eventually(() => expect(isSent.settledResults.some(({ type }) => type === 'fulfilled')).toBe(true));
  const phone = await signIn();
  await looksUntil(phone, () => expect(groupOf(eve, lab)?.members).toHaveLength(3));
});
