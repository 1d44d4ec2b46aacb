/** Who can read what in a group, even if the gateway, a member or an old copy of a device misbehaves. */
import { expect, test, vi } from 'vitest';
import type { GroupCiphertext } from '../crypto/actions';
import type { Kv } from '../device/kv';
import { createMemoryKv } from '../device/testing/memoryKv';
import { toHex, utf8 } from '../foundation/bytes';
import type { GroupId } from '../foundation/records';
import { translate } from '../foundation/translate';
import type { GroupCommit, InboundDelivery } from '../gateway/wire';
import { countUnread } from '../messaging/conversations';
import type { TestDisk, TestUser } from '../messaging/testing/testUser';
import { encodeReactionControl } from '../protocol/controlMessage';
import type { GroupChange } from '../protocol/groups/groupChange';
import { encodeCommit } from '../protocol/groups/groupCommit';
import { joinPayload } from '../protocol/groups/groupPayloads';
import { createMessageActions } from '../thread/row/messageActions';
import {
  createGroup,
  createGroupSeenByAll,
  didsOf,
  eventually,
  goOffline,
  goOnline,
  peopleInGroups,
  seesGroup,
  texts,
  viewOf,
  write,
} from './testing/people';

const people = peopleInGroups();

const framesOf = (user: TestUser, action: string) =>
  people.gateway().frames.filter((frame) => frame.did === user.did && frame.action === action);
/** The encrypted messages that this user has sent to groups, as the gateway saw them. */
const sentBy = (user: TestUser) =>
  framesOf(user, 'RelayFanout').map(({ data }) => (data.envelope as { sk: GroupCiphertext }).sk);
const reads = (member: TestUser, groupId: GroupId, text: string) =>
  eventually(() => expect(texts(member, groupId), member.name).toContain(text));
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

const copyOf = async <K extends string>(kv: Kv<K>): Promise<Kv<K>> =>
  createMemoryKv<K>(Object.fromEntries(await kv.getMany({ prefix: '' as K })) as Partial<Record<K, unknown>>);
const copyDisk = async ({ app, crypto, ...rest }: TestDisk): Promise<TestDisk> => ({
  ...rest,
  app: await copyOf(app),
  crypto: await copyOf(crypto),
});

test('a removed member is sent no more messages of the group and could not decrypt them', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  for (const [i, one] of [ann, bob, cal].entries()) {
    await seesGroup(one, lab, { members: didsOf(ann, bob, cal) });
    await write(one, lab, `before ${i}`);
  }
  for (const one of [ann, bob, cal]) for (const i of [0, 1, 2]) await reads(one, lab, `before ${i}`);

  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await write(ann, lab, 'Ann, after');
  await reads(bob, lab, 'Ann, after');
  await write(bob, lab, 'Bob, after');
  await reads(ann, lab, 'Bob, after');
  await seesGroup(cal, lab, { members: [], banned: [cal.did] });

  for (const writer of [ann, bob]) {
    const last = framesOf(writer, 'RelayFanout').at(-1)!.data as { recipients: string[] };
    expect(last.recipients).not.toContain(cal.did);
    await expect(cal.services.session!.crypto.groupDecrypt(sentBy(writer).at(-1)!)).rejects.toThrow('session not');
  }
  expect(texts(cal, lab)).toEqual(['before 0', 'before 1', 'before 2']);
});

test('neither the gateway nor a member without rights can add people to a group or change it', async () => {
  const [ann, bob, cal, dan, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Dan', 'Eve');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await ann.services.groupActions.handleAddMembers(lab, [dan.did]);
  const everybody = didsOf(ann, bob, cal, dan);
  for (const one of [ann, bob, cal, dan]) await seesGroup(one, lab, { members: everybody });
  const added = framesOf(ann, 'GroupCommit').at(-1)!.data.payload_hex as string;
  await dan.services.groupActions.leaveGroup(lab);
  for (const one of [ann, bob, cal]) await seesGroup(one, lab, { members: didsOf(ann, bob, cal) });
  const before = viewOf(ann, lab);

  // The gateway sends Bob a forged commit and repeats an old one. Neither may change the group that he sees.
  const forged = JSON.parse(Buffer.from(added, 'hex').toString());
  forged.change = { kind: 'add', dids: [eve.did], names: ['Eve'] };
  forged.proof.number += 100;
  const say = (to: TestUser, payload_hex: string) => {
    const seq = to.services.groupLogs.seqOf(lab) + 1;
    const commit: GroupCommit = { group_id: lab, seq, sender_did: ann.did, payload_hex };
    // biome-ignore lint/complexity/useLiteralKeys: simulates an incoming frame
    to.services.session!.gateway['callbacks'].onGroupCommit?.(commit);
    return eventually(() => expect(to.services.groupLogs.seqOf(lab)).toBe(seq));
  };
  for (const payload of [toHex(utf8(JSON.stringify(forged))), added]) await say(bob, payload);
  expect(viewOf(bob, lab)).toEqual(before);

  // Eve is no member and knows only the group's id. She asks to be let in with a guessed token.
  await eve.services.groupKeys.tell(ann.did, joinPayload(lab, eve.did, 'Eve', 'abcdef'));

  // Cal uses a modified app, which sends changes of the group that he has no right to make.
  const sentBefore = people.gateway().frames.length;
  const { crypto, gateway } = cal.services.session!;
  const strangers = Array.from({ length: 5_000 }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const changes: GroupChange[] = [
    { kind: 'add', dids: strangers, names: [] },
    { kind: 'kick', did: ann.did, name: 'Ann', link },
    { kind: 'rename', name: 'Mine' },
  ];
  const copy = { members: [cal.did], createdBy: cal.did, epoch: 1e300, bannedDids: [ann.did], groupName: 'Mine' };
  for (const [i, change] of changes.entries()) {
    const proof = { id: `evil ${i}`, number: 50 + i, identityKey: crypto.ed25519Hex };
    gateway.submitGroupCommit(
      lab,
      1e300,
      await encodeCommit({ ...copy, groupId: lab, change, proof }, crypto.signCommit),
    );
  }
  await write(ann, lab, 'All well?');
  for (const one of [bob, cal]) await reads(one, lab, 'All well?');
  await pause(500);
  for (const one of [ann, bob]) expect(viewOf(one, lab), one.name).toEqual(before);
  const byOthers = people
    .gateway()
    .frames.slice(sentBefore)
    .filter(({ did, action }) => did !== cal.did && did !== eve.did && action.startsWith('Relay'));
  expect(byOthers.length).toBeLessThanOrEqual(10);
  expect(byOthers.filter(({ data }) => JSON.stringify(data).includes(eve.did))).toEqual([]);

  const old = sentBy(ann).at(-1)!.chain_id;
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await write(ann, lab, 'Without Cal');
  await reads(bob, lab, 'Without Cal');
  expect(sentBy(ann).at(-1)!.chain_id).not.toBe(old);
});

test('messages from a device that was restored from an old copy become readable again after a few messages', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await write(ann, lab, 'first');
  for (const one of [bob, cal]) await reads(one, lab, 'first');
  await ann.services.stateSaver.save();
  await pause(500);
  const disk = await copyDisk(ann.disk);
  for (let i = 0; i < 10; i++) await write(ann, lab, `lost ${i}`);
  for (const one of [bob, cal]) await reads(one, lab, 'lost 9');
  ann.close();

  const back = await people.start('Ann', { disk });
  await back.connect();
  const letters = () => framesOf(back, 'Relay').length;
  const before = letters();
  for (let i = 0; i < 5; i++) {
    await write(back, lab, `new ${i}`);
    // Ann's restored device uses message numbers a second time, so the readers cannot decrypt its messages. Both ask for the key and get
    // the same key again, which does not help. When one of them asks once more, Ann's app creates a new key.
    if (i < 2) await eventually(() => expect(letters() - before).toBeGreaterThanOrEqual([2, 3][i]!));
  }
  for (const one of [bob, cal]) for (const i of [2, 3, 4]) await reads(one, lab, `new ${i}`);
});

test.each([
  ['its key', false],
  ['its key and the key of a reaction to it', true],
])('a group message that arrives before %s takes its place in the chat once it can be decrypted', async (_, isLate) => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal, dan]);
  // The gateway has no keys of Bob for a while, so nobody can encrypt anything for him.
  const [writer, reader] = [ann, cal].map(({ services }) => services.session!.crypto);
  const { encrypt } = writer!;
  const encryptOfReader = reader!.encrypt;
  const refuseBob =
    (as: typeof encrypt): typeof encrypt =>
    async (did, ...given) => {
      if (did === bob.did) throw new Error('PEER_NO_KEYS');
      return as(did, ...given);
    };
  writer!.encrypt = refuseBob(encrypt);
  if (isLate) reader!.encrypt = refuseBob(encryptOfReader);
  await ann.services.groupActions.handleKickMember(lab, dan.did, 'Dan');
  for (const body of ['one', 'two', 'three']) await write(ann, lab, body);
  await reads(cal, lab, 'three');
  const first = cal.thread(lab).find(({ text }) => text.includes('one'))!;
  await cal.services.messageOutbox.sendNew({
    id: Date.now(),
    conversationId: lab,
    isGroup: true,
    text: encodeReactionControl(first.claimedId ?? first.id, '👍'),
    notify: false,
  });
  const unreadable = () => bob.thread(lab).filter(({ canSyncGroup }) => canSyncGroup);
  await eventually(() => expect(unreadable()).toHaveLength(3));
  expect(countUnread(bob.thread(lab))).toBe(0);

  reader!.encrypt = encryptOfReader;
  if (isLate) {
    await cal.services.groupKeys.handleResendSenderKeys(lab);
    await pause(500);
  }
  writer!.encrypt = encrypt;
  await ann.services.groupKeys.handleResendSenderKeys(lab);
  await eventually(() => expect(texts(bob, lab)).toEqual(['one', 'two', 'three']));
  expect(unreadable()).toEqual([]);
  expect(countUnread(bob.thread(lab))).toBe(3);
  await eventually(() =>
    expect(bob.thread(lab).find(({ text }) => text.includes('one'))?.reactions).toEqual([
      { emoji: '👍', dids: [cal.did] },
    ]),
  );
});

test('a reaction that arrives before its message is shown as soon as the message arrives', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  for (const one of [ann, cal]) await write(one, lab, `from ${one.name}`);
  await eventually(() => expect(texts(bob, lab)).toHaveLength(2));
  // Right after a login, the app retries everything that waits. Wait until these retries are over, because the reaction must be shown
  // without them, too.
  await pause(2_000);
  // Bob's app fails to handle the message, for example because of a full disk, so the gateway delivers it again later.
  const held: InboundDelivery[] = [];
  const { gateway } = bob.services.session!;
  gateway.onIncomingMessage(async (delivery) => {
    if (delivery.envelope.type === 'GROUP_FANOUT' && !held.length) held.push(delivery);
    else await bob.services.inboundDispatcher(delivery);
  });
  await write(ann, lab, 'hello');
  await reads(cal, lab, 'hello');
  const taken = vi.spyOn(bob.services.session!.crypto, 'groupDecrypt');
  const message = cal.thread(lab).find(({ text }) => text.includes('hello'))!;
  await createMessageActions({ ...cal, now: Date.now }).sendReaction(lab, message.id, '👍');
  await eventually(() => expect(taken).toHaveBeenCalledOnce());
  await pause(100);
  await bob.services.inboundDispatcher(held[0]!);
  await eventually(() => expect(bob.thread(lab).at(-1)?.reactions).toEqual([{ emoji: '👍', dids: [cal.did] }]));
});

test('a reaction to a message that the reader has deleted is delivered only once', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  for (const body of ['one', 'two', 'three']) {
    await write(ann, lab, body);
    for (const reader of [bob, cal]) await reads(reader, lab, body);
  }
  const rowIn = (user: TestUser) => user.thread(lab).find(({ text }) => text.includes('two'))!.id;
  createMessageActions({ ...bob, now: Date.now }).batchDeleteMessages(lab, [rowIn(bob)]);
  const taken = vi.spyOn(bob.services.session!.crypto, 'groupDecrypt');
  await createMessageActions({ ...cal, now: Date.now }).sendReaction(lab, rowIn(cal), '👍');
  await eventually(() => expect(taken).toHaveBeenCalledOnce());
  // Wait until the app has told the gateway which messages it has stored.
  await pause(1_000);
  goOffline(bob);
  goOnline(bob);
  await write(ann, lab, 'four');
  await reads(bob, lab, 'four');
  expect(taken).toHaveBeenCalledTimes(2);
});

test('a member who has lost a group key gets the key again and can read what was encrypted with it', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const { crypto } = bob.services.session!;
  const { groupAcceptDistribution } = crypto;
  let isLost = false;
  crypto.groupAcceptDistribution = async () => {
    isLost = true;
    return true;
  };
  const lab = await createGroup(ann, 'Lab', [bob]);
  await eventually(() => expect(isLost).toBe(true));
  crypto.groupAcceptDistribution = groupAcceptDistribution;
  for (const body of ['one', 'two']) await write(ann, lab, body);
  for (const body of ['one', 'two']) await reads(bob, lab, body);
});

test('a member who keeps leaving and joining does not make other members create unused keys', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  await write(bob, lab, 'Welcome');
  await reads(cal, lab, 'Welcome');
  const { crypto } = bob.services.session!;
  const { groupAdvanceEpoch } = crypto;
  let made = 0;
  crypto.groupAdvanceEpoch = (...key) => {
    made++;
    return groupAdvanceEpoch(...key);
  };
  for (let i = 0; i < 4; i++) {
    await cal.services.groupActions.leaveGroup(lab);
    await seesGroup(bob, lab, { members: didsOf(ann, bob) });
    localStorage.clear();
    await pause(100);
    await ann.services.groupActions.handleAddMembers(lab, [cal.did]);
    for (const one of [bob, cal]) await seesGroup(one, lab, { members: didsOf(ann, bob, cal) });
  }
  expect(made).toBe(1);
  await write(bob, lab, 'Here again?');
  await reads(cal, lab, 'Here again?');
});

test("members of a stranger's group get neither keys nor receipts from the user before the user has written there", async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const [eve] = await people.friends('Eve');
  const { id } = await eve.services.groupLogs.create('Win a prize', [ann.did, bob.did]);
  await write(eve, id, 'Hello, you two');
  for (const one of [ann, bob]) await reads(one, id, 'Hello, you two');
  expect(ann.store.get().contacts.find(({ did }) => did === id)).toMatchObject({ unconfirmed: true });
  ann.store.set('activeContactDid', id);
  ann.store.set('inThread', true);
  ann.services.unread.maybeSendReceiptForThread(id);
  await pause(1_000);
  for (const one of [ann, bob]) expect([...framesOf(one, 'Relay'), ...framesOf(one, 'RelayFanout')]).toEqual([]);

  await write(ann, id, 'Who are you?');
  for (const one of [eve, bob]) await reads(one, id, 'Who are you?');
  expect(framesOf(bob, 'Relay')).toEqual([]);
});

test('after weeks, a message whose key never arrived is marked as expired, and the user cannot try to decrypt it again', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  // Bob has another device, so the gateway keeps the message for it and delivers it again with each login.
  bob.services.otherDevice.note();
  const lab = await createGroup(ann, 'Lab', [bob, cal]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  const { crypto } = ann.services.session!;
  crypto.encrypt = () => Promise.reject(new Error('PEER_NO_KEYS'));
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await write(ann, lab, 'Nobody reads this');
  await eventually(() => expect(bob.thread(lab).at(-1)?.canSyncGroup).toBe(true));
  await pause(500);
  await bob.services.stateSaver.save();
  for (const one of [ann, bob]) one.close();

  const later = 15 * 86_400_000;
  people.gateway().advance(later);
  const back = await people.start('Bob', { disk: bob.disk, now: () => Date.now() + later });
  await back.connect();
  const given = () => back.thread(lab).filter(({ text }) => text === translate('groupErr.keyExpired')).length;
  await eventually(() => expect(given()).toBe(1));
  goOffline(back);
  goOnline(back);
  await back.services.session!.gateway.waitForAuth(20_000);
  await pause(500);
  await back.services.groupKeys.drainDecryptRetries();
  expect(given()).toBe(1);
  expect(back.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toEqual([]);
});
