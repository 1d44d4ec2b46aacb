/** A phone whose disk is full for a while. */
import { expect, test, vi } from 'vitest';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { findUnheard } from '../shell/unheard/findUnheard';
import { cleanUpRemovedMessages } from '../thread/cleanUpRemovedMessages';
import { createMessageActions } from '../thread/row/messageActions';
import { HISTORY_KEY } from './stored/historyStore';
import { eventually } from './testing/eventually';
import { BEA, GROUP_DID, person } from './testing/fixtures';
import { type TestUserOptions, testPeople } from './testing/testPeople';
import { createTestDisk, type TestUser } from './testing/testUser';

const { open } = testPeople();

const texts = (user: TestUser, other: TestUser, ...statuses: (string | undefined)[]) =>
  user
    .thread(other.did)
    .filter((message) => !message.isSystem && (!statuses.length || statuses.includes(message.status)))
    .map(({ text }) => decodeEnvelope(text).body);

function diskWithLimit() {
  const disk = createTestDisk();
  const { updateMany } = disk.app;
  const state = { disk, isFull: false, isFullForThreads: false };
  const isRefused = ([key, value]: readonly [string, unknown]) =>
    state.isFull || (state.isFullForThreads && key.startsWith(HISTORY_KEY) && value !== null);
  disk.app.updateMany = (selection, change) =>
    updateMany(selection, (stored) => {
      const changes = [...change(stored)];
      if (changes.some(isRefused)) throw new DOMException('full', 'QuotaExceededError');
      return changes;
    });
  return state;
}

/** Ann and Bob, who are both online and friends. */
async function friends(disks: { Ann?: TestUserOptions; Bob?: TestUserOptions }): Promise<[TestUser, TestUser]> {
  const [ann, bob] = [await open('Ann', disks.Ann), await open('Bob', disks.Bob)];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), bob.connect()]);
  return [ann, bob];
}

// Bob's phone has a full disk, and may never be switched on again. It must not confirm messages that it could not store, because Bob's next
// phone would not get them then.
test("messages that a phone with a full disk cannot store do not count as delivered, and arrive on the user's next phone", async () => {
  const phone = diskWithLimit();
  const [ann, old] = await friends({ Bob: phone });
  await old.services.stateSaver.saveOrFail();

  phone.isFull = true;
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

test('unsendings, edits, reactions and disappearing timers made on a phone with a full disk reach the friend once there is room again', async () => {
  const phone = diskWithLimit();
  const [ann, bob] = await friends({ Ann: phone });
  for (const body of ['one', 'two']) await ann.services.messageSender.send(bob.did, { body });
  await eventually(() => expect(texts(ann, bob, 'delivered')).toEqual(['one', 'two']));

  phone.isFull = true;
  const [one, two] = ann.thread(bob.did);
  const { sendRecall, sendEdit, sendReaction } = createMessageActions({ ...ann, now: Date.now });
  await sendRecall(bob.did, one!);
  await sendEdit(bob.did, two!.id, 'better');
  await sendReaction(bob.did, two!.id, '👍');
  await ann.services.peerSignals.sendExpireSetting(bob.did, 3_600);
  phone.isFull = false;
  await eventually(() => expect(texts(bob, ann)).toEqual(['', 'better']));
  await eventually(() => expect(bob.thread(ann.did)[1]?.reactions).toMatchObject([{ emoji: '👍' }]));
  await eventually(() => expect(bob.store.get().contacts[0]?.expireAfterSec).toBe(3_600));
});

test('a waiting message that is deleted on a phone with a full disk is never sent', async () => {
  const phone = diskWithLimit();
  const [ann, bob] = await friends({ Ann: phone });
  const readiness = vi.spyOn(ann.services.session!.gateway, 'isReady').mockReturnValue(false);
  await ann.services.messageSender.send(bob.did, { body: 'one' });
  phone.isFull = true;
  const { batchDeleteMessages } = createMessageActions({ ...ann, now: Date.now });
  batchDeleteMessages(bob.did, [ann.thread(bob.did)[0]!.id]);
  await ann.services.stateSaver.save();
  phone.isFull = false;
  await ann.services.stateSaver.save();
  readiness.mockRestore();
  await ann.services.messageSender.send(bob.did, { body: 'two' });
  await eventually(() => expect(texts(bob, ann)).toContain('two'));
  expect(texts(bob, ann)).toEqual(['two']);
});

test('a message that cannot be stored on a phone with a full disk fails immediately, also in a group', async () => {
  const phone = diskWithLimit();
  const ann = await open('Ann', phone);
  ann.store.set('contacts', [person(BEA, 'Bea'), person(GROUP_DID, 'Hikers', { isGroup: true })]);
  await ann.connect();
  phone.isFull = true;
  for (const did of [BEA, GROUP_DID]) {
    expect(await ann.services.messageSender.send(did, { body: 'hello' })).toBe('failed');
    expect(ann.thread(did)).toMatchObject([{ status: 'failed' }]);
  }
});

// The disk has no room for a conversation, but still has some for an outbox entry, which is smaller.
test('messages that were sent while their conversation could not be stored show as sent after a restart', async () => {
  const phone = diskWithLimit();
  const [ann, bob] = await friends({ Ann: phone });
  await ann.services.stateSaver.saveOrFail();
  phone.isFullForThreads = true;
  const written = ['one', 'two'];
  for (const body of written) expect(await ann.services.messageSender.send(bob.did, { body })).toBe('sent');
  await eventually(() => expect(texts(bob, ann)).toEqual(written));
  ann.close();

  phone.isFullForThreads = false;
  const again = await open('Ann', phone);
  await again.connect();
  await eventually(() => expect(texts(again, bob, 'sent', 'delivered')).toEqual(written));
  expect(texts(bob, again)).toEqual(written);
  await eventually(async () => expect(await again.services.messageOutbox.getPendingCount()).toBe(0));
});

test("messages sent while their conversation could not be stored reach the reader's new phone, and deleted ones do not come back", async () => {
  const [phone, formerPhone] = [diskWithLimit(), diskWithLimit()];
  const [ann, old] = await friends({ Ann: phone, Bob: formerPhone });
  cleanUpRemovedMessages({ ...ann, services: { ...ann.services, fileTransfers: { forget: () => {} } } } as never);
  await ann.services.stateSaver.saveOrFail();
  phone.isFullForThreads = true;
  // The former phone must not store the messages, because they would then count as delivered.
  formerPhone.isFullForThreads = true;
  for (const body of ['one', 'two', 'three']) await ann.services.messageSender.send(old.did, { body });
  await eventually(() => expect(texts(old, ann)).toEqual(['one', 'two', 'three']));
  expect(await findUnheard(phone.disk.app)).toEqual(new Map());
  createMessageActions({ ...ann, now: Date.now }).batchDeleteMessages(old.did, [ann.thread(old.did)[2]!.id]);
  await eventually(async () => expect(await ann.services.messageOutbox.getPendingCount()).toBe(2));

  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.close();
  const bob = await open('Bob', { seedHex });
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await bob.connect();
  await eventually(() => expect(texts(bob, ann)).toEqual(['one', 'two']));
  await eventually(() => expect(texts(ann, bob, 'delivered')).toEqual(['one', 'two']));
  await eventually(async () => expect(await findUnheard(phone.disk.app)).toEqual(new Map()));
  // `holdBack` stops the sending of all waiting messages when another device takes over the account.
  await ann.services.messageOutbox.holdBack();
  ann.close();

  const again = await open('Ann', phone);
  await again.connect();
  await eventually(() => expect(texts(again, bob, 'sent', 'delivered')).toEqual(['one', 'two']));
  expect(texts(again, bob)).toEqual(['one', 'two']);
});

test('a text in the user’s own notes is still there after a restart, although the full disk had no room for that conversation', async () => {
  const phone = diskWithLimit();
  const ann = await open('Ann', phone);
  const notes = { did: 'did:quor:channel:notes' } as TestUser;
  ann.store.set('contacts', [person(notes.did, 'Notes', { isChannel: true })]);
  await ann.connect();
  await ann.services.stateSaver.saveOrFail();
  phone.isFullForThreads = true;
  expect(await ann.services.messageSender.send(notes.did, { body: 'milk' })).toBe('sent');
  ann.close();
  const again = await open('Ann', phone);
  await again.connect();
  await eventually(() => expect(texts(again, notes, 'sent')).toEqual(['milk']));
});
