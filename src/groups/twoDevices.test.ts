import { expect, test } from 'vitest';
import { GROUP_RETRY_MAX_PER_SENDER } from './keys/lateMessageStore';
import {
  didsOf,
  eventually,
  found,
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

test('a device without the key leaves what it cannot read to the one that has it, and asks for it once it is in use', async () => {
  const [laptop, bob] = await people.friends('Ann', 'Bob');
  const trip = await found(laptop, 'Trip', [bob]);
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
  // Nobody touches the phone from here on.
  await eventually(() => expect(phone.services.otherDevice.isThere()).toBe(true));
  goOffline(laptop);
  await eventually(() => expect(phone.services.otherDevice.isThere()).toBe(false));
  // One more than have a place on the phone.
  const places = GROUP_RETRY_MAX_PER_SENDER;
  await Promise.all(Array.from({ length: places + 1 }, () => write(bob, trip, 'for the laptop')));
  const waits = () => phone.thread(trip).filter(({ canSyncGroup }) => canSyncGroup).length;
  await eventually(() => expect(waits()).toBe(places));
  goOffline(phone);
  goOnline(phone);
  await phone.services.session!.gateway.waitForAuth(20_000);
  await new Promise((done) => setTimeout(done, 300));
  expect(waits()).toBe(places);

  goOnline(laptop);
  await eventually(() => expect(texts(laptop, trip)).toContain('for the laptop'));
  await phone.touch();
  await eventually(() => expect(texts(phone, trip)).toContain('for the laptop'));
});

test('a request that was withdrawn on one device takes nobody out who has asked again on another', async () => {
  const [ann, bob, laptop] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  const link = ann.services.groupActions.inviteUrl(groupOf(ann, lab)!)!;
  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  const phone = await people.start('Cal', { seedHex, contacts: laptop.store.get().contacts });
  await phone.connect();
  await phone.touch();
  for (const member of [ann, bob]) goOffline(member);
  await phone.services.groupActions.joinGroupFromUrlOrInput(link);
  await phone.services.groupActions.leaveGroup(lab);
  goOffline(phone);

  await laptop.touch();
  await laptop.services.groupActions.joinGroupFromUrlOrInput(link);
  for (const member of [ann, bob]) goOnline(member);
  await seesGroup(laptop, lab, { members: didsOf(ann, bob, laptop) });
  goOnline(phone);
  await write(ann, lab, 'Welcome!');
  // By then the phone has read the log.
  await seesGroup(phone, lab, { members: didsOf(ann, bob, laptop) });
  await eventually(() => expect(texts(laptop, lab)).toEqual(['Welcome!']));
  expect(ann.services.groupLogs.wentAt(lab, laptop.did)).toBe(undefined);
});
