import { beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage, stubDevices } from '../device/testing/stubPage';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import { createContactStore } from '../messaging/stored/contactStore';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { GROUP_RETRY_MAX_PER_SENDER } from './keys/lateMessageStore';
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
beforeEach(() => {
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, page[name].bind(page));
});

test('a device requests the missing keys of group messages only when the user begins to use that device', async () => {
  const [laptop, bob] = await people.friends('Ann', 'Bob');
  const trip = await createGroup(laptop, 'Trip', [bob]);
  await write(laptop, trip, 'hello');
  await eventually(() => expect(texts(bob, trip)).toEqual(['hello']));
  const { frames } = people.gateway();
  const before = frames.length;
  await write(bob, trip, 'read on the laptop');
  await eventually(() => expect(texts(laptop, trip)).toContain('read on the laptop'));
  await laptop.services.stateSaver.save();
  const savedByLaptop = () =>
    frames.slice(before).flatMap(({ did, data }) => (did === laptop.did && (data.saved as string[] | undefined)) || []);
  await eventually(() => expect(savedByLaptop()).not.toEqual([]));

  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  const { contacts } = laptop.store.get();
  const phone = await people.start('Ann', { seedHex, contacts });
  await phone.connect();
  await seesGroup(phone, trip, { name: 'Trip' });
  // From here on, nobody touches the phone, so it does not count as the device in use.
  await eventually(() => expect(phone.services.otherDevice.isOnline()).toBe(true));
  goOffline(laptop);
  await eventually(() => expect(phone.services.otherDevice.isOnline()).toBe(false));
  // A key that arrives late can only decrypt a limited number of earlier messages. Send one more than that.
  const count = GROUP_RETRY_MAX_PER_SENDER + 1;
  await Promise.all(Array.from({ length: count }, () => write(bob, trip, 'for the laptop')));
  const waits = () => phone.thread(trip).filter(({ canSyncGroup }) => canSyncGroup).length;
  await eventually(() => expect(waits()).toBe(count));
  goOffline(phone);
  goOnline(phone);
  await phone.services.session!.gateway.waitForAuth(20_000);
  await new Promise((done) => setTimeout(done, 300));
  expect(waits()).toBe(count);

  goOnline(laptop);
  await eventually(() => expect(texts(laptop, trip)).toContain('for the laptop'));
  await phone.touch();
  await eventually(() => expect(texts(phone, trip)).toContain('for the laptop'));
});

test("a phone gets the group messages that the user's laptop has read, even those whose keys the phone lacks at first", async () => {
  const { onDevice } = stubDevices();
  const onPhone = <R>(work: () => R): R => onDevice(storage, work);
  const storage = memoryStorage();
  const [laptop, bob] = await people.friends('Ann', 'Bob');
  const trip = await createGroupSeenByAll(laptop, 'Trip', [bob]);
  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  const { contacts } = laptop.store.get();
  const phone = await onPhone(() => people.start('Ann', { seedHex, contacts }));
  await onPhone(phone.connect);
  await seesGroup(phone, trip, { name: 'Trip' });

  const written = Array.from({ length: 2 * GROUP_RETRY_MAX_PER_SENDER + 30 }, (_, i) => `text ${i}`);
  await Promise.all(written.map((body) => write(bob, trip, body)));
  await eventually(() => expect(texts(laptop, trip)).toEqual(written));
  await laptop.services.stateSaver.save();

  await eventually(() => {
    onPhone(phone.services.otherDevice.touched);
    expect(texts(phone, trip)).toEqual(written);
  });
  expect(phone.services.otherDevice.isOnline()).toBe(true);
});

test('a phone that was offline gets the group messages that the laptop received meanwhile, and shows them as unread', async () => {
  const { onDevice } = stubDevices();
  const storage = memoryStorage();
  const onPhone = <R>(work: () => R): R => onDevice(storage, work);
  const [laptop, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const trip = await createGroupSeenByAll(laptop, 'Trip', [bob, cal]);
  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  const { contacts } = laptop.store.get();
  const phone = await onPhone(() => people.start('Ann', { seedHex, contacts }));
  await onPhone(phone.connect);
  /**
   * Waits until the check succeeds. Meanwhile the user keeps touching the phone, because only a device that is in use requests missing
   * messages.
   */
  const inHandUntil = (check: () => void) =>
    eventually(() => {
      onPhone(phone.services.otherDevice.touched);
      void onPhone(phone.services.receipts.send);
      check();
    });
  const shows = (...expected: string[]) => inHandUntil(() => expect(texts(phone, trip)).toEqual(expected));
  const saysWhoIsMissed = (missed: object) =>
    inHandUntil(() => expect(phone.store.get().missedMembers).toEqual(missed));
  await write(bob, trip, 'both devices are on');
  await shows('both devices are on');
  await phone.services.stateSaver.save();
  onPhone(() => goOffline(phone));

  await eventually(() => expect(laptop.services.otherDevice.isOnline()).toBe(false));
  await laptop.touch();
  await write(bob, trip, 'read on the laptop');
  await eventually(() => expect(texts(cal, trip)).toContain('read on the laptop'));
  await write(cal, trip, 'the first words of Cal');
  await eventually(() => expect(texts(laptop, trip)).toContain('the first words of Cal'));
  laptop.store.set('activeContactDid', trip);
  laptop.store.set('inThread', true);
  laptop.services.unread.maybeSendReceiptForThread(trip);
  for (const writer of [bob, cal])
    await eventually(() => {
      const own = writer.thread(trip).findLast(({ isSelf }) => isSelf);
      expect(own?.readByDids).toEqual([laptop.did]);
    });
  laptop.store.set('inThread', false);
  await write(bob, trip, 'taken by the laptop');
  await eventually(() => expect(texts(laptop, trip)).toContain('taken by the laptop'));
  await laptop.services.stateSaver.save();
  // The next heartbeat tells the gateway which messages it can delete.
  await new Promise((done) => setTimeout(done, 500));

  onPhone(() => goOnline(phone));
  await write(bob, trip, 'later');
  await eventually(() => expect(texts(cal, trip)).toContain('later'));
  await write(cal, trip, 'last');
  goOffline(bob);
  await saysWhoIsMissed({ [trip]: bob.did });
  goOnline(bob);
  const taken = ['read on the laptop', 'the first words of Cal', 'taken by the laptop'];
  await shows('both devices are on', ...taken, 'later', 'last');
  await saysWhoIsMissed({});
  expect(phone.services.otherDevice.isOnline()).toBe(true);
  const unread = phone.thread(trip).flatMap(({ isUnread, text }) => (isUnread ? decodeEnvelope(text).body : []));
  expect(unread).toEqual(texts(phone, trip));
});

/** Brings the contact list of one device to the other, like the account's copy at the gateway does. */
async function copyPeople(from: TestUser, to: TestUser) {
  await from.services.stateSaver.save();
  await to.services.contactStore.restoreKnown((await from.services.contactStore.loadKnown())!);
  await to.services.stateSaver.reread();
  dispatchWindowEvent('halvex:people:arrived');
}

/** Cal asks to join a group from her phone. Ann and Bob could let her in, but are offline. */
async function askToBeLetIn() {
  const [ann, bob, laptop] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await createGroupSeenByAll(ann, 'Lab', [bob]);
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  const phone = await people.start('Cal', { seedHex, contacts: laptop.store.get().contacts });
  await phone.connect();
  await phone.touch();
  for (const member of [ann, bob]) goOffline(member);
  const before = people.gateway().frames.length;
  await phone.services.groupActions.joinGroupFromUrlOrInput(link);
  const asked = () => people.gateway().frames.slice(before);
  await eventually(() =>
    expect(asked().filter(({ did, action }) => did === phone.did && action === 'Relay')).toHaveLength(2),
  );
  return { ann, bob, laptop, phone, lab, link, seedHex };
}

test('a user who withdrew a request to join on one device, but asked again on another one, stays in the group once let in', async () => {
  const { ann, bob, laptop, phone, lab, link } = await askToBeLetIn();
  await phone.services.groupActions.leaveGroup(lab);
  goOffline(phone);

  await laptop.touch();
  await laptop.services.groupActions.joinGroupFromUrlOrInput(link);
  for (const member of [ann, bob]) goOnline(member);
  await seesGroup(laptop, lab, { members: didsOf(ann, bob, laptop) });
  phone.services.accountCopy.followPeople = () => copyPeople(laptop, phone).then(() => true);
  goOnline(phone);
  await write(ann, lab, 'Welcome!');
  // By now, the phone has read the group's log.
  await seesGroup(phone, lab, { members: didsOf(ann, bob, laptop) });
  await eventually(() => expect(texts(laptop, lab)).toEqual(['Welcome!']));
  expect(ann.services.groupLogs.departedAt(lab, laptop.did)).toBe(undefined);
});

/**
 * The situations in which the user withdraws a request to join. Each function returns the device that the user has when a member accepts
 * the request.
 */
const places: [string, (asked: Awaited<ReturnType<typeof askToBeLetIn>>) => Promise<TestUser>][] = [
  [
    'on the phone, before changing to the laptop',
    async ({ laptop, phone, lab }) => {
      await copyPeople(phone, laptop);
      expect(laptop.store.get().contacts.some(({ did }) => did === lab)).toBe(true);
      await phone.services.groupActions.leaveGroup(lab);
      await copyPeople(phone, laptop);
      phone.close();
      await laptop.touch();
      return laptop;
    },
  ],
  [
    'on the laptop after making it on the phone',
    async ({ laptop, phone, lab }) => {
      await copyPeople(phone, laptop);
      await eventually(() => expect(groupOf(laptop, lab)).toBeDefined());
      await laptop.services.groupLogs.whenRead(lab);
      await laptop.services.conversationActions.deleteConversationLocal(lab);
      await copyPeople(laptop, phone);
      laptop.close();
      await phone.touch();
      return phone;
    },
  ],
  [
    'before signing out and in again',
    async ({ laptop, phone, lab, seedHex }) => {
      laptop.close();
      await phone.services.conversationActions.deleteConversationLocal(lab);
      const disk = createTestDisk();
      await createContactStore({ kv: disk.app }).restoreKnown((await phone.services.contactStore.loadKnown())!);
      phone.close();
      return people.start('Cal', { seedHex, disk });
    },
  ],
  [
    'before restoring an older backup',
    async ({ laptop, phone, lab, seedHex }) => {
      laptop.close();
      await phone.services.stateSaver.save();
      const { contacts } = (await phone.services.contactStore.loadKnown())!;
      const backup = contacts.map(({ did, name, isGroup }) => ({ did, name, isGroup }));
      expect(backup.some(({ did }) => did === lab)).toBe(true);
      await phone.services.groupActions.leaveGroup(lab);
      const disk = createTestDisk();
      await createContactStore({ kv: disk.app }).restoreKnown({ contacts: backup, verified: {} });
      const again = await people.start('Cal', { seedHex, disk });
      await again.connect();
      await eventually(() => expect(groupOf(again, lab)).toBeDefined());
      await copyPeople(phone, again);
      phone.close();
      await again.touch();
      await eventually(() => expect(groupOf(again, lab)).toBe(undefined));
      return again;
    },
  ],
  [
    'before a new device got the account’s copy',
    async ({ ann, bob, laptop, phone, lab, seedHex }) => {
      laptop.close();
      await phone.services.groupActions.leaveGroup(lab);
      goOffline(phone);
      for (const member of [ann, bob]) goOnline(member);
      await eventually(() => expect(groupOf(ann, lab)?.members).toContain(phone.did));
      const again = await people.start('Cal', { seedHex });
      await again.connect();
      await again.touch();
      await copyPeople(phone, again);
      return again;
    },
  ],
  [
    'just before the page was closed',
    async ({ laptop, phone, lab, seedHex }) => {
      laptop.close();
      await phone.services.stateSaver.save();
      phone.services.contactStore.withdraw = async (group) => {
        await createContactStore({ kv: phone.disk.app }).withdraw(group);
        phone.close();
      };
      void phone.services.groupActions.leaveGroup(lab);
      await eventually(() => expect(phone.services.session).toBe(null));
      return people.start('Cal', { seedHex, disk: phone.disk });
    },
  ],
];
test.each(places)('a request to join a group has no effect if the user withdrew it %s', async (_where, withdraw) => {
  const asked = await askToBeLetIn();
  const { ann, bob, lab } = asked;
  const cal = await withdraw(asked);
  const chats = new Set<string>();
  const look = () => {
    for (const { did, name } of cal.store.get().contacts) if (did === lab) chats.add(name);
  };
  look();
  cal.store.subscribe(look);
  if (!cal.services.session) await cal.connect();
  for (const member of [ann, bob]) goOnline(member);
  // Ann's app lets Cal in, and then Cal's app leaves the group.
  await eventually(() => expect(ann.services.groupLogs.departedAt(lab, cal.did)).toBeDefined());
  await write(ann, lab, 'Without Cal');
  await write(ann, cal.did, 'Are you there?');
  await eventually(() => expect(texts(cal, ann.did)).toContain('Are you there?'));
  expect([...chats]).toEqual([]);

  // Although Cal has withdrawn the request, a member can add Cal to the group.
  await ann.services.groupActions.handleAddMembers(lab, [cal.did]);
  for (const member of [ann, bob, cal]) await seesGroup(member, lab, { members: didsOf(ann, bob, cal) });
});
