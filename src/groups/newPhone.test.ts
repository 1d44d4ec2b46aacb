/** A new phone reads what a busy group wrote while its owner had none, also what is older than the keys that it is handed. */
import { expect, test, vi } from 'vitest';
import { watchedKv } from '../device/testing/watchedKv';
import type { GroupId } from '../foundation/records';
import { person } from '../messaging/testing/fixtures';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { skRequestPayload } from '../protocol/groups/groupPayloads';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import {
  didsOf,
  eventually,
  foundAndSeen,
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

/** The old phone is lost. What others need to let the new one in is what any account brings along, perhaps with the chats. */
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

/** What others answer when they are asked for texts from now on. Keys may come in between. */
function hearAnswers({ services }: TestUser): () => string[] {
  const heard = vi.spyOn(services.groupKeys, 'takePayload');
  return () => heard.mock.calls.flatMap(([text]) => (text.includes('"group_missed"') ? text : []));
}

/** They look at the group, and touch the screen now and then. */
const looksUntil = (user: TestUser, check: () => unknown) =>
  eventually(() => {
    user.services.otherDevice.touched();
    return check();
  });

test('all that one member wrote stands there once and in order, but for what they took back or have no more', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Family', [bob, cal]);
  const signIn = await loses(ann);
  // More than a key reaches back, and than may wait for it at once.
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

test('reactions come with the old texts, though the keys open neither', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Family', [bob, cal]);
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

test('what a member wrote who is away comes once they are back, also after a new start', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Family', [bob, cal]);
  const signIn = await loses(ann);
  const written = numbered('bob', 230);
  await writeAll(bob, lab, written);
  goOffline(bob);

  let phone = await signIn();
  const waiting = () => phone.thread(lab).filter(({ canSyncGroup }) => canSyncGroup).length;
  await looksUntil(phone, () => expect(waiting()).toBe(written.length));
  await phone.services.groupKeys.handleSyncGroupKey(lab);
  expect(phone.toasts.at(-1)).toBe('这些群消息仍无法解密，请等其他成员上线后再试');
  // Long enough for Bob to hand over the key, and no longer.
  goOnline(bob);
  await looksUntil(phone, () => expect(texts(phone, lab)).toContain('bob 199'));
  goOffline(bob);
  await phone.services.stateSaver.save();
  phone.close();
  phone = await people.start('Ann', { disk: phone.disk });
  await phone.connect();
  // The gateway does not hear what was read, and brings all of it to the next page as well.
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

test('a member who came later gets nothing older, whatever they ask for', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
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

test('a new phone reads what was encrypted with a key that its writer has lost with their own phone since', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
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

  // Her new phone knows as well who was there when.
  const { takenAt } = rowOf(annsPhone, lab, 'before Cal');
  const heard = hearAnswers(cal);
  await cal.services.groupKeys.tell(ann.did, skRequestPayload(lab, { taken: [takenAt!] }));
  await eventually(() => expect(heard()).toEqual([expect.stringContaining('gone')]));
});

test('what a phone could not read before it was lost as well is there for the next one, with its edits', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  const signIn = await loses(ann);
  await writeAll(bob, lab, ['one', 'two']);
  const { sendEdit } = createMessageActions({ ...bob, now: Date.now });
  await sendEdit(lab, rowOf(bob, lab, 'two').id, 'two!');
  await eventually(() => expect(bob.thread(lab).every(({ isChangeWaiting }) => !isChangeWaiting)).toBe(true));
  goOffline(bob);

  // Mail comes before it has found the keys of the former phone.
  const phone = await signIn(({ services }) => vi.spyOn(services.otherDevice, 'isKnown').mockReturnValue(false));
  await looksUntil(phone, () => expect(phone.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toHaveLength(2));
  // Long enough to tell the gateway what need not come again.
  await new Promise((done) => setTimeout(done, 300));
  const next = await (await loses(phone))();
  goOnline(bob);
  await looksUntil(next, () => expect(texts(next, lab)).toEqual(['one', 'two!']));
});

test('what was written to a group waits until a full phone has room for the group', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await foundAndSeen(ann, 'Family', [bob]);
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
  // With a new login everything comes once more.
  goOffline(phone);
  goOnline(phone);
  await looksUntil(phone, () => expect(texts(phone, lab)).toEqual(['hello']));
});

test('a text from a new phone can be read though the gateway has lost its key, and the question for that is unreadable', async () => {
  const [ann, bob, dan] = await people.friends('Ann', 'Bob', 'Dan');
  const lab = await foundAndSeen(ann, 'Family', [bob, dan]);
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

test('a request to join that the owner cannot read on a new phone is sent again', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  await write(eve, ann.did, 'May I come?');
  await write(ann, eve.did, 'Sure');
  await eventually(() => expect(texts(eve, ann.did)).toHaveLength(2));
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  // He could let her in as well.
  goOffline(bob);
  const signIn = await loses(ann);
  const { services } = eve;
  await services.groupActions.joinGroupFromUrlOrInput(link);
  const isSent = vi.spyOn(services.session!.gateway, 'deliverEnvelope').mock;
  await eventually(() => expect(isSent.settledResults.some(({ type }) => type === 'fulfilled')).toBe(true));
  const phone = await signIn();
  await looksUntil(phone, () => expect(groupOf(eve, lab)?.members).toHaveLength(3));
});
