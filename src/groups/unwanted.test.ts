/** Blocked people, former members and strangers send many messages to groups. These must not delay the messages of other people. */
import { expect, test, vi } from 'vitest';
import { randomHex } from '../foundation/bytes';
import type { GroupId } from '../foundation/records';
import type { TestUser } from '../messaging/testing/testUser';
import { groupSystemText } from '../messaging/wording/groupSystemText';
import { joinPayload, skRequestPayload } from '../protocol/groups/groupPayloads';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import { type PayloadJob, UNSENT_GROUP_SIGNALS_STORAGE_KEY } from './keys/payloadOutbox';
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
  write,
  writeAndDrop,
} from './testing/people';

/**
 * The tests send unwanted, repeated or oversized traffic to a user and check that wanted messages
 * still arrive, or that little is stored and sent in response. `flood` and `groupKeys.tell` bring
 * such traffic in below the level of the normal group actions, while wrapped session methods
 * change, refuse or hold single envelopes. A later message from somebody else often serves as a
 * marker: once it is shown, the test checks what the earlier traffic has left behind. Users are
 * taken offline when messages should pile up at the gateway and arrive together.
 */
const people = peopleInGroups();

/** More envelopes than a device handles at the same time. */
const ENVELOPES_PER_SIMULATED_FLOOD_ATTACK = 150;

/**
 * Sends messages that nobody can decrypt, as a modified app could. `seq`: the number of the last commit in the group's log that the
 * writer claims to have read.
 */
async function flood(from: TestUser, to: TestUser, groupOf: (i: number) => GroupId, seq = 1_000_000) {
  // Every envelope gets its own random message id and chain id, so none repeats another. The
  // caller decides through `groupOf` whether all go to one group or each to a different one.
  const send = (i: number) => {
    const group_id = groupOf(i);
    const named = { group_id, sender_did: from.did, id: randomHex(16) };
    const sk = { ...named, chain_id: randomHex(16), epoch: 1, n: 0, ct: '', signature: '' };
    // By default the envelopes claim the numbers 1,000,000 to 1,000,149, far beyond the few
    // commits that the groups in these tests have. The cast lets a hand-built frame pass the type
    // check.
    const fanout = { type: 'GROUP_FANOUT', ...named, sk, seq: seq + i, notify: true };
    return from.services.session!.gateway.sendFanoutAndWait([to.did], fanout as never);
  };
  // All sends start together, and `flood` returns when the last has finished. What a test writes
  // afterwards is therefore sent after the whole flood.
  await Promise.all(Array.from({ length: ENVELOPES_PER_SIMULATED_FLOOD_ATTACK }, (_, i) => send(i)));
}

test("a friend's messages do not wait for a flood of messages to groups that the user left or does not know, or from which the sender was removed", async () => {
  const [ann, bob, eve, dan] = await people.friends('Ann', 'Bob', 'Eve', 'Dan');
  const left = await createGroup(bob, 'Left', [ann, eve]);
  const kept = await createGroup(bob, 'Kept', [ann, eve]);
  for (const lab of [left, kept]) await seesGroup(ann, lab, { members: didsOf(ann, bob, eve) });
  await bob.services.groupActions.handleKickMember(kept, eve.did, 'Eve');
  await seesGroup(ann, kept, { members: didsOf(ann, bob) });
  await ann.services.groupActions.leaveGroup(left);
  await seesGroup(bob, left, { members: didsOf(bob, eve) });
  // The snapshot is taken after Ann has left the first group, so that the later comparison shows
  // whether the flood added or removed a contact.
  const before = ann.store.get();

  // While Ann is offline, 450 unwanted envelopes and then Bob's two messages collect at the
  // gateway. She gets them together when she is back, with the wanted ones sent last.
  goOffline(ann);
  await flood(eve, ann, () => left);
  await flood(eve, ann, () => kept);
  // A new random id for each envelope gives 150 unknown groups, so a limit for each group would
  // not be enough to keep this flood short.
  await flood(dan, ann, () => `did:quor:group:${randomHex(8)}`);
  await write(bob, ann.did, 'hello');
  await write(bob, kept, 'and here');
  goOnline(ann);
  await eventually(() => expect([texts(ann, bob.did), texts(ann, kept)]).toEqual([['hello'], ['and here']]));
  const after = ann.store.get();
  // Neither the group that Ann left nor an unknown one may come back because of a message that
  // names it.
  expect(after.groups.map(({ id }) => id)).toEqual([kept]);
  expect(after.contacts.map(({ did }) => did)).toEqual(before.contacts.map(({ did }) => did));
  // Ann's app confirms all of these messages to the gateway, so they are not delivered again.
  const { frames } = people.gateway();
  // The set counts an envelope once even if it is confirmed repeatedly. Frames of other users, and
  // frames without `saved`, add nothing.
  const saved = () => new Set(frames.flatMap(({ did, data }) => (did === ann.did && (data.saved as string[])) || []));
  await ann.services.stateSaver.save();
  // Three floods of 150 make 450 envelopes. The count must be above that, so other envelopes have
  // to be confirmed as well.
  await eventually(() => expect(saved().size).toBeGreaterThan(3 * ENVELOPES_PER_SIMULATED_FLOOD_ATTACK));
});

test("a removed member who asks for the group's key is told about the removal, but not the private name that the user has given to that member", async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  // The remark exists in Ann's own contact list. It must not slip into the answer when her app
  // looks up a name for Bob.
  ann.store.set('contacts', (all) => all.map((one) => (one.did === bob.did ? { ...one, remark: 'the miser' } : one)));
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  // The spy sees the text before it is encrypted, so the test can parse what Ann's app says to
  // others.
  const encrypt = vi.spyOn(ann.services.session!.crypto, 'encrypt');
  await bob.services.groupKeys.tell(ann.did, skRequestPayload(lab, {}));
  const said = () => encrypt.mock.calls.map(([, text]) => parsePayload(text));
  await eventually(() => expect(said()).toContainEqual(expect.objectContaining({ kind: 'group_kick' })));
  // Everything said is searched as one string, so the private name would be found in whichever
  // field it stood.
  expect(JSON.stringify(said())).not.toContain('the miser');
});

test('while a removed member who keeps asking for keys cannot be reached, only one answer waits to be sent', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  // This reads the outbox from Ann's disk and counts the jobs that have Bob among their
  // recipients. If nothing is stored under the key, the count is 0.
  const waitingForBob = async () => {
    const waiting = Object.values(
      ((await ann.disk.app.get(UNSENT_GROUP_SIGNALS_STORAGE_KEY)) ?? {}) as Record<string, PayloadJob>,
    );
    return waiting.filter(({ to }) => to.includes(bob.did)).length;
  };
  // Wait until Bob was told about his removal.
  await eventually(async () => expect(await waitingForBob()).toBe(0));
  const { gateway } = ann.services.session!;
  const deliver = gateway.sendEnvelopeAndWait.bind(gateway);
  // A result of false leaves the envelopes for Bob undelivered, so answers to him keep waiting.
  // Envelopes for others go out as usual.
  gateway.sendEnvelopeAndWait = async (envelope) => (envelope.recipient_did === bob.did ? false : deliver(envelope));
  const taken = vi.spyOn(ann.services, 'inboundControls');
  // The number and the name change in each round, so the requests are not plain repetitions. The
  // 20 rounds bring 40 requests of two kinds, and still a single answer may wait.
  for (let i = 0; i < 20; i++) {
    await bob.services.groupKeys.tell(ann.did, skRequestPayload(lab, { seq: i }));
    await bob.services.groupKeys.tell(ann.did, joinPayload(lab, bob.did, `Bob ${i}`, 'token'));
  }
  await eventually(() => expect(taken.mock.calls.length).toBeGreaterThanOrEqual(40));
  // The count is read from the disk, so the current state has to be saved first.
  await ann.services.stateSaver.save();
  expect(await waitingForBob()).toBe(1);
});

test('of an invitation to a group that this app is too old for, only a short notice is stored, however long the invitation is', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const invitation = { kind: 'group_invite', protocolVersion: 9, groupName: 'x'.repeat(300_000) };
  await bob.services.groupKeys.tell(ann.did, JSON.stringify(invitation));
  const rows = () => ann.store.get().conversations[bob.did] ?? [];
  await eventually(() => expect(rows()).toHaveLength(1));
  // The notice is made from the stored row, so the row must still hold the version number although
  // the long name is gone.
  expect(groupSystemText(rows()[0]!, { contacts: [] })).toContain('9');
  expect(rows()[0]!.text.length).toBeLessThan(100);
});

test('if an invitation to a group contains a lot of additional data, the app stores only a short notice of it', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const { crypto } = bob.services.session!;
  const encrypt = crypto.encrypt.bind(crypto);
  // `replace` with a string changes the first brace alone. `{"kind":…` becomes
  // `{"more":"xxx…","kind":…`, which is still valid JSON, so the invitation is accepted and merely
  // becomes very long. Other texts pass unchanged.
  crypto.encrypt = (did, text, ...more) => {
    const isInvitation = text.startsWith('{"kind":"group_invite"');
    return encrypt(did, isInvitation ? text.replace('{', `{"more":"${'x'.repeat(300_000)}",`) : text, ...more);
  };
  const lab = await createGroup(bob, 'Lab', [ann]);
  await seesGroup(ann, lab, { members: didsOf(ann, bob) });
  await eventually(() => expect(ann.thread(lab)).toHaveLength(1));
  const [row] = ann.thread(lab);
  expect(groupSystemText(row!, { contacts: [] })).toContain('Lab');
  // The limit of 500 lies far below the 300,000 additional characters, so it fails if these are
  // stored in the row's text.
  expect(row!.text.length).toBeLessThan(500);
});

test('a blocked person reaches the user only in groups that both were in before the block or to which somebody else has added the user', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  // One group was created by Cal and the other by Bob himself. Both exist before the block, so
  // Bob's messages there must continue to arrive.
  const shared = await createGroup(cal, 'Shared', [ann, bob]);
  const older = await createGroup(bob, 'Older', [ann, cal]);
  for (const lab of [shared, older]) await seesGroup(ann, lab, { members: didsOf(ann, bob, cal) });
  await ann.services.conversationActions.blockContact(bob.did);
  // Wait a moment, so that Bob certainly creates the next group after Ann has blocked him: the clocks of the device and the gateway may
  // differ by some milliseconds.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const trap = await createGroup(bob, 'Hi again', [ann, cal]);
  await write(bob, trap, 'you cannot get rid of me');
  // Bob's new group stays hidden from Ann even if a stranger mentions it.
  await flood(dan, ann, () => trap);
  // These messages are written after the new group was created and mentioned. When Ann has them,
  // the check that the new group is still hidden says something.
  for (const lab of [shared, older]) await write(bob, lab, 'who brings the tent?');
  for (const lab of [shared, older]) await eventually(() => expect(texts(ann, lab)).toEqual(['who brings the tent?']));
  expect(ann.store.get().groups.map(({ id }) => id)).not.toContain(trap);
  // Ann sees Bob's group only once Cal, who is her friend, writes there.
  await eventually(() => expect(texts(cal, trap)).toEqual(['you cannot get rid of me']));
  await write(cal, trap, 'Ann, are you here?');
  await eventually(() => expect(texts(ann, trap)).toEqual(['Ann, are you here?']));
  // The group is visible to Ann by now, but Bob stays blocked in it. His next message in the
  // shared group is the marker after which the thread must still hold Cal's message alone.
  await write(bob, trap, 'you see?');
  await write(bob, shared, 'I will');
  await eventually(() => expect(texts(ann, shared)).toContain('I will'));
  expect(texts(ann, trap)).toEqual(['Ann, are you here?']);

  // A blocked person stays blocked on the user's new phone.
  const { contacts, blockedPeers } = ann.store.get();
  const seedHex = await ann.services.session!.crypto.exportPrivateKey();
  ann.close();
  // The new phone must not find anything that the old one left in the browser's storage.
  localStorage.clear();
  const phone = await people.start('Ann', { seedHex, contacts });
  // The list of blocked people is set before connecting, so that it already applies when the phone
  // reads the groups and their messages.
  phone.store.set('blockedPeers', blockedPeers);
  await phone.connect();
  await phone.touch();
  for (const lab of [trap, shared, older]) await write(bob, lab, 'and now?');
  for (const lab of [shared, older]) await eventually(() => expect(texts(phone, lab)).toContain('and now?'));
  // Cal's message comes after Bob's in the same group. Once it is shown, the absence of Bob's is
  // meaningful.
  await write(cal, trap, 'Ann?');
  await eventually(() => expect(texts(phone, trap)).toContain('Ann?'));
  expect(texts(phone, trap)).not.toContain('and now?');
});

test('group messages between a user and a person whom they blocked are sent again if the gateway has lost them', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await ann.services.conversationActions.blockContact(bob.did);
  // The block is one-sided, but repair has to work both ways, so each of the two is the writer
  // once.
  for (const [writer, reader] of [
    [ann, bob],
    [bob, ann],
  ] as const) {
    reader.store.set('activeContactDid', lab);
    reader.store.set('inThread', true);
    await write(writer, lab, 'one');
    await eventually(() => expect(texts(reader, lab)).toContain('one'));
    // The text contains the writer's name, so the message lost in the first round cannot satisfy
    // the check in the second.
    await writeAndDrop(writer, reader, lab, `two by ${writer.name}`);
    // The third message follows the lost one and gives the reader's app an occasion to notice the
    // gap.
    await write(writer, lab, 'three');
    await eventually(() => expect(texts(reader, lab), reader.name).toContain(`two by ${writer.name}`));
  }
});

test("a blocked person's message to a group that a friend created is shown even before the friend's invitation has arrived", async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  await ann.services.conversationActions.blockContact(bob.did);
  const { gateway } = cal.services.session!;
  const deliver = gateway.sendEnvelopeAndWait.bind(gateway);
  let release = () => {};
  const held = new Promise<void>((then) => {
    release = then;
  });
  gateway.sendEnvelopeAndWait = async (envelope) => {
    // Only what Cal sends to Ann by this method is held back. Bob gets his invitation and can
    // write while Ann's is still waiting.
    if (envelope.recipient_did === ann.did) await held;
    return deliver(envelope);
  };
  const lab = await createGroup(cal, 'Lab', [ann, bob]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  await write(bob, lab, 'who else is here?');
  await write(bob, lab, 'Ann?');
  await eventually(() => expect(texts(ann, lab)).toEqual(['who else is here?', 'Ann?']));
  // The messages were shown while the invitation was held. Releasing it now lets Cal's pending
  // sends finish.
  release();
});

test('a user who was sent many messages of a group before belonging to it can still be added to it', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await createGroupSeenByAll(bob, 'Lab', [eve]);
  // Unlike an invented group, this one exists and Eve belongs to it. Ann does not yet, so the
  // envelopes come too early for her.
  await flood(eve, ann, () => lab);
  await write(eve, ann.did, 'all gone');
  await eventually(() => expect(texts(ann, eve.did)).toEqual(['all gone']));
  await eve.services.groupActions.handleAddMembers(lab, [ann.did]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, eve) });
  await write(bob, lab, 'welcome');
  // What arrived before Ann belonged to the group, with its high commit numbers, must not keep her
  // from reading Bob's message.
  await eventually(() => expect(texts(ann, lab)).toEqual(['welcome']));
});

test('a user who leaves a group while offline gets no more messages from it', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroup(bob, 'Lab', [ann]);
  await seesGroup(ann, lab, { members: didsOf(ann, bob) });
  goOffline(ann);
  for (const body of ['one', 'two']) await write(bob, lab, body);
  // Ann leaves while two messages wait for her at the gateway. They are delivered after she has
  // left on her device, and must not be shown.
  await ann.services.groupActions.leaveGroup(lab);
  await write(bob, ann.did, 'hello');
  goOnline(ann);
  await eventually(() => expect(texts(ann, bob.did)).toEqual(['hello']));
  await seesGroup(bob, lab, { members: didsOf(bob) });
  expect(texts(ann, lab)).toEqual([]);
});
