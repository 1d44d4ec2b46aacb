/**
 * Members who were offline for weeks can read everything that was written to their groups meanwhile, even if the groups' keys have
 * changed many times.
 */
import { expect, test } from 'vitest';
import type { GroupId } from '../foundation/records';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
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
} from './testing/people';

const people = peopleInGroups();
const DAY_MS = 86_400_000;

// The old phone restarts from Bob's own disk. The new phone has only his private key and his
// contacts, so it must get the group and its messages from elsewhere.
test.each(['old', 'new'])(
  'messages written while a member was away are readable on their %s phone, even after eight changes of the group key',
  async (phone) => {
    const leavers = Array.from({ length: 8 }, (_, i) => `Leaver ${i}`);
    const [ann, bob, cal, ...others] = await people.friends('Ann', 'Bob', 'Cal', ...leavers);
    const lab = await createGroup(ann, 'Lab', [bob, cal, ...others]);
    const isComplete = { members: didsOf(ann, bob, cal, ...others) };
    // Everyone must see the full group before Bob closes, so that he is away only for the messages
    // and departures below.
    for (const one of [bob, cal, ...others]) await seesGroup(one, lab, isComplete);
    // The old phone later starts from this disk, so the state has to be on it before the app
    // closes.
    await bob.services.stateSaver.save();
    const { contacts } = bob.store.get();
    const seedHex = await bob.services.session!.crypto.exportPrivateKey();
    bob.close();

    const written: string[] = [];
    const say = (user: TestUser, body: string) => {
      written.push(body);
      return write(user, lab, body);
    };
    // Each of the eight rounds adds three messages and ends with one departure, so 24 texts are
    // written while Bob is away.
    for (const [i, leaver] of others.entries()) {
      await say(ann, `Ann ${i}`);
      await say(cal, `Cal ${i}`);
      await say(leaver, `Leaver ${i}`);
      // Cal must have all texts so far, for example six in the second round, before the leaver
      // goes. Otherwise a departure could overtake a message of its own round.
      await eventually(() => expect(texts(cal, lab)).toHaveLength(written.length));
      await leaver.services.groupActions.leaveGroup(lab);
      // Bob stays in the list although he is offline. After the first round, `slice(1)` leaves
      // seven of the eight leavers.
      const stay = { members: didsOf(ann, bob, cal, ...others.slice(i + 1)) };
      // Both remaining writers must know of the departure before the next round, so that their
      // next messages are written to the smaller group.
      for (const one of [ann, cal]) await seesGroup(one, lab, stay);
    }

    // All users share one local storage in this test, so deleting an entry for one user deletes it for all.
    localStorage.clear();

    const later = 16 * DAY_MS;
    await people.gateway().advance(later);
    // Bob's clock has to be ahead by the same 16 days as the gateway's, or the two would disagree
    // about the age of the messages.
    const now = () => Date.now() + later;
    const isSame = phone === 'old';
    const back = await people.start('Bob', { now, ...(isSame ? { disk: bob.disk } : { seedHex, contacts }) });
    // Simulate a slow connection, on which the group's log arrives later than the keys.
    const { groupLogs } = back.services;
    const { whenRead } = groupLogs;
    // The wrapper is put in place before `connect`, so it already delays the first reading of the
    // log, by half a second.
    groupLogs.whenRead = (id) => whenRead(id).then(() => new Promise((done) => setTimeout(done, 500)));
    await back.connect();
    await back.touch();
    // Sorting ignores the order in which the three writers' texts are shown, but a missing or
    // doubled text still fails the comparison.
    await eventually(() => expect([...texts(back, lab)].sort()).toEqual([...written].sort()));
  },
);

test('messages that a new phone has decrypted are not shown as unreadable after the app restarts', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const { contacts } = bob.store.get();
  const seedHex = await bob.services.session!.crypto.exportPrivateKey();
  bob.close();
  // Bob's first phone is closed by now and the second one does not exist yet, so all 50 texts are
  // written while he has no app running.
  const written = Array.from({ length: 50 }, (_, i) => `text ${i}`);
  for (const body of written) await write(ann, lab, body);

  const phone = await people.start('Bob', { seedHex, contacts });
  await phone.connect();
  await phone.touch();
  await eventually(() => expect(texts(phone, lab)).toEqual(written));
  // The restart below uses only this phone's disk, so the decrypted messages must be stored there
  // first.
  await phone.services.stateSaver.save();
  // The next heartbeat tells the gateway which messages were decrypted and stored.
  await new Promise((done) => setTimeout(done, 500));
  phone.close();

  const again = await people.start('Bob', { disk: phone.disk });
  await again.connect();
  await write(ann, lab, 'one more');
  await eventually(() => expect(texts(again, lab)).toEqual([...written, 'one more']));
  // Comparing the texts does not look at this flag, so the rows themselves are checked for it too.
  expect(again.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toEqual([]);
});

test('all messages that strangers wrote in several new groups arrive after the user was offline, even if the disk is slow', async () => {
  const [bob, cal] = await people.friends('Bob', 'Cal');
  const disk = createTestDisk();
  const { updateMany } = disk.app;
  // The original `updateMany` was taken out beforehand, so the replacement calls it after 20 ms
  // instead of calling itself.
  disk.app.updateMany = (...step) => new Promise((done) => setTimeout(done, 20)).then(() => updateMany(...step));
  // Ann is started separately and not through `friends`, so Bob and Cal are strangers to her.
  const ann = await people.start('Ann', { disk });
  await ann.connect();
  // Ann goes offline before the first group exists, so five groups with six texts each, 30 in all,
  // await her return.
  goOffline(ann);

  const labs: GroupId[] = [];
  const written = Array.from({ length: 6 }, (_, i) => `text ${i}`);
  for (const name of ['Lab', 'Choir', 'Class', 'Team', 'Trip']) {
    const lab = await createGroup(bob, name, [ann, cal]);
    labs.push(lab);
    // Cal can write only once his own app has the group.
    await seesGroup(cal, lab, { members: didsOf(ann, bob, cal) });
    for (const body of written) await write(cal, lab, body);
  }
  // Bob must have everything first, so that Ann's return is tested with all texts already sent.
  await eventually(() => expect(labs.map((lab) => texts(bob, lab))).toEqual(labs.map(() => written)));
  goOnline(ann);
  await eventually(() => expect(labs.map((lab) => texts(ann, lab))).toEqual(labs.map(() => written)));
});

test('each time a member replaces their phone, the new one can read what was written while they had none', async () => {
  const [ann, first] = await people.friends('Ann', 'Bob');
  const trip = await createGroup(ann, 'Trip', [first]);
  await write(ann, trip, 'text 0');
  await eventually(() => expect(texts(first, trip)).toEqual(['text 0']));
  // The key and contacts are taken once, from the first phone. Each later phone starts from these
  // alone and inherits nothing that its predecessor stored.
  const seedHex = await first.services.session!.crypto.exportPrivateKey();
  const { contacts } = first.store.get();
  let bob = first;
  for (const text of ['text 1', 'text 2', 'text 3']) {
    bob.close();
    await write(ann, trip, text);
    bob = await people.start('Bob', { seedHex, contacts });
    await bob.connect();
    // Only the text from the latest gap is required here, so `toContain` is enough.
    await eventually(() => expect(texts(bob, trip)).toContain(text));
  }
});
