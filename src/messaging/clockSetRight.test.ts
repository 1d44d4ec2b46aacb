/** A device whose clock was ahead and has been corrected. */
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { shownAt } from './messageOrder';
import { sharedIdOf } from './messageReducers';
import { eventually } from './testing/eventually';
import { person } from './testing/fixtures';
import { testPeople } from './testing/testPeople';
import { createTestDisk, type TestUser } from './testing/testUser';

const { start } = testPeople();
const HOUR_MS = 3_600_000;

const rowsOf = (user: TestUser, other: TestUser) => user.thread(other.did).filter(({ isSystem }) => !isSystem);
const shown = (user: TestUser, other: TestUser) =>
  rowsOf(user, other).map(({ text, recalled, status }) => [recalled ? '-' : decodeEnvelope(text).body, status]);

test.each([
  ['an hour', HOUR_MS, 'the page stays open'],
  ['ten years', 87_600 * HOUR_MS, 'the page is reloaded'],
])(
  'if a message is read that was written while its writer’s clock was %s ahead, the writer’s later messages do not count as read',
  async (_, ms, page) => {
    let aheadMs = ms;
    const now = () => Date.now() + aheadMs;
    const [annsDisk, bobsDisk] = [createTestDisk(), createTestDisk()];
    let ann = await start('Ann', { disk: annsDisk, now });
    let bob = await start('Bob', { disk: bobsDisk });
    ann.store.set('contacts', [{ ...person(bob.did, 'Bob'), expireAfterSec: 86_400 }]);
    bob.store.set('contacts', [person(ann.did, 'Ann')]);
    const read = () => {
      bob.store.set('activeContactDid', ann.did);
      bob.store.set('inThread', true);
      bob.services.unread.maybeSendReceiptForThread(ann.did);
    };
    await ann.services.messageSender.send(bob.did, { body: 'early' });
    await eventually(() => expect(shown(ann, bob)).toEqual([['early', 'delivered']]));

    aheadMs = 0;
    if (page === 'the page is reloaded') {
      await ann.services.stateSaver.saveOrFail();
      ann.close();
      ann = await start('Ann', { disk: annsDisk, now });
    }
    // Hold back the read receipt for the first message.
    const { inboundDispatcher, session } = ann.services;
    let openReceipt = () => {};
    const mayOpen = new Promise<void>((open) => {
      openReceipt = open;
    });
    const receipt = new Promise<void>((came) =>
      session!.gateway.onIncomingMessage(async (delivery) => {
        came();
        await mayOpen;
        return inboundDispatcher(delivery);
      }),
    );
    read();
    await receipt;
    await bob.services.stateSaver.saveOrFail();
    bob.close();
    for (const body of ['one', 'two', 'three']) await ann.services.messageSender.send(bob.did, { body });
    openReceipt();

    const waiting = [
      ['early', 'read'],
      ['one', 'sent'],
      ['two', 'sent'],
      ['three', 'sent'],
    ];
    await eventually(() => expect(shown(ann, bob)).toEqual(waiting));
    const { sendEdit, sendRecall, sendReaction } = createMessageActions({ ...ann, now });
    const [, one, two, three] = rowsOf(ann, bob);
    await sendEdit(bob.did, one!.id, 'better');
    await sendRecall(bob.did, two!);
    await sendReaction(bob.did, three!.id, '🙏');

    bob = await start('Bob', { disk: bobsDisk });
    await eventually(() => expect(shown(bob, ann).map(([body]) => body)).toEqual(['early', 'better', '-', 'three']));
    await eventually(() => expect(rowsOf(bob, ann).at(-1)?.reactions).toHaveLength(1));
    read();
    await eventually(() =>
      expect(shown(ann, bob).map(([, status]) => status)).toEqual(['read', 'read', 'read', 'read']),
    );
    for (const [early, ...rows] of [rowsOf(ann, bob), rowsOf(bob, ann)]) {
      for (const row of [early!, ...rows]) expect(Math.abs(shownAt(row) - Date.now())).toBeLessThan(60_000);
      for (const { expireAt } of rows) expect(Math.abs(expireAt! - 24 * HOUR_MS - Date.now())).toBeLessThan(60_000);
    }
  },
);

test('a message that the gateway lost is sent again and keeps its place, although the reader also has a message dated in the future', async () => {
  let aheadMs = HOUR_MS;
  const [ann, bob] = [await start('Ann', { now: () => Date.now() + aheadMs }), await start('Bob')];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  const send = (body: string) => ann.services.messageSender.send(bob.did, { body });
  const words = () => shown(bob, ann).map(([body]) => body);
  await send('early');
  await eventually(() => expect(words()).toEqual(['early']));
  aheadMs = 0;
  const { gateway } = bob.services.session!;
  const dropped = new Promise<void>((drop) =>
    gateway.onIncomingMessage(async ({ envelope }) => void (envelope.notify === false || drop())),
  );
  await send('lost');
  await dropped;
  gateway.onIncomingMessage(bob.services.inboundDispatcher);
  await send('last');
  await eventually(() => expect(words()).toEqual(['early', 'lost', 'last']));
});

test('a receipt for a message that was written while the clock was ahead covers no later message, even if its writer has deleted it', async () => {
  let aheadMs = HOUR_MS;
  const [ann, bob] = [await start('Ann', { now: () => Date.now() + aheadMs }), await start('Bob')];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await ann.services.messageSender.send(bob.did, { body: 'early' });
  await eventually(() => expect(shown(ann, bob)).toEqual([['early', 'delivered']]));
  const [early] = rowsOf(ann, bob);
  await ann.services.stateSaver.deleteMessages(bob.did, [early!.id]);
  aheadMs = 0;
  await ann.services.messageSender.send(bob.did, { body: 'later' });
  expect(sharedIdOf(rowsOf(ann, bob)[0]!)).toBeGreaterThan(sharedIdOf(early!));
});
