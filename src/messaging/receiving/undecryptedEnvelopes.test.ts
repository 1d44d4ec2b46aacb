import { expect, test } from 'vitest';
import { memoryStorage, stubDevices } from '../../device/testing/stubPage';
import type { CipherEnvelope } from '../../foundation/records';
import { decodeEnvelope, MAX_MESSAGE_TEXT_LENGTH } from '../../protocol/messageEnvelope';
import { createMessageActions } from '../../thread/row/messageActions';
import { eventually } from '../testing/eventually';
import { person } from '../testing/fixtures';
import { testPeople } from '../testing/testPeople';
import type { TestUser } from '../testing/testUser';

const { gateway, open } = testPeople({ mailboxBytes: 4_000_000 });

const texts = (user: TestUser, from: TestUser) =>
  user
    .thread(from.did)
    .flatMap(({ isSystem, recalled, text }) => (isSystem ? [] : [recalled ? 'unsent' : decodeEnvelope(text).body]));

function befriend(...all: TestUser[]) {
  for (const user of all)
    user.store.set(
      'contacts',
      all.flatMap(({ did, name }) => (did === user.did ? [] : person(did, name))),
    );
}
const goOffline = (user: TestUser) => user.services.session!.gateway.disconnect();
const goOnline = (user: TestUser) => user.services.session!.gateway.connect();

test('a friend who sends envelopes that nobody can decrypt does not fill the mailbox', async () => {
  const [ann, bob, eve] = [await open('Ann'), await open('Bob'), await open('Eve')];
  befriend(ann, bob, eve);
  await Promise.all([ann.connect(), bob.connect(), eve.connect()]);
  bob.services.otherDevice.note();
  const { crypto, gateway: line } = eve.services.session!;
  const envelope = await crypto.encrypt(bob.did, 'hi');
  let count = 0;
  for (const size of [500_000, 50_000, 5_000, 500])
    for (let i = 0; i < 12; i++) {
      const id = `${count++}`.padStart(22, 'A');
      line.sendEnvelope({ ...envelope, id, ct: 'x'.repeat(size), notify: true } as CipherEnvelope);
    }
  const isThere = () => gateway().frames.filter(({ did }) => did === eve.did).length >= count;
  await eventually(() => expect(isThere()).toBe(true));
  await ann.services.messageSender.send(bob.did, { body: 'hello' });
  await eventually(() => expect(texts(bob, ann)).toEqual(['hello']));
});

test('if the gateway deletes messages that the user’s phone cannot decrypt, the laptop later gets them from their sender', async () => {
  const { onDevice } = stubDevices();
  const storage = memoryStorage();
  const onPhone = <R>(work: () => R): R => onDevice(storage, work);
  const [ann, laptop] = [await open('Ann'), await open('Bob')];
  befriend(ann, laptop);
  await Promise.all([ann.connect(), laptop.connect()]);
  await ann.services.messageSender.send(laptop.did, { body: 'hello' });
  await eventually(() => expect(texts(laptop, ann)).toEqual(['hello']));
  await laptop.services.messageSender.send(ann.did, { body: 'hi' });
  await eventually(() => expect(texts(ann, laptop)).toEqual(['hello', 'hi']));
  const { query } = gateway().store;
  const inMailbox = async () => (await query('SELECT letter FROM mail WHERE recipient = ?', laptop.did)).length;
  await laptop.services.stateSaver.save();
  await eventually(async () => expect(await inMailbox()).toBe(0));
  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  const phone = await onPhone(() => open('Bob', { seedHex }));
  phone.store.set('contacts', laptop.store.get().contacts);
  await onPhone(phone.connect);
  await eventually(() => expect(phone.services.otherDevice.isOnline()).toBe(true));
  goOffline(laptop);
  await eventually(() => expect(phone.services.otherDevice.isOnline()).toBe(false));
  await createMessageActions({ ...ann, now: Date.now }).sendRecall(laptop.did, ann.thread(laptop.did)[0]!);
  const written = Array.from({ length: 110 }, (_, i) => `text ${i} `.padEnd(MAX_MESSAGE_TEXT_LENGTH, 'x'));
  for (const body of written) await ann.services.messageSender.send(laptop.did, { body });
  const isSent = () => ann.thread(laptop.did).every(({ isSelf, status }) => !isSelf || status !== 'sending');
  await eventually(() => expect(isSent()).toBe(true));
  await eventually(async () => expect(await inMailbox()).toBeLessThan(written.length));

  goOnline(laptop);
  await eventually(() => expect(texts(laptop, ann)).toContain(written.at(-1)));
  expect(texts(laptop, ann)).not.toContain(written[0]);
  // Each message names the one before it. So when this one arrives, the laptop notices that messages are missing, and asks for them.
  await ann.services.messageSender.send(laptop.did, { body: 'welcome back' });
  await eventually(() => expect(texts(laptop, ann)).toEqual(['unsent', 'hi', ...written, 'welcome back']));
  expect(texts(phone, ann)).toEqual([]);
});
