/** The gateway's clock is wrong. */
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { controlKinds } from './controlKinds';
import { eventually } from './testing/eventually';
import { BEA, message, messagingStore, person } from './testing/fixtures';
import { testPeople } from './testing/testPeople';
import { createTestDisk, type TestUser } from './testing/testUser';

const HOUR_MS = 3_600_000;
let aheadMs = 0;
const { start } = testPeople({ clock: () => Date.now() + aheadMs });

test("if the gateway's clock was an hour ahead while a reader was offline, the reader sees the same messages as their writer, in the same order and with all edits", async () => {
  const disk = createTestDisk();
  const [ann, bob] = [await start('Ann'), await start('Bob', { disk })];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  const rows = (user: TestUser, other: TestUser) =>
    user
      .thread(other.did)
      .flatMap(({ id, text, isSystem, isEdited }) => (isSystem ? [] : [[id, decodeEnvelope(text).body, isEdited]]));
  await ann.services.messageSender.send(bob.did, { body: 'before' });
  await eventually(() => expect(rows(bob, ann)).toHaveLength(1));
  await bob.services.stateSaver.saveOrFail();
  bob.close();

  aheadMs = HOUR_MS;
  for (const body of ['one', 'two']) await ann.services.messageSender.send(bob.did, { body });
  const actions = createMessageActions({ ...ann, now: Date.now });
  await actions.sendEdit(bob.did, ann.thread(bob.did).at(-1)!.id, 'better');
  await eventually(async () => expect(await ann.services.messageOutbox.getPendingCount()).toBe(0));
  const written = rows(ann, bob);
  expect(written.map(([, body]) => body)).toEqual(['before', 'one', 'better']);

  // Bob opens the app again two hours later. The gateway's wrong time is in the past then, so his app cannot tell that it is wrong.
  const again = await start('Bob', { disk, now: () => Date.now() + 2 * HOUR_MS });
  await eventually(() => expect(rows(again, ann)).toEqual(written));
});

test('an unsending is accepted although the clock of the gateway was weeks ahead when the unsending arrived there', () => {
  const writtenAt = Date.now();
  const { get } = messagingStore({ conversations: { [BEA]: [message(writtenAt, 'unwise', { senderDid: BEA })] } });
  const relayedAt = writtenAt + 400 * HOUR_MS;
  const delivery = { envelope: {} as never, relayed_at: relayedAt, is_doubted: true as const };
  const arrival = { delivery, relayedAt, senderDid: BEA, threadDid: BEA, fromMe: false };
  expect(controlKinds.recall.from({ kind: 'recall', msgId: writtenAt }, arrival, get())).toBe(true);
});
