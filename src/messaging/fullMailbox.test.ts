/** What still arrives if the mailbox of a friend, or the writer's own, is full. */
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { eventually } from './testing/eventually';
import { person } from './testing/fixtures';
import { testPeople } from './testing/testPeople';
import type { TestUser } from './testing/testUser';

const TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX = 30;
const { gateway, open } = testPeople({ mailboxCount: TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX });

const bodies = (user: TestUser, other: TestUser, status?: string) =>
  user
    .thread(other.did)
    .filter((message) => !message.isSystem && (!status || message.status === status))
    .map(({ text, recalled }) => (recalled ? null : decodeEnvelope(text).body));

test('an unsending, an edit and a disappearing timer reach a friend whose mailbox was full', async () => {
  const [ann, old] = [await open('Ann'), await open('Bob')];
  ann.store.set('contacts', [person(old.did, 'Bob')]);
  old.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), old.connect()]);
  await old.services.stateSaver.saveOrFail();
  old.close();
  const written = Array.from({ length: TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX + 1 }, (_, i) => `text ${i}`);
  for (const body of written) await ann.services.messageSender.send(old.did, { body });
  await eventually(() => expect(bodies(ann, old, 'sent')).toHaveLength(TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX));

  const actions = createMessageActions({ ...ann, now: Date.now });
  const [first, second] = ann.thread(old.did).filter(({ isSystem }) => !isSystem);
  await actions.sendRecall(old.did, first!);
  await actions.sendEdit(old.did, second!.id, 'better');
  await ann.services.peerSignals.sendExpireSetting(old.did, 3_600);

  const bob = await open('Bob', { disk: old.disk });
  await bob.connect();
  const shown = [null, 'better', ...written.slice(2)];
  await eventually(() =>
    expect(bodies(bob, ann).slice(0, TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX)).toEqual(
      shown.slice(0, TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX),
    ),
  );
  await eventually(() => expect(bob.store.get().contacts[0]).toMatchObject({ expireAfterSec: 3_600 }));
  expect(bodies(ann, old)).toEqual(shown);
});

test("a friend with a full mailbox does not keep others from getting the user's new name", async () => {
  const [ann, bob, cal] = [await open('Ann'), await open('Bob'), await open('Cal')];
  ann.store.set('contacts', [person(bob.did, 'Bob'), person(cal.did, 'Cal')]);
  cal.store.set('contacts', [person(ann.did, 'Somebody')]);
  await Promise.all([ann.connect(), bob.connect(), cal.connect()]);
  bob.close();
  for (let i = 0; i <= TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX; i++)
    await ann.services.messageSender.send(bob.did, { body: `text ${i}` });
  await eventually(() => expect(bodies(ann, bob, 'sent')).toHaveLength(TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX));

  await ann.services.peerSignals.broadcastProfile();
  await eventually(() => expect(cal.store.get().contacts[0]?.name).toBe('Ann'));
});

test("undelivered messages reach a friend's new phone, although their writer was offline meanwhile and has a full mailbox", async () => {
  const [ann, old, cal] = [await open('Ann'), await open('Bob'), await open('Cal')];
  ann.store.set('contacts', [person(old.did, 'Bob'), person(cal.did, 'Cal')]);
  old.store.set('contacts', [person(ann.did, 'Ann')]);
  cal.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), old.connect(), cal.connect()]);
  await ann.services.messageSender.send(old.did, { body: 'seen' });
  await eventually(() => expect(bodies(ann, old, 'delivered')).toEqual(['seen']));
  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.close();
  await ann.services.messageSender.send(old.did, { body: 'unseen' });
  await eventually(() => expect(bodies(ann, old, 'sent')).toEqual(['unseen']));
  await ann.services.stateSaver.saveOrFail();
  ann.close();

  const bob = await open('Bob', { seedHex });
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await bob.connect();
  await eventually(() => {
    const sent = gateway().frames.flatMap(({ did, data }) => (did === bob.did ? (data.envelope ?? []) : []));
    expect(sent).toContainEqual(expect.objectContaining({ type: 'SESSION_RESET' }));
  });
  for (let i = 0; i <= TEST_GATEWAY_MAX_ENVELOPES_PER_MAILBOX; i++)
    await cal.services.messageSender.send(ann.did, { body: `text ${i}` });

  const back = await open('Ann', { disk: ann.disk });
  await back.connect();
  await eventually(() => expect(bodies(bob, ann)).toEqual(['unseen']));
});
