/** A friend's phone has no room for a while. What it cannot keep has not arrived: it may never be switched on again. */
import { expect, test, vi } from 'vitest';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { person } from './testing/fixtures';
import { testPeople } from './testing/testPeople';
import { createTestDisk, type TestUser } from './testing/testUser';

// Real cryptography on a busy machine takes its time.
vi.setConfig({ testTimeout: 60_000 });
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 30_000, interval: 5 });

const { open } = testPeople();

const texts = (user: TestUser, other: TestUser, status?: string) =>
  user
    .thread(other.did)
    .filter((message) => !message.isSystem && (!status || message.status === status))
    .map(({ text }) => decodeEnvelope(text).body);

test('what a full phone cannot keep is not delivered, and comes to the one that takes its place', async () => {
  const disk = createTestDisk();
  const { updateMany } = disk.app;
  let isFull = false;
  disk.app.updateMany = async (...given) => {
    if (isFull) throw new DOMException('full', 'QuotaExceededError');
    return updateMany(...given);
  };
  const [ann, old] = [await open('Ann'), await open('Bob', { disk })];
  ann.store.set('contacts', [person(old.did, 'Bob')]);
  old.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), old.connect()]);
  await old.services.stateSaver.saveOrFail();

  isFull = true;
  const written = ['one', 'two', 'three'];
  for (const body of written) await ann.services.messageSender.send(old.did, { body });
  await eventually(() => expect(texts(old, ann)).toEqual(written));
  await old.services.receipts.send();
  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.close();
  const bob = await open('Bob', { seedHex });
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await bob.connect();
  await eventually(() => expect(texts(ann, bob, 'delivered')).toEqual(written));
  expect(texts(bob, ann)).toEqual(written);
});
