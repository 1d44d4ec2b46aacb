/** A person comes back on a new phone, which cannot decrypt what was encrypted for the old one. */
import { expect, test, vi } from 'vitest';
import { messageContent } from '../protocol/messageContent';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { forgetHandledResets } from './receiving/handledResets';
import { eventually } from './testing/eventually';
import { message, person } from './testing/fixtures';
import { type TestUserOptions, testPeople } from './testing/testPeople';
import { createTestDisk, type TestUser } from './testing/testUser';

const { gateway, open } = testPeople();
const HOUR_MS = 3_600_000;

async function openWith(friend: Pick<TestUser, 'did' | 'name'>, name: string, options: TestUserOptions) {
  const user = await open(name, options);
  user.store.set('contacts', [person(friend.did, friend.name)]);
  return user;
}

const texts = (user: TestUser, other: TestUser, status?: string) =>
  user
    .thread(other.did)
    .filter((message) => !message.isSystem && (!status || message.status === status))
    .map(({ text }) => decodeEnvelope(text).body);

/** Ann and Bob have written to each other. Now Bob's phone is off. */
async function befriend() {
  const old = await open('Bob');
  const ann = await openWith(old, 'Ann', {});
  old.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), old.connect()]);
  await ann.services.messageSender.send(old.did, { body: 'seen' });
  await eventually(() => expect(texts(ann, old, 'delivered')).toEqual(['seen']));
  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.close();
  return { ann, old, seedHex };
}

/** Opens Bob's new phone and waits until it has asked Ann's app for a new session. */
async function openNewPhone(ann: TestUser, seedHex: string) {
  const bob = await openWith(ann, 'Bob', { seedHex });
  await bob.connect();
  await eventually(() => {
    const sent = gateway().frames.flatMap(({ did, data }) => (did === bob.did ? (data.envelope ?? []) : []));
    expect(sent).toContainEqual(expect.objectContaining({ type: 'SESSION_RESET' }));
  });
  return bob;
}

/** When the writer closes the app, which stays closed for an hour. `hasCome` returns true once that moment has come. */
const moments: [when: string, hasCome: (ann: TestUser, bob: TestUser) => boolean][] = [
  ['immediately after opening it', () => true],
  ['as soon as the messages are in the outbox again', (ann, bob) => texts(ann, bob, 'sending').length > 0],
  ['as soon as the first message has arrived', (ann, bob) => texts(bob, ann).length > 0],
];

test.each(moments)(
  "all undelivered messages reach a friend's new phone once and in order, although their writer closes the app %s",
  async (_when, hasCome) => {
    const { ann: first, old, seedHex } = await befriend();
    const written = Array.from({ length: 30 }, (_, i) => `text ${i + 1}`);
    for (const body of written) void first.services.messageSender.send(old.did, { body });
    await eventually(() => expect(texts(first, old, 'sent')).toEqual(written));
    await first.services.stateSaver.saveOrFail();
    first.close();

    const bob = await openNewPhone(first, seedHex);

    async function openApp(now = Date.now) {
      const ann = await openWith(old, 'Ann', { disk: first.disk, now });
      ann.store.subscribe(() => {
        const there = new Set(['seen', ...texts(bob, ann)]);
        expect(texts(ann, bob, 'delivered').filter((text) => !there.has(text))).toEqual([]);
      });
      await ann.connect();
      return ann;
    }
    const glance = await openApp();
    await eventually(() => expect(hasCome(glance, bob)).toBe(true));
    glance.close();
    gateway().advance(HOUR_MS);
    const ann = await openApp(() => Date.now() + HOUR_MS);
    await eventually(() => expect(texts(ann, bob, 'delivered')).toEqual(['seen', ...written]));
    expect(texts(bob, ann)).toEqual(written);
  },
);

test.each([
  ['knows its friends', openWith],
  ['has not loaded its friends yet', (_friend: unknown, name: string, options: TestUserOptions) => open(name, options)],
])(
  'a timer for disappearing messages that was set while a friend was offline also holds on the friend’s new phone, which %s',
  async (_what, start) => {
    const { ann, old, seedHex } = await befriend();
    await ann.services.peerSignals.sendExpireSetting(old.did, 86_400);
    await ann.services.messageSender.send(old.did, { body: 'new' });

    const bob = await start(ann, 'Bob', { seedHex });
    await bob.connect();
    await eventually(() => expect(texts(bob, ann)).toEqual(['new']));
    await eventually(() => expect(bob.store.get().contacts[0]?.expireAfterSec).toBe(86_400));
    const notices = (user: TestUser, other: TestUser) =>
      user.thread(other.did).filter((row) => messageContent(row).control?.kind === 'expire');
    expect([notices(ann, bob).length, notices(bob, ann).length]).toEqual([1, 1]);

    const { stateSaver, contactStore } = bob.services;
    await stateSaver.save();
    await contactStore.restoreKnown({ contacts: [person(ann.did, 'Ann')], verified: {} });
    await stateSaver.reread();
    expect(bob.store.get().contacts).toMatchObject([{ name: 'Ann', expireAfterSec: 86_400 }]);
  },
);

test('unsendings, edits and reactions made while a friend moves to a new phone are applied to the chats on it', async () => {
  const { ann, old, seedHex } = await befriend();
  const again = await openWith(ann, 'Bob', { disk: old.disk });
  await again.connect();
  for (const body of ['unwise', 'speling']) await ann.services.messageSender.send(old.did, { body });
  await again.services.messageSender.send(ann.did, { body: 'answer' });
  const rows = (user: TestUser, other: TestUser) =>
    user
      .thread(other.did)
      .flatMap(({ isSystem, text, recalled, reactions }) =>
        isSystem ? [] : [[recalled ? null : decodeEnvelope(text).body, ...(reactions ?? []).map(({ emoji }) => emoji)]],
      );
  await eventually(() => expect([rows(ann, old).length, texts(ann, old, 'delivered').length]).toEqual([4, 3]));
  again.close();

  const [, unwise, speling, answer] = ann.thread(old.did).filter(({ isSystem }) => !isSystem);
  const actions = createMessageActions({ ...ann, now: Date.now });
  await actions.sendRecall(old.did, unwise!);
  await actions.sendEdit(old.did, speling!.id, 'spelling');
  await actions.sendReaction(old.did, answer!.id, '👍');

  const bob = await openWith(ann, 'Bob', { seedHex, disk: { ...createTestDisk(), app: old.disk.app } });
  await bob.connect();
  await eventually(() => expect(rows(bob, ann)).toEqual([['seen'], [null], ['spelling'], ['answer', '👍']]));
});

test("if the user unsends a message and the reader changes phones before getting that signal, the message is still unsent, even if the user's app only comes online an hour later", async () => {
  const { ann: first, old, seedHex } = await befriend();
  const row = first.thread(old.did).find(({ text }) => decodeEnvelope(text).body === 'seen')!;
  await createMessageActions({ ...first, now: Date.now }).sendRecall(old.did, row);
  await first.services.stateSaver.saveOrFail();
  first.close();

  let laterMs = 0;
  const now = () => Date.now() + laterMs;
  const bob = await openWith(first, 'Bob', { seedHex, disk: { ...createTestDisk(), app: old.disk.app }, now });
  await bob.connect();
  await eventually(() => expect(bob.thread(first.did).some(({ isSystem }) => isSystem)).toBe(true));
  laterMs = HOUR_MS;
  gateway().advance(HOUR_MS);
  const ann = await openWith(old, 'Ann', { disk: first.disk, now });
  await ann.connect();
  const isUnsent = (user: TestUser, other: TestUser) =>
    user.thread(other.did).find(({ id }) => id === row.id)?.recalled;
  await eventually(() => expect([isUnsent(ann, bob), isUnsent(bob, ann)]).toEqual([true, true]));
});

test("on a reader's new phone, messages appear once and in their latest form, even if they were edited or liked before the old phone had confirmed them", async () => {
  const { ann, old, seedHex } = await befriend();
  const again = await openWith(ann, 'Bob', { disk: old.disk });
  await again.connect();
  await again.services.messageSender.send(ann.did, { body: 'answer' });
  // Bob's connection breaks when the messages arrive, so Ann gets no receipt.
  again.services.sendControl = async () => ({ outcome: 'failed' });
  for (const body of ['speling', 'liked']) await ann.services.messageSender.send(old.did, { body });
  const actions = createMessageActions({ ...ann, now: Date.now });
  const rowOf = (body: string) => ann.thread(old.did).find(({ text }) => decodeEnvelope(text).body === body)!;
  await eventually(() => expect(rowOf('answer')).toBeTruthy());
  for (const body of ['liked', 'answer']) await actions.sendReaction(old.did, rowOf(body).id, '👍');
  const onBobs = (user: TestUser) =>
    user
      .thread(ann.did)
      .flatMap(({ isSystem, text, reactions = [] }) =>
        isSystem ? [] : [`${decodeEnvelope(text).body}${reactions.map(({ emoji }) => emoji).join('')}`],
      )
      .sort();
  await eventually(() => expect(onBobs(again)).toEqual(['answer👍', 'liked👍', 'seen', 'speling']));
  await again.services.stateSaver.saveOrFail();
  again.close();

  // An answer of the assistant that only Ann can see.
  const agent = 'did:quor:agent:guide';
  const answer = message(rowOf('seen').id - 1, 'for Ann', { senderDid: agent });
  ann.store.set('conversations', (all) => ({ ...all, [old.did]: [answer, ...all[old.did]!] }));
  await actions.sendReaction(old.did, answer.id, '👍');
  await actions.sendEdit(old.did, rowOf('speling').id, 'spelling');
  for (const body of ['liked', 'answer']) await actions.sendReaction(old.did, rowOf(body).id, '👍');
  const told = vi.spyOn(ann.services.session!.crypto, 'encrypt');

  const bob = await openWith(ann, 'Bob', { seedHex, disk: { ...createTestDisk(), app: old.disk.app } });
  await bob.connect();
  await eventually(() => expect(onBobs(bob)).toEqual(['answer', 'liked', 'seen', 'spelling']));
  expect(told.mock.calls.filter(([, text]) => text.includes(agent))).toEqual([]);
});

test.each([
  ['immediately', 0],
  ['three minutes later, when an edit would come too late', HOUR_MS / 20],
  ['an hour later', HOUR_MS],
])(
  "a friend's new phone gets a missing message with its edited text when the phone connects %s",
  async (_when, laterMs) => {
    const { ann: first, old, seedHex } = await befriend();
    await first.services.messageSender.send(old.did, { body: 'speling' });
    await createMessageActions({ ...first, now: Date.now }).sendEdit(
      old.did,
      first.thread(old.did).at(-1)!.id,
      'spelling',
    );
    await first.services.stateSaver.saveOrFail();
    first.close();

    gateway().advance(laterMs);
    const ann = await openWith(old, 'Ann', { disk: first.disk, now: () => Date.now() + laterMs });
    await ann.connect();
    const bob = await openWith(ann, 'Bob', { seedHex, now: () => Date.now() + laterMs });
    await bob.connect();
    await eventually(() => expect(texts(ann, bob, 'delivered')).toEqual(['seen', 'spelling']));
    await eventually(() => expect(texts(bob, ann)).toEqual(['spelling']));
    await eventually(async () => expect(await ann.services.messageOutbox.getPendingCount()).toBe(0));
    expect(texts(ann, bob)).toEqual(['seen', 'spelling']);
  },
);

test.each([
  ['with all chats', true],
  ['without chats until a backup is restored', false],
])(
  "undelivered messages reach a friend's new phone, although their writer has moved to a new phone, too (%s)",
  async (_how, hasChats) => {
    const { ann: former, old, seedHex } = await befriend();
    const written = ['one', 'two', 'three'];
    for (const body of written) await former.services.messageSender.send(old.did, { body });
    await eventually(() => expect(texts(former, old, 'sent')).toEqual(written));
    await former.services.stateSaver.saveOrFail();
    const annsKey = await former.services.session!.crypto.exportPrivateKey();
    former.close();

    const bob = await openNewPhone(former, seedHex);
    const disk = hasChats ? { ...createTestDisk(), app: former.disk.app } : createTestDisk();
    const ann = await openWith(old, 'Ann', { seedHex: annsKey, disk });
    await ann.connect();
    if (!hasChats) {
      await eventually(() => expect(localStorage.getItem('halvex_other_device_v1:resets')).not.toBe(null));
      ann.store.set('conversations', former.store.get().conversations);
      forgetHandledResets();
      ann.services.session!.gateway.forceReconnect();
    }
    await eventually(() => expect(texts(bob, ann)).toEqual(written));
    await eventually(() => expect(texts(ann, bob, 'delivered')).toEqual(['seen', ...written]));
  },
);
