/** What other people can and cannot do to a user by unwanted invitations, forged invite links and refusals. */
import { expect, test, vi } from 'vitest';
import { buildGroupInviteUrl } from '../foundation/contactInput';
import { resolvePublicOrigin } from '../foundation/origin';
import { person } from '../messaging/testing/fixtures';
import type { TestUser } from '../messaging/testing/testUser';
import { encodeReceiptControl } from '../protocol/controlMessage';
import { invitePayload, joinPayload, kickPayload } from '../protocol/groups/groupPayloads';
import {
  createGroup,
  createGroupSeenByAll,
  didsOf,
  eventually,
  groupOf,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

/**
 * The tests start several simulated users on one gateway, let them act through their own services,
 * and wait with `eventually` or `seesGroup` until the stores of the others show the result.
 * Hostile or badly timed behaviour comes from raw payloads sent with `groupKeys.tell`, or from
 * replacing a method on one user's session, which is possible only once that session exists. A
 * check that something did not happen comes after a pause or a later message, because it would
 * otherwise pass before the event had a chance to occur.
 */
const people = peopleInGroups();
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));
/** Lists the frames by which this user has sent messages, signals or changes of groups, because other people can notice these. */
const noticeable = (user: TestUser) =>
  people
    .gateway()
    .frames.flatMap(({ did, action }) =>
      did === user.did && ['GroupCommit', 'Relay', 'RelayFanout'].includes(action) ? action : [],
    );

test('a user whom strangers have added to a group sends nothing that others notice before writing there', async () => {
  const [eve, mal, dan] = await people.friends('Eve', 'Mal', 'Dan');
  const ann = await people.start('Ann');
  await ann.connect();
  // The contact is added on Eve's side alone. Ann's own list stays without Eve, so from her point
  // of view the group comes from a stranger.
  eve.store.set('contacts', (all) => [...all, person(ann.did, 'Ann')]);
  const lab = await createGroupSeenByAll(eve, 'Spam', [ann, dan]);
  const { token } = groupOf(eve, lab)!.inviteLink!;

  // Ann's app would normally react to a message whose key is missing, and to a request to join.
  const { crypto } = dan.services.session!;
  const { encrypt } = crypto;
  // Encryption fails for Ann alone, so Dan's message reaches her without a usable key and appears
  // in her thread with `canSyncGroup` set.
  crypto.encrypt = (did, text) => (did === ann.did ? Promise.reject(new Error('PEER_NO_KEYS')) : encrypt(did, text));
  await write(dan, lab, 'Are you there?');
  const unreadable = () => ann.thread(lab).filter(({ canSyncGroup }) => canSyncGroup);
  await eventually(() => expect(unreadable()).toHaveLength(1));
  // Ann's app has to process each of the following changes. They are awaited in her own store, so
  // that the empty list at the end means silence after processing and not a delay in delivery.
  await eve.services.groupActions.handleSetGroupAdmins(lab, [ann.did]);
  await eve.services.groupActions.handleMuteGroupMember(lab, dan.did, 0);
  await seesGroup(ann, lab, { admins: [ann.did], muted: [dan.did] });
  await dan.services.groupActions.leaveGroup(lab);
  await seesGroup(ann, lab, { members: didsOf(eve, ann) });
  await eve.services.groupActions.handleAddMembers(lab, [dan.did]);
  await seesGroup(ann, lab, { members: didsOf(eve, ann, dan) });
  // The spy shows when the request with the token has reached Ann's app. Without this wait, the
  // pause could run out before there was anything to react to.
  const taken = vi.spyOn(ann.services.groupKeys, 'takePayload');
  await mal.services.groupKeys.tell(ann.did, joinPayload(lab, mal.did, 'Mal', token));
  await eventually(() =>
    expect(taken.mock.calls.flatMap(([text]) => text)).toContainEqual(expect.stringContaining(token)),
  );
  // Silence cannot be awaited with `eventually`, which would succeed at once. The pause gives
  // delayed reactions time to appear among the gateway's frames.
  await pause(4_500);
  expect(noticeable(ann)).toEqual([]);

  // With Dan's encryption restored, Ann's first message ends her silence. After it, his earlier
  // message becomes readable for her too.
  crypto.encrypt = encrypt;
  await write(ann, lab, 'What is this?');
  await eventually(() => expect(texts(eve, lab)).toContain('What is this?'));
  await eventually(() => expect(texts(ann, lab)).toContain('Are you there?'));
});

test('a user can join a group by its true invite link, even if the false owner named in a forged link has refused them', async () => {
  const [ann, bob, mal] = await people.friends('Ann', 'Bob', 'Mal');
  const lab = await createGroup(bob, 'Lab', []);
  const link = bob.services.groupActions.inviteUrl(groupOf(bob, lab)!)!;
  // The forged link uses the id of the real group, so both links lead to the same contact. It
  // differs in the owner and the token.
  const forged = { groupId: lab, name: 'Lab', owner: mal.did, others: [], token: 'f'.repeat(32) };
  await ann.services.groupActions.joinGroupFromUrlOrInput(buildGroupInviteUrl(resolvePublicOrigin(), forged));
  await mal.services.groupKeys.tell(ann.did, kickPayload(lab, ann.did, 'Ann', mal.did, 'Mal'));
  const contact = () => ann.store.get().contacts.find(({ did }) => did === lab);
  // Waiting for the flag ensures that the first refusal has taken effect before Ann tries the true
  // link.
  await eventually(() => expect(contact()).toMatchObject({ removedFromGroup: true }));

  await ann.services.groupActions.joinGroupFromUrlOrInput(link);
  // Meanwhile, Ann has asked to join by the true invite link. Mal, whom only the forged link names as the owner, refuses her once more.
  await mal.services.groupKeys.tell(ann.did, kickPayload(lab, ann.did, 'Ann', mal.did, 'Mal'));
  for (const one of [ann, bob]) await seesGroup(one, lab, { members: didsOf(ann, bob) });
  await write(bob, lab, 'Welcome');
  await eventually(() => expect(texts(ann, lab)).toEqual(['Welcome']));
  expect(contact()?.removedFromGroup).toBeFalsy();
});

test("a friend's invitation is shown even after 25 invitations to groups that do not exist", async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroup(bob, 'Lab', []);
  for (let i = 0; i < 25; i++) {
    // The counter becomes 16 hexadecimal digits, so the ids are distinct: 10 ends in `0a` and 24
    // in `18`, both after zeros.
    const id = `did:quor:group:${i.toString(16).padStart(16, '0')}`;
    // Apart from the id, the invitation copies the real group, so nothing else in it tells it
    // apart from a proper one.
    await bob.services.groupKeys.tell(ann.did, invitePayload({ ...groupOf(bob, lab)!, id }, { seq: 1 }));
  }
  // This direct message is a marker. Once it is shown, the real invitation follows the 25 others.
  await write(bob, ann.did, 'sorry');
  await eventually(() => expect(texts(ann, bob.did)).toEqual(['sorry']));
  await bob.services.groupActions.handleAddMembers(lab, [ann.did]);
  await write(bob, lab, 'here it is');
  await eventually(() => expect(texts(ann, lab)).toEqual(['here it is']));
  await eventually(() => expect(ann.store.get().groups.map(({ id }) => id)).toEqual([lab]));
});

test('a member whose removal is undone does not get the messages that were written during their absence', async () => {
  const [ann, bob, cal, dan] = await people.friends('Ann', 'Bob', 'Cal', 'Dan');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob, cal, dan]);
  await ann.services.groupActions.handleSetGroupAdmins(lab, [bob.did]);
  for (const one of [bob, cal, dan]) await seesGroup(one, lab, { admins: [bob.did] });
  // Ann removes Bob. Because of a slow connection, the removal reaches the gateway late.
  const { gateway } = ann.services.session!;
  const submit = gateway.submitGroupCommit.bind(gateway);
  // The replaced method returns true without sending, so Ann's app takes the commit as submitted.
  // The promise hands out a function that sends it later. As a promise resolves once, that
  // function belongs to the first commit.
  const removal = new Promise<() => void>((then) => {
    gateway.submitGroupCommit = (...commit) => {
      then(() => submit(...commit));
      return true;
    };
  });
  await ann.services.groupActions.handleKickMember(lab, bob.did, 'Bob');
  const arrive = await removal;
  // The gateway does not know yet that Bob is removed, so his change counts at first and leaves
  // Ann, Bob and Dan. When Ann's removal arrives, Bob goes and Cal is back: Ann, Cal and Dan.
  await bob.services.groupActions.handleKickMember(lab, cal.did, 'Cal');
  await seesGroup(dan, lab, { members: didsOf(ann, bob, dan) });
  await write(dan, lab, 'without Cal');
  await eventually(() => expect(texts(bob, lab)).toEqual(['without Cal']));
  arrive();
  for (const one of [ann, cal, dan]) await seesGroup(one, lab, { members: didsOf(ann, cal, dan) });

  const { id } = dan.thread(lab).at(-1)!;
  // Cal reports the message from his absence as missing and gives its id. Dan's app must not
  // answer by sending it.
  await cal.services.sendControl(dan.did, encodeReceiptControl(id, lab, { missing: [[0, id]] }));
  await write(dan, lab, 'with Cal');
  await eventually(() => expect(texts(cal, lab)).toContain('with Cal'));
  // The direct message is sent after the request, so its arrival is the moment to check that Cal's
  // thread holds nothing but 'with Cal'.
  await write(dan, cal.did, 'all of it');
  await eventually(() => expect(texts(cal, dan.did)).toEqual(['all of it']));
  expect(texts(cal, lab)).toEqual(['with Cal']);
});

test('a member can leave a group on a new phone that is still reading its log, and the people whom they added stay', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  await eventually(() => expect(bob.services.groupLogs.logged(lab)?.members).toHaveLength(2));
  await bob.services.groupActions.handleAddMembers(lab, [cal.did]);
  for (const one of [ann, cal]) await seesGroup(one, lab, { members: didsOf(ann, bob, cal) });
  const { contacts } = bob.store.get();
  const seedHex = await bob.services.session!.crypto.exportPrivateKey();
  bob.close();

  // The phone gets the same key and contacts but not the old disk, so it has to read the group's
  // log anew.
  const phone = await people.start('Bob', { seedHex, contacts });
  const { groupLogs } = phone.services;
  let read = () => {};
  const isHeld = new Promise<void>((then) => {
    read = then;
  });
  // The connection is not awaited here, because `checkCommits` must be replaced after the session
  // appears and before the log has been checked.
  const begin = phone.connect();
  await eventually(() => expect(phone.services.session).not.toBe(null));
  const { crypto } = phone.services.session!;
  const check = crypto.checkCommits;
  crypto.checkCommits = (commits) => isHeld.then(() => check(commits));
  await begin;
  await phone.touch();
  // This confirms that the hold works. If the log were already read, the test would not cover
  // leaving in the middle of reading.
  expect(groupLogs.hasRead(lab)).toBe(false);
  await phone.services.groupActions.leaveGroup(lab);
  await pause(200);
  read();
  // Cal was added by Bob and must remain after Bob has left.
  for (const one of [ann, cal]) await seesGroup(one, lab, { members: didsOf(ann, cal) });
  expect(groupOf(phone, lab)).toBe(undefined);
});
