/** People who are blocked, former members and strangers write to groups of every kind: nobody else's mail waits for theirs. */
import { expect, test, vi } from 'vitest';
import { randomHex } from '../foundation/bytes';
import type { GroupId } from '../foundation/records';
import type { TestUser } from '../messaging/testing/testUser';
import { groupSystemText } from '../messaging/wording/groupSystemText';
import { joinPayload, skRequestPayload } from '../protocol/groups/groupPayloads';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import { GROUP_PAYLOADS_KEY, type PayloadJob } from './keys/payloadOutbox';
import {
  didsOf,
  eventually,
  found,
  foundAndSeen,
  goOffline,
  goOnline,
  lose,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

const people = peopleInGroups();

/** More than a device takes in at once. */
const MANY = 150;

/** Texts that nobody can open, as a changed app may send them. `seq`: how far their writer says they have read. */
async function flood(from: TestUser, to: TestUser, groupOf: (i: number) => GroupId, seq = 1_000_000) {
  const send = (i: number) => {
    const group_id = groupOf(i);
    const named = { group_id, sender_did: from.did, id: randomHex(16) };
    const sk = { ...named, chain_id: randomHex(16), epoch: 1, n: 0, ct: '', signature: '' };
    const fanout = { type: 'GROUP_FANOUT', ...named, sk, seq: seq + i, notify: true };
    return from.services.session!.gateway.deliverFanout([to.did], fanout as never);
  };
  await Promise.all(Array.from({ length: MANY }, (_, i) => send(i)));
}

test('a friend’s text waits for none that name groups which the user left, was never in, or shares with others', async () => {
  const [ann, bob, eve, dan] = await people.friends('Ann', 'Bob', 'Eve', 'Dan');
  const left = await found(bob, 'Left', [ann, eve]);
  const kept = await found(bob, 'Kept', [ann, eve]);
  for (const lab of [left, kept]) await seesGroup(ann, lab, { members: didsOf(ann, bob, eve) });
  await bob.services.groupActions.handleKickMember(kept, eve.did, 'Eve');
  await seesGroup(ann, kept, { members: didsOf(ann, bob) });
  await ann.services.groupActions.leaveGroup(left);
  await seesGroup(bob, left, { members: didsOf(bob, eve) });
  const before = ann.store.get();

  goOffline(ann);
  await flood(eve, ann, () => left);
  await flood(eve, ann, () => kept);
  await flood(dan, ann, () => `did:quor:group:${randomHex(8)}`);
  await write(bob, ann.did, 'hello');
  await write(bob, kept, 'and here');
  goOnline(ann);
  await eventually(() => expect([texts(ann, bob.did), texts(ann, kept)]).toEqual([['hello'], ['and here']]));
  const after = ann.store.get();
  expect(after.groups.map(({ id }) => id)).toEqual([kept]);
  expect(after.contacts.map(({ did }) => did)).toEqual(before.contacts.map(({ did }) => did));
  // Nothing of it comes again.
  const { frames } = people.gateway();
  const saved = () => new Set(frames.flatMap(({ did, data }) => (did === ann.did && (data.saved as string[])) || []));
  await ann.services.stateSaver.save();
  await eventually(() => expect(saved().size).toBeGreaterThan(3 * MANY));
});

test('whoever was removed and asks for the key again hears that, and not what the other one calls them', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  ann.store.set('contacts', (all) => all.map((one) => (one.did === bob.did ? { ...one, remark: 'the miser' } : one)));
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  const encrypt = vi.spyOn(ann.services.session!.crypto, 'encrypt');
  await bob.services.groupKeys.tell(ann.did, skRequestPayload(lab, {}));
  const said = () => encrypt.mock.calls.map(([, text]) => parsePayload(text));
  await eventually(() => expect(said()).toContainEqual(expect.objectContaining({ kind: 'group_kick' })));
  expect(JSON.stringify(said())).not.toContain('the miser');
});

test('whoever asks without end, and cannot be reached, has one answer waiting', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  const waitingForBob = async () => {
    const waiting = Object.values(((await ann.disk.app.get(GROUP_PAYLOADS_KEY)) ?? {}) as Record<string, PayloadJob>);
    return waiting.filter(({ to }) => to.includes(bob.did)).length;
  };
  // He has heard that.
  await eventually(async () => expect(await waitingForBob()).toBe(0));
  const { gateway } = ann.services.session!;
  const deliver = gateway.deliverEnvelope.bind(gateway);
  gateway.deliverEnvelope = async (envelope) => (envelope.recipient_did === bob.did ? false : deliver(envelope));
  const taken = vi.spyOn(ann.services, 'inboundControls');
  for (let i = 0; i < 20; i++) {
    await bob.services.groupKeys.tell(ann.did, skRequestPayload(lab, { seq: i }));
    await bob.services.groupKeys.tell(ann.did, joinPayload(lab, bob.did, `Bob ${i}`, 'token'));
  }
  await eventually(() => expect(taken.mock.calls.length).toBeGreaterThanOrEqual(40));
  await ann.services.stateSaver.save();
  expect(await waitingForBob()).toBe(1);
});

test('a group that this app is too old for takes no more room in the chat than its notice', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const invitation = { kind: 'group_invite', protocolVersion: 9, groupName: 'x'.repeat(300_000) };
  await bob.services.groupKeys.tell(ann.did, JSON.stringify(invitation));
  const rows = () => ann.store.get().conversations[bob.did] ?? [];
  await eventually(() => expect(rows()).toHaveLength(1));
  expect(groupSystemText(rows()[0]!, { contacts: [] })).toContain('9');
  expect(rows()[0]!.text.length).toBeLessThan(100);
});

test('nor does an invitation that says more than it has to', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const { crypto } = bob.services.session!;
  const encrypt = crypto.encrypt.bind(crypto);
  crypto.encrypt = (did, text, ...more) => {
    const isInvitation = text.startsWith('{"kind":"group_invite"');
    return encrypt(did, isInvitation ? text.replace('{', `{"more":"${'x'.repeat(300_000)}",`) : text, ...more);
  };
  const lab = await found(bob, 'Lab', [ann]);
  await seesGroup(ann, lab, { members: didsOf(ann, bob) });
  await eventually(() => expect(ann.thread(lab)).toHaveLength(1));
  const [row] = ann.thread(lab);
  expect(groupSystemText(row!, { contacts: [] })).toContain('Lab');
  expect(row!.text.length).toBeLessThan(500);
});

test('whoever is blocked reaches the user only in groups that both were in before, or to which others have brought them', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const shared = await found(cal, 'Shared', [ann, bob]);
  const older = await found(bob, 'Older', [ann, cal]);
  for (const lab of [shared, older]) await seesGroup(ann, lab, { members: didsOf(ann, bob, cal) });
  await ann.services.conversationActions.blockContact(bob.did);
  // Device and gateway agree on the time to within some milliseconds.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const trap = await found(bob, 'Hi again', [ann, cal]);
  await write(bob, trap, 'you cannot get rid of me');
  // Nor by somebody who does not belong to it either.
  await flood(dan, ann, () => trap);
  for (const lab of [shared, older]) await write(bob, lab, 'who brings the tent?');
  for (const lab of [shared, older]) await eventually(() => expect(texts(ann, lab)).toEqual(['who brings the tent?']));
  expect(ann.store.get().groups.map(({ id }) => id)).not.toContain(trap);
  // A friend who writes there has something to say.
  await eventually(() => expect(texts(cal, trap)).toEqual(['you cannot get rid of me']));
  await write(cal, trap, 'Ann, are you here?');
  await eventually(() => expect(texts(ann, trap)).toEqual(['Ann, are you here?']));
  await write(bob, trap, 'you see?');
  await write(bob, shared, 'I will');
  await eventually(() => expect(texts(ann, shared)).toContain('I will'));
  expect(texts(ann, trap)).toEqual(['Ann, are you here?']);

  // Nor is a new phone a way around it: it knows whom the user has blocked, and since when.
  const { contacts, blockedPeers } = ann.store.get();
  const seedHex = await ann.services.session!.crypto.exportPrivateKey();
  ann.close();
  localStorage.clear();
  const phone = await people.start('Ann', { seedHex, contacts });
  phone.store.set('blockedPeers', blockedPeers);
  await phone.connect();
  await phone.touch();
  for (const lab of [trap, shared, older]) await write(bob, lab, 'and now?');
  for (const lab of [shared, older]) await eventually(() => expect(texts(phone, lab)).toContain('and now?'));
  await write(cal, trap, 'Ann?');
  await eventually(() => expect(texts(phone, trap)).toContain('Ann?'));
  expect(texts(phone, trap)).not.toContain('and now?');
});

test('in a group, also what a gateway drops between the user and somebody blocked comes after all', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  await ann.services.conversationActions.blockContact(bob.did);
  for (const [writer, reader] of [
    [ann, bob],
    [bob, ann],
  ] as const) {
    reader.store.set('activeContactDid', lab);
    reader.store.set('inThread', true);
    await write(writer, lab, 'one');
    await eventually(() => expect(texts(reader, lab)).toContain('one'));
    await lose(writer, reader, lab, `two by ${writer.name}`);
    await write(writer, lab, 'three');
    await eventually(() => expect(texts(reader, lab), reader.name).toContain(`two by ${writer.name}`));
  }
});

test('what somebody blocked writes where others have brought the user in may come before the invitation', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  await ann.services.conversationActions.blockContact(bob.did);
  const { gateway } = cal.services.session!;
  const deliver = gateway.deliverEnvelope.bind(gateway);
  let release = () => {};
  const held = new Promise<void>((then) => {
    release = then;
  });
  gateway.deliverEnvelope = async (envelope) => {
    if (envelope.recipient_did === ann.did) await held;
    return deliver(envelope);
  };
  const lab = await found(cal, 'Lab', [ann, bob]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, cal) });
  await write(bob, lab, 'who else is here?');
  await write(bob, lab, 'Ann?');
  await eventually(() => expect(texts(ann, lab)).toEqual(['who else is here?', 'Ann?']));
  release();
});

test('nobody keeps the user from a group by speaking of it before they are let in', async () => {
  const [ann, bob, eve] = await people.friends('Ann', 'Bob', 'Eve');
  const lab = await foundAndSeen(bob, 'Lab', [eve]);
  await flood(eve, ann, () => lab);
  await write(eve, ann.did, 'all gone');
  await eventually(() => expect(texts(ann, eve.did)).toEqual(['all gone']));
  await eve.services.groupActions.handleAddMembers(lab, [ann.did]);
  await seesGroup(bob, lab, { members: didsOf(ann, bob, eve) });
  await write(bob, lab, 'welcome');
  await eventually(() => expect(texts(ann, lab)).toEqual(['welcome']));
});

test('after leaving without a connection nothing more comes of the group', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await found(bob, 'Lab', [ann]);
  await seesGroup(ann, lab, { members: didsOf(ann, bob) });
  goOffline(ann);
  for (const body of ['one', 'two']) await write(bob, lab, body);
  await ann.services.groupActions.leaveGroup(lab);
  await write(bob, ann.did, 'hello');
  goOnline(ann);
  await eventually(() => expect(texts(ann, bob.did)).toEqual(['hello']));
  await seesGroup(bob, lab, { members: didsOf(bob) });
  expect(texts(ann, lab)).toEqual([]);
});
