/** Tests scheduled messages with a real gateway, crypto and storage. Only the page is simulated. */
import { beforeEach, expect, test, vi } from 'vitest';
import type { GroupRecord } from '../../foundation/records';
import { setLocale } from '../../foundation/translate';
import { messageContent } from '../../protocol/messageContent';
import { decodeEnvelope } from '../../protocol/messageEnvelope';
import { createMessageActions } from '../../thread/row/messageActions';
import { updateMessages } from '../conversations';
import { applyMessageEdit, sharedIdOf } from '../messageReducers';
import { draftFor } from '../stored/drafts';
import { eventually } from '../testing/eventually';
import { GROUP_DID, person } from '../testing/fixtures';
import { testPeople } from '../testing/testPeople';
import { createTestDisk, type TestUser } from '../testing/testUser';
import { MESSAGE_OUTBOX_KEY } from './messageOutbox';
import { takeOverScheduled } from './scheduledMessages';

const { start } = testPeople();
beforeEach(() => setLocale('en'));

async function twoFriends(disk = createTestDisk()): Promise<[TestUser, TestUser]> {
  const [ann, bob] = await Promise.all([start('Ann', { disk }), start('Bob')]);
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await ann.services.stateSaver.save();
  return [ann, bob];
}

const bodies = (user: TestUser, other: TestUser) =>
  user
    .thread(other.did)
    .filter(({ isSystem }) => !isSystem)
    .map((message) => messageContent(message).body);
const listed = ({ store }: TestUser) =>
  store.get().scheduledMessages.map(({ text, refusedFor }) => [text, refusedFor?.why]);

test('a scheduled message is sent exactly once, even if the page closes at any moment', async () => {
  const [first, bob] = await twoFriends();
  let ann = first;
  const texts: string[] = [];
  for (let moment = 0; moment < 20; moment++) {
    const text = `text ${moment}`;
    texts.push(text);
    await ann.services.scheduledMessages.schedule(bob.did, text, Date.now() - 1);
    void ann.services.scheduledMessages.checkAndDispatch();
    // Close the page at a different moment each time: from before the app notices that the message is due until after the gateway has it.
    for (let step = 0; step < 4 * moment; step++) await (moment < 16 ? null : new Promise(setImmediate));
    ann.close();
    ann = await start('Ann', { disk: first.disk });
    await ann.services.scheduledMessages.checkAndDispatch();
    await eventually(() => expect(ann.thread(bob.did).every(({ status }) => status === 'delivered')).toBe(true));
  }
  expect(bodies(bob, ann).toSorted()).toEqual(texts.toSorted());
  expect(bodies(ann, bob).toSorted()).toEqual(texts.toSorted());
  expect(listed(ann)).toEqual([]);
});

test('a scheduled message waits for its time, or until the user sends or cancels it', async () => {
  const [ann, bob] = await twoFriends();
  const { scheduledMessages } = ann.services;
  const later = Date.now() + 60_000;
  for (const [i, text] of ['cancelled', 'kept', 'sent now'].entries())
    await scheduledMessages.schedule(bob.did, text, later - i);
  await scheduledMessages.checkAndDispatch();
  expect(listed(ann).map(([text]) => text)).toEqual(['sent now', 'kept', 'cancelled']);
  // The device's clock jumps ahead by a day. The messages wait, because their time has not really come.
  const real = Date.now;
  const ahead = vi.spyOn(Date, 'now').mockImplementation(() => real() + 86_400_000);
  await scheduledMessages.checkAndDispatch();
  expect(listed(ann)).toHaveLength(3);
  // If the user chooses a time while the clock is wrong, the message is sent when that clock shows the time.
  await scheduledMessages.schedule(bob.did, 'by that clock', Date.now() - 1);
  await scheduledMessages.checkAndDispatch();
  ahead.mockRestore();
  await eventually(() => expect(bodies(bob, ann)).toEqual(['by that clock']));
  const [now, , cancelled] = ann.store.get().scheduledMessages;

  expect(await scheduledMessages.cancel(cancelled!.id)).toBe(true);
  expect(await scheduledMessages.sendNow(now!.id)).toBe('sent');
  expect(await scheduledMessages.cancel(now!.id)).toBe(false);
  await eventually(() => expect(bodies(bob, ann)).toEqual(['by that clock', 'sent now']));
  expect(listed(ann).map(([text]) => text)).toEqual(['kept']);
  await scheduledMessages.dropConversation(bob.did);
  expect(listed(ann)).toEqual([]);
});

test('the text of a cancelled scheduled message is added to the draft once, even if the page closes at any moment', async () => {
  const [first, bob] = await twoFriends();
  let ann = first;
  const drafted = () => draftFor(ann.store.get().drafts, bob.did);
  ann.store.set('drafts', { [bob.did]: 'hello' });
  await ann.services.stateSaver.save();
  for (let moment = 0; moment < 12; moment++) {
    await ann.services.scheduledMessages.schedule(bob.did, `text ${moment}`, Date.now() + 60_000);
    const id = ann.store.get().scheduledMessages.at(-1)!.id;
    void ann.services.scheduledMessages.cancel(id);
    for (let step = 0; step < moment; step++) await (moment < 6 ? null : new Promise(setImmediate));
    ann.close();
    ann = await start('Ann', { disk: first.disk });
    await ann.services.scheduledMessages.checkAndDispatch();
    // If the page was closed too early, the message is still scheduled, and can be cancelled again.
    for (const { id } of ann.store.get().scheduledMessages) await ann.services.scheduledMessages.cancel(id);
    expect(listed(ann)).toEqual([]);
  }
  expect(drafted().split('\n')).toEqual(['hello', ...Array.from({ length: 12 }, (_, i) => `text ${i}`)]);
  expect(bodies(bob, ann)).toEqual([]);
});

test('a scheduled message stays scheduled if there is no room for its draft when it is cancelled', async () => {
  const [ann, bob] = await twoFriends();
  await ann.services.scheduledMessages.schedule(bob.did, 'later', Date.now() + 60_000);
  vi.spyOn(ann.services.stateSaver, 'saveOrFail').mockRejectedValueOnce(new Error('full'));
  const cancel = () => ann.services.scheduledMessages.cancel(ann.store.get().scheduledMessages[0]!.id);
  await expect(cancel()).rejects.toThrow('full');
  expect(listed(ann)).toEqual([['later', undefined]]);
  expect(await cancel()).toBe(true);
  expect(draftFor(ann.store.get().drafts, bob.did)).toBe('later');
});

test('a scheduled reply quotes the message with the text that it has when the reply is sent', async () => {
  const [ann, bob] = await twoFriends();
  await bob.services.messageSender.send(ann.did, { body: 'tea?' });
  await eventually(() => expect(bodies(ann, bob)).toEqual(['tea?']));
  const [question] = ann.thread(bob.did);
  const name = { msgId: sharedIdOf(question!), author: bob.did };
  await ann.services.scheduledMessages.schedule(bob.did, 'yes!', Date.now() - 1, name);
  ann.store.set('conversations', (all) =>
    updateMessages(all, bob.did, (messages) =>
      applyMessageEdit(messages, name.msgId, 'tea or coffee?', Date.now(), bob.did),
    ),
  );
  await ann.services.scheduledMessages.checkAndDispatch();
  await eventually(() => expect(bodies(bob, ann)).toEqual(['tea?', 'yes!']));
  const reply = decodeEnvelope(bob.thread(ann.did).at(-1)!.text).reply;
  expect(reply).toMatchObject({ id: name.msgId, senderDid: bob.did, text: 'tea or coffee?' });
});

test('a scheduled message that may not be sent stays in the list with the reason, until its writer sends it again', async () => {
  const ann = await start('Ann');
  const { scheduledMessages } = ann.services;
  const group = { id: GROUP_DID, createdBy: 'did:quor:0', members: [], muteAll: true } as unknown as GroupRecord;
  ann.store.set('contacts', [person(GROUP_DID, 'Hikers', { isGroup: true, memberDids: [] })]);
  ann.store.set('groups', [group]);
  await scheduledMessages.schedule(GROUP_DID, 'good morning', Date.now() - 1);
  // Simulate that the app was closed until now, so that it does not know the group's present rules. The message waits.
  const { outbound } = ann.services.features;
  const { knowsGroup } = outbound;
  outbound.knowsGroup = () => false;
  ann.store.set('groups', [{ ...group, muteAll: false }]);
  await scheduledMessages.checkAndDispatch();
  expect(listed(ann)).toEqual([['good morning', undefined]]);
  outbound.knowsGroup = knowsGroup;
  ann.store.set('groups', [group]);
  await scheduledMessages.checkAndDispatch();
  expect(listed(ann)).toEqual([['good morning', 'group.muteAllActiveToast']]);
  expect(ann.thread(GROUP_DID)).toEqual([]);

  ann.store.set('groups', [{ ...group, muteAll: false }]);
  await scheduledMessages.checkAndDispatch();
  expect(listed(ann)).toHaveLength(1);
  await scheduledMessages.sendNow(ann.store.get().scheduledMessages[0]!.id);
  expect(listed(ann)).toEqual([]);
  expect(ann.thread(GROUP_DID)).toHaveLength(1);
});

test('a scheduled message that could not be stored in the outbox is sent later with its latest text, or not at all if it was unsent', async () => {
  const disk = createTestDisk();
  const { updateMany } = disk.app;
  let isStuck = false;
  disk.app.updateMany = async (selection, change) => {
    if (isStuck && !('prefix' in selection) && selection.includes(MESSAGE_OUTBOX_KEY)) throw new Error('No answer');
    return updateMany(selection, change);
  };
  const [ann, bob] = await twoFriends(disk);
  const { scheduledMessages, messageOutbox } = ann.services;
  for (const text of ['happy birthday', 'at six', 'unsent', 'deleted'])
    await scheduledMessages.schedule(bob.did, text, Date.now() - 1);
  isStuck = true;
  await scheduledMessages.checkAndDispatch();
  const [, edited, unsent, deleted] = ann.thread(bob.did);
  // Ids are times. Messages that are sent at the same moment get ids that are a little in the future, so wait until these have passed.
  await eventually(() => expect(Date.now()).toBeGreaterThan(deleted!.id));
  const { sendEdit, sendRecall, batchDeleteMessages } = createMessageActions({ ...ann, now: Date.now });
  await sendEdit(bob.did, edited!.id, 'at seven');
  await sendRecall(bob.did, unsent!);
  batchDeleteMessages(bob.did, [deleted!.id]);
  isStuck = false;
  await scheduledMessages.checkAndDispatch();
  await messageOutbox.flush();
  await eventually(() => expect(bodies(bob, ann)).toEqual(['happy birthday', 'at seven']));
  await ann.services.messageSender.send(bob.did, { body: 'the last one' });
  await eventually(() => expect(bodies(bob, ann)).toEqual(['happy birthday', 'at seven', 'the last one']));
  expect(bodies(ann, bob)).toEqual(['happy birthday', 'at seven', '', 'the last one']);
});

test('a scheduled message moves to a new phone, and waits on the old one until the user sends it', async () => {
  const [old, bob] = await twoFriends();
  await old.services.scheduledMessages.schedule(bob.did, 'good morning', Date.now() + 1_000);
  const moved = structuredClone(old.store.get().scheduledMessages);
  await old.services.scheduledMessages.holdBack();
  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.close();

  const disk = createTestDisk();
  const refused = ['sendErr.linkOver', 'sendErr.unheardOf'].map((why, i) => ({
    ...moved[0]!,
    id: moved[0]!.id + 1 + i,
    text: why,
    refusedFor: { why },
  }));
  await takeOverScheduled([null, { id: 'x' }, ...moved, ...refused], { kv: disk.app, now: Date.now });
  const ann = await start('Ann', { disk, seedHex });
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  await eventually(async () => {
    await ann.services.scheduledMessages.checkAndDispatch();
    expect(bodies(bob, ann)).toEqual(['good morning']);
  });
  expect(listed(ann)).toEqual([
    ['sendErr.linkOver', 'sendErr.linkOver'],
    ['sendErr.unheardOf', 'sendErr.accountMoved'],
  ]);
  const again = await start('Ann', { disk: old.disk });
  await again.services.scheduledMessages.checkAndDispatch();
  expect(listed(again)).toEqual([['good morning', 'sendErr.accountMoved']]);
});
