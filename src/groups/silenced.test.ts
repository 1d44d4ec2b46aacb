/**
 * Muted and removed members may use a modified app that sends messages all the same. The other apps judge by whether the member was allowed
 * to write when the gateway accepted the message.
 */
import { expect, test } from 'vitest';
import type { GroupId } from '../foundation/records';
import type { TestUser } from '../messaging/testing/testUser';
import { encodeRichMessage } from '../protocol/messageEnvelope';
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
  write,
} from './testing/people';

const people = peopleInGroups();

/** Delivers a message to `to` as if the gateway had accepted it at the given time. */
async function bring(by: TestUser, to: TestUser, lab: GroupId, body: string, takenAt: number) {
  // Encrypts with the sender's real session but goes past the sender's outbox, which would refuse
  // to send. So only the receiving app can drop the message.
  const sk = await by.services.session!.crypto.groupEncrypt(lab, encodeRichMessage({ body, id: takenAt }));
  const envelope = {
    type: 'GROUP_FANOUT',
    id: sk.id,
    sender_did: by.did,
    group_id: lab,
    sk,
    timestamp: takenAt,
    seq: 1,
  };
  // The cast is needed because injectIncoming is not part of the session's declared type. It hands
  // the envelope straight to the receiver.
  const { gateway } = to.services.session! as unknown as { gateway: { injectIncoming(delivery: object): void } };
  gateway.injectIncoming({ envelope, relayed_at: takenAt, delivery_id: String(sk.id) });
}

test('messages of a muted member are dropped, except those already on their way, and the member is still muted after rejoining', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal]);
  await write(cal, lab, 'hello');
  await eventually(() => expect(texts(bob, lab)).toEqual(['hello']));
  // 0 mutes without an end.
  await ann.services.groupActions.handleMuteGroupMember(lab, cal.did, 0);
  // Bob's app must know of the mute before the messages below arrive, or it would have no reason
  // to drop one.
  for (const one of [ann, bob, cal]) await seesGroup(one, lab, { muted: [cal.did] });
  const mutedAt = Date.now();
  // Accepted a minute after the mute, so it is dropped, while the next one, only 1 ms after it,
  // still counts as on its way. The message to be dropped is delivered first, so that the list is
  // not compared before it had its turn.
  await bring(cal, bob, lab, 'much later', mutedAt + 60_000);
  await bring(cal, bob, lab, 'on its way', mutedAt + 1);
  await eventually(() => expect(texts(bob, lab)).toEqual(['hello', 'on its way']));
  // Cal wrote this message before he was muted, but it was not sent yet. Now it is not sent any more.
  const job = {
    id: mutedAt,
    conversationId: lab,
    isGroup: true,
    text: encodeRichMessage({ body: 'waited', id: mutedAt }),
  };
  // `parked` together with an error means that the job was held back in the outbox.
  expect(await cal.services.messageOutbox.sendNew(job)).toMatchObject({ outcome: 'parked', error: expect.any(Error) });

  await cal.services.groupActions.leaveGroup(lab);
  // The mute is not shown while Cal is out of the group, but it is not forgotten: it is back as
  // soon as Bob adds him again below.
  await seesGroup(ann, lab, { members: didsOf(ann, bob), muted: [] });
  await bob.services.groupActions.handleAddMembers(lab, [cal.did]);
  for (const one of [ann, bob, cal]) await seesGroup(one, lab, { members: didsOf(ann, bob, cal), muted: [cal.did] });
  // -1 lifts the mute, and only this lets Cal write again.
  await ann.services.groupActions.handleMuteGroupMember(lab, cal.did, -1);
  for (const one of [ann, bob, cal]) await seesGroup(one, lab, { muted: [] });
  expect(await write(cal, lab, 'thank you')).not.toBe('refused');
  await eventually(() => expect(texts(bob, lab)).toEqual(['hello', 'on its way', 'thank you']));
});

test("a message that a member wrote offline is not sent if the member was muted meanwhile, even if the group's log arrives late", async () => {
  const [ann, cal] = await people.friends('Ann', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [cal]);
  goOffline(cal);
  await ann.services.groupActions.handleMuteGroupMember(lab, cal.did, 0);
  // Cal must stay offline until the mute is in the log of Ann's app. Otherwise he might log in
  // before there is anything to miss.
  await eventually(() => expect(ann.services.groupLogs.seqOf(lab)).toBe(2));
  const { gateway, crypto } = cal.services.session!;
  // Simulate a slow connection, on which the group's log arrives some time after the login.
  const check = crypto.checkCommits;
  // Holds back the result of the check by 500 ms, so that the gateway is ready before the mute is
  // known.
  crypto.checkCommits = (commits) => new Promise((done) => setTimeout(() => done(check(commits)), 500));
  goOnline(cal);
  await eventually(() => expect(gateway.isReady()).toBe(true));
  const id = Date.now();
  const job = { id, conversationId: lab, isGroup: true, text: encodeRichMessage({ body: 'not heard', id }) };
  // Makes sure that the test is about the right moment: Cal's app does not know of the mute yet.
  // To park the job below, sendNew cannot rely on the group as stored now.
  expect(groupOf(cal, lab)?.mutedMembers?.[cal.did]).toBeUndefined();
  expect(await cal.services.messageOutbox.sendNew(job)).toMatchObject({ outcome: 'parked', error: expect.any(Error) });
});

test('a removed member cannot go on writing by sending messages with an earlier date', async () => {
  const [ann, cal] = await people.friends('Ann', 'Cal');
  let passed = 0;
  // Bob's clock reads `passed` at each call, so the test can move his time forward without
  // waiting.
  const bob = await people.start('Bob', { now: () => Date.now() + passed });
  await bob.connect();
  const lab = await createGroup(ann, 'Lab', [cal, bob]);
  for (const one of [bob, cal]) await seesGroup(one, lab, { members: didsOf(ann, bob, cal) });
  await write(bob, lab, 'hi');
  await write(cal, lab, 'hello');
  await eventually(() => expect(texts(bob, lab)).toEqual(['hi', 'hello']));
  // Taken before the removal, so by this date alone Cal was still allowed to write.
  const takenAt = Date.now();
  await ann.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await eventually(() => expect(groupOf(bob, lab)?.bannedDids).toEqual([cal.did]));
  // Arrives soon after the removal, as over a slow connection, and is still shown.
  await bring(cal, bob, lab, 'slow line', takenAt);
  await eventually(() => expect(texts(bob, lab)).toEqual(['hi', 'hello', 'slow line']));
  // By Bob's clock 70 seconds go by. The next message has the same early date as "slow line" but
  // arrives much later, and is dropped for that reason.
  passed = 70_000;
  await bring(cal, bob, lab, 'I am still here', takenAt);
  // Sent after the message to be dropped. Once "last" is there, the absence of the other one is
  // not just a matter of waiting longer.
  await write(ann, lab, 'last');
  await eventually(() => expect(texts(bob, lab)).toEqual(['hi', 'hello', 'slow line', 'last']));
});
