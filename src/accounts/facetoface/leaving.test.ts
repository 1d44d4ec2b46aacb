/** Tests that no message is lost or sent twice when an account moves to another device. */
import { expect, test } from 'vitest';
import { departure } from '../../foundation/departure';
import { setLocale } from '../../foundation/translate';
import { readStoredMessage } from '../../messaging/stored/readStoredMessage';
import { eventually } from '../../messaging/testing/eventually';
import { person } from '../../messaging/testing/fixtures';
import { testPeople } from '../../messaging/testing/testPeople';
import { createTestDisk, type TestUser } from '../../messaging/testing/testUser';
import { messageContent } from '../../protocol/messageContent';
import { createMessageActions } from '../../thread/row/messageActions';
import { holdBackWaitingMessages } from './leaving';

const { gateway, open, start } = testPeople();
const HOUR_MS = 3_600_000;

const bodies = (user: TestUser, other: TestUser) =>
  user.thread(other.did).flatMap((message) => (message.isSystem ? [] : [messageContent(message).body]));

async function twoFriends() {
  setLocale('en');
  const [ann, bob] = await Promise.all([start('Ann'), start('Bob')]);
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  return { ann, bob };
}

test('the old device sends nothing while its account moves, and if the user then stays on it, only what they send by hand', async () => {
  const { ann, bob } = await twoFriends();
  const { messageSender, messageOutbox, scheduledMessages } = ann.services;
  const actions = createMessageActions({ ...ann, now: Date.now });
  await messageSender.send(bob.did, { body: 'before' });
  await scheduledMessages.schedule(bob.did, 'good morning', Date.now() - 1);
  const [before] = ann.thread(bob.did);

  for (const stage of ['leaving', 'left'] as const) {
    departure.set(stage);
    expect(await messageSender.send(bob.did, { body: 'too late' })).toBe('refused');
    await actions.sendEdit(bob.did, before!.id, 'changed');
    await actions.sendReaction(bob.did, before!.id, '👍');
    await actions.sendRecall(bob.did, before!);
    await scheduledMessages.checkAndDispatch();
    await expect(scheduledMessages.schedule(bob.did, 'later', Date.now())).rejects.toThrow(/device/);
    expect(bodies(ann, bob)).toEqual(['before']);
    expect(ann.thread(bob.did)[0]).not.toHaveProperty('reactions');
    expect(await scheduledMessages.forOtherDevice()).toMatchObject([{ text: 'good morning' }]);
  }
  expect(new Set(ann.toasts).size).toBe(2);

  await holdBackWaitingMessages(ann.services);
  departure.reset();
  await scheduledMessages.checkAndDispatch();
  await messageOutbox.flush();
  await messageSender.send(bob.did, { body: 'here again' });
  await eventually(() => expect(bodies(bob, ann)).toEqual(['before', 'here again']));
  await scheduledMessages.sendNow(ann.store.get().scheduledMessages[0]!.id);
  await eventually(() => expect(bodies(bob, ann)).toEqual(['before', 'here again', 'good morning']));
});

test('a waiting message that moved with the account arrives only once, even if both devices send it', async () => {
  const { ann: old, bob } = await twoFriends();
  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.services.session!.gateway.setPaused(true);
  await old.services.messageSender.send(bob.did, { body: 'waited' });
  const moved = structuredClone(old.thread(bob.did)).map((row) => readStoredMessage(row)!);
  await holdBackWaitingMessages(old.services);
  expect(old.thread(bob.did)).toMatchObject([{ status: 'failed' }]);
  old.close();

  gateway().advance(HOUR_MS);
  const now = () => Date.now() + HOUR_MS;
  for (const disk of [createTestDisk(), old.disk]) {
    const ann = await open('Ann', { seedHex, disk, now });
    ann.store.set('contacts', [person(bob.did, 'Bob')]);
    ann.store.set('conversations', { [bob.did]: moved });
    await ann.connect();
    await ann.touch();
    ann.services.threads.openThread(bob.did);
    await ann.services.messageSender.handleResend(ann.thread(bob.did)[0]!);
    await ann.services.messageSender.send(bob.did, { body: 'and this' });
    await eventually(() =>
      expect(bodies(bob, ann).filter((body) => body === 'and this')).toHaveLength(disk === old.disk ? 2 : 1),
    );
    ann.close();
  }
  expect(bodies(bob, old).filter((body) => body === 'waited')).toHaveLength(1);
});
