/*
 * Tests that a group stays usable while one of its members sends bad changes or messages. The
 * timing tests first measure a normal message in the same group, then bring in the harm through
 * Eve's own services, and require later messages to arrive within four seconds plus twice the
 * normal time. The other tests look at what the harm leaves behind: the member list and log after
 * a removal, the rows in the gateway's mailbox, or the unread mark of a message. Changes reach the
 * other accounts with a delay, so the tests wait for them before they measure or check.
 */
import { expect, test } from 'vitest';
import type { TestUser } from '../messaging/testing/testUser';
import { encodeRichMessage } from '../protocol/messageEnvelope';
import { signChange } from './testing/attack';
import {
  createGroupSeenByAll,
  didsOf,
  eventually,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

const people = peopleInGroups();

/** Writes a message, and returns how long it took until all these readers had it. */
async function sendTime(writer: TestUser, readers: readonly TestUser[], lab: string, body: string): Promise<number> {
  // The clock starts before the write, so time that the writer's app spends on handing out keys
  // counts too, and not just the delivery.
  const startedAt = performance.now();
  await write(writer, lab, body);
  await eventually(() => {
    for (const reader of readers) expect(texts(reader, lab), reader.name).toContain(body);
  });
  return performance.now() - startedAt;
}

// The log ends at position 4: the creation, Eve's two additions, and one change that removes Eve
// together with the 190 invented accounts.
test('group members that do not exist hardly delay messages, and are removed together with the member who added them', async () => {
  const [ann, bob, cal, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Eve');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, eve]);
  // First measure how long a normal message takes, because on a busy machine every message takes longer.
  const usual = await sendTime(ann, [bob], lab, 'before');
  // The index is written in hexadecimal and padded to 32 digits, so index 9 gives an ID that ends
  // in "0a". The IDs are distinct, which the member count below relies on.
  const nobody = Array.from({ length: 190 }, (_, i) => `did:quor:${(i + 1).toString(16).padStart(32, '0')}`);
  await eve.services.groupLogs.change(lab, { kind: 'add', dids: nobody, names: [] });
  await eve.services.groupLogs.change(lab, { kind: 'add', dids: [cal.did], names: ['Cal'] });
  // Ann, Bob and Eve, the 190 invented accounts and Cal make 194. Ann must know about all of them
  // before the time is measured, or her app would have nobody to wait for.
  await eventually(() => expect(groupOf(ann, lab)?.members).toHaveLength(194));
  // The accounts that Eve has added do not exist, so they never get a key. If the app waited for them every time, each message would take
  // five seconds.
  expect(await sendTime(ann, [bob], lab, 'one')).toBeLessThan(4_000 + 2 * usual);

  expect(ann.services.groupLogs.addedBy(lab, bob.did)).toEqual([]);
  expect(ann.services.groupLogs.addedBy(lab, eve.did)).toEqual([...nobody, cal.did]);
  // Cal is not in the list that is passed here. He therefore stays a member although Eve added
  // him, and only Eve ends up banned.
  await ann.services.groupActions.handleKickMember(lab, eve.did, 'Eve', nobody);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal), banned: [eve.did] });
  expect(ann.services.groupLogs.seqOf(lab)).toBe(4);
  // Cal's message shows that a member added by Eve can still write to the others after her
  // removal. Its duration is not checked.
  await sendTime(cal, [ann, bob], lab, 'two');
});

test('group members whose keys cannot be found hardly delay messages on a slow connection', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, eve]);
  const usual = await sendTime(ann, [bob], lab, 'one');
  const { crypto } = ann.services.session!;
  // The original function is kept before it is replaced, because the replacement calls it for real
  // members and would otherwise call itself forever.
  const { encrypt } = crypto;
  const invented = Array.from({ length: 100 }, (_, i) => `did:quor:${(i + 1).toString(16).padStart(32, '0')}`);
  // For invented accounts, encryption fails only after ten seconds. A message that waited for even
  // one of them would miss the limit, unless a normal message took three seconds or more. The
  // replacement is in place before Eve adds the accounts, so Ann's app never gets a quick answer
  // about them.
  crypto.encrypt = (did, ...more) =>
    invented.includes(did)
      ? new Promise((_, fail) => setTimeout(fail, 10_000, new Error('no keys')))
      : encrypt(did, ...more);
  await eve.services.groupLogs.change(lab, { kind: 'add', dids: invented, names: [] });
  await eventually(() => expect(groupOf(ann, lab)?.members).toHaveLength(103));
  expect(await sendTime(ann, [bob], lab, 'two')).toBeLessThan(4_000 + 2 * usual);
  // After Eve has left, the next message needs a new key, which all members have to get.
  await eve.services.groupActions.leaveGroup(lab);
  // Only Eve is gone, so the 100 invented accounts are still among the 102 members when the new
  // key is handed out.
  await eventually(() => expect(groupOf(ann, lab)?.members).toHaveLength(102));
  expect(await sendTime(ann, [bob], lab, 'three')).toBeLessThan(4_000 + 2 * usual);
});

test('a member who keeps leaving and being added again delays no messages of the group', async () => {
  const [ann, bob, eve, pup] = await people.friends('Ann', 'Bob', 'Eve', 'Pup');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, eve, pup]);
  const usual = await sendTime(ann, [bob], lab, 'before');
  // The handlers of Eve and Pup are replaced by empty ones, so their apps no longer react to the
  // changes and messages that arrive during the loop below.
  for (const { services } of [eve, pup]) {
    services.session!.gateway.onGroupCommit(() => {});
    services.session!.gateway.onIncomingMessage(async () => {});
  }
  let isOver = false;
  const attack = (async () => {
    for (let number = 1; !isOver; number++) {
      await signChange(pup, lab, { kind: 'leave' }, number);
      await new Promise((done) => setTimeout(done, 10));
      await signChange(eve, lab, { kind: 'add', dids: [pup.did], names: [''] }, number);
      await new Promise((done) => setTimeout(done, 10));
    }
  })();
  // With two changes per round, a position above 20 means that about ten rounds are in Ann's log.
  // Measuring earlier could miss the effect of the constant changes.
  await eventually(() => expect(ann.services.groupLogs.seqOf(lab)).toBeGreaterThan(20));
  // Both directions are measured, one after the other, while the loop is still running.
  for (const [writer, reader] of [
    [ann, bob],
    [bob, ann],
  ] as const)
    expect(await sendTime(writer, [reader], lab, `of ${writer.name}`)).toBeLessThan(4_000 + 2 * usual);
  isOver = true;
  // Waiting for the loop lets its last round finish before the test ends, and makes the test fail
  // if signing a change failed.
  await attack;
});

test.each([
  ['many messages', false],
  ['many messages', true],
  ['copies of one text', false],
])(
  'group messages that cannot be decrypted do not fill the mailbox (%s, reader has another device: %s)',
  async (kind, hasOtherDevice) => {
    const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
    if (hasOtherDevice) bob.services.otherDevice.note();
    const lab = await createGroupSeenByAll(ann, 'Lab', [bob, eve]);
    const { gateway } = eve.services.session!;
    // Eve's app does not answer requests for her key.
    gateway.onIncomingMessage(async () => {});
    const sender_did = eve.did;
    const common = { type: 'GROUP_FANOUT', sender_did, group_id: lab } as const;
    for (let i = 0; i < 12; i++) {
      // The outer ID below differs for each of the twelve messages. In the case with copies, only
      // the inner ID is the same, so the copies still reach the gateway as separate messages.
      const id = kind === 'copies of one text' ? 'one' : `${i}`;
      const sk = { group_id: lab, sender_did, chain_id: 'a'.repeat(22), id, ct: 'x'.repeat(500_000) };
      gateway.sendFanout([bob.did], { ...common, id: `${i}`, sk });
    }
    await sendTime(ann, [bob], lab, 'hello');
    const { query } = people.gateway().store;
    const count = () => query('SELECT count(*) AS count FROM mail WHERE recipient = ?', bob.did);
    // Three rows may remain for Bob out of the twelve large messages. The count is repeated until
    // it fits, because rows can disappear some time after "hello" has arrived.
    await eventually(async () => expect(await count()).toEqual([{ count: 3 }]));
  },
);

test('a message counts as unread even if its writer claims that the user has read it on another device', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  bob.services.otherDevice.note();
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, eve]);
  // The message's ID is a time one hour in the past, so the text looks old when it arrives.
  const text = encodeRichMessage({ id: Date.now() - 3_600_000, body: 'You knew this.' });
  await eve.services.groupKeys.sendAgain(lab, bob.did, [text], true);
  await eventually(() => expect(texts(bob, lab)).toEqual(['You knew this.']));
  expect(bob.thread(lab).filter(({ isUnread }) => isUnread)).toHaveLength(1);
});
