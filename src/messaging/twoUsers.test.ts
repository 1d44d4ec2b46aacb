/** Two people with the real apps, crypto and gateway. Only the screens are missing. */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ChatMessage, Did } from '../foundation/records';
import { createBreakableConnection } from '../gateway/testing/tabs';
import { encodeReactionControl, encodeRecallControl, encodeTypingControl } from '../protocol/controlMessage';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { buildFriendRequestEnvelope, upsertFriendRequest } from './contacts/friendRequests';
import { MESSAGE_OUTBOX_KEY } from './sending/messageOutbox';
import { eventually } from './testing/eventually';
import { testPeople } from './testing/testPeople';
import type { TestUser } from './testing/testUser';

const { gateway, open, start } = testPeople();

/** Sends a friend request as the app's sheet does, with the name from the directory. */
async function ask(from: TestUser, to: TestUser) {
  from.store.set('friendReqs', (list) =>
    upsertFriendRequest(list, {
      did: to.did,
      name: to.name.toLowerCase(),
      avatarEmoji: '🙂',
      direction: 'out',
      status: 'pending',
      ts: Date.now(),
    }),
  );
  const request = { senderDid: from.did, recipientDid: to.did, nickname: from.name, avatarEmoji: '🦊' };
  await from.services.session!.gateway.sendEnvelopeAndWait(buildFriendRequestEnvelope({ ...request, action: 'req' }));
}

/** Makes two people friends: each asks the other, and both learn the other's name. */
async function befriend(a: TestUser, b: TestUser) {
  await ask(a, b);
  await eventually(() => expect(b.store.get().friendReqs.some(({ direction }) => direction === 'in')).toBe(true));
  await ask(b, a);
  await eventually(() => {
    for (const [me, other] of [
      [a, b],
      [b, a],
    ] as const)
      expect(me.store.get().contacts.find(({ did }) => did === other.did)).toMatchObject({ name: other.name });
  });
}

const bodies = (user: TestUser, other: TestUser) =>
  user.thread(other.did).flatMap(({ text, isSystem }) => (isSystem ? [] : [decodeEnvelope(text).body]));

test('a message becomes read if the friend has the chat open, and the gateway never sees its text', async () => {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  await befriend(ann, bob);
  bob.store.set('activeContactDid', ann.did);
  bob.store.set('inThread', true);

  const secret = 'ptarmigan-4711-lantern';
  await ann.services.messageSender.send(bob.did, { body: secret });

  await eventually(() => expect(ann.thread(bob.did).at(-1)?.status).toBe('read'));
  expect(bodies(bob, ann)).toEqual([secret]);
  expect(JSON.stringify(gateway().frames)).not.toContain(secret);
});

test('sixty messages arrive in order at a friend who was offline for ten minutes, and one that was unsent meanwhile shows as unsent', async () => {
  const [bob, ann] = [await start('Bob'), await start('Ann')];
  const { disk } = bob;
  await befriend(ann, bob);
  await eventually(() => expect(bob.store.get().contacts).toHaveLength(1));
  await bob.services.stateSaver.save();
  bob.close();

  for (let i = 1; i <= 60; i++) void ann.services.messageSender.send(bob.did, { body: `text ${i}` });
  await eventually(() => expect(ann.thread(bob.did).every(({ status }) => status === 'sent')).toBe(true));
  const ids = ann.thread(bob.did).map(({ id }) => id);
  await ann.services.sendControl(bob.did, encodeRecallControl(ids.at(-1)!));

  const tenMinutes = 600_000;
  gateway().advance(tenMinutes);
  const back = await start('Bob', { disk, now: () => Date.now() + tenMinutes });
  await eventually(() => expect(back.thread(ann.did).at(-1)?.recalled).toBe(true));

  expect(back.thread(ann.did).map(({ id }) => id)).toEqual(ids);
  expect(bodies(back, ann).slice(0, -1)).toEqual(ids.slice(0, -1).map((_, i) => `text ${i + 1}`));
  await back.services.sendControl(ann.did, encodeReactionControl(ids[0]!, '👍'));
  await eventually(() => expect(ann.thread(bob.did)[0]?.reactions).toEqual([{ emoji: '👍', dids: [bob.did] }]));
  await eventually(() => expect(ann.thread(bob.did).every(({ status }) => status === 'delivered')).toBe(true));
});

/** Ann has written "a secret" to Bob over a broken connection, and her app knows that it is offline. */
async function writeWhileDisconnected() {
  const connection = await createBreakableConnection(gateway().port);
  onTestFinished(connection.close);
  let pastMs = 0;
  const now = () => Date.now() + pastMs;
  const options = { origin: `http://127.0.0.1:${connection.port}`, now };
  const [bob, ann] = [await start('Bob', { now }), await start('Ann', options)];
  await befriend(ann, bob);
  const write = (body: string) => ann.services.messageSender.send(bob.did, { body });
  await write('hello');
  connection.cut();
  void write('a secret');
  await eventually(async () => {
    const waiting = await ann.disk.app.get(MESSAGE_OUTBOX_KEY);
    expect(Object.values(waiting as object)).toMatchObject([{ state: { name: 'sealed' } }]);
  });
  ann.services.session!.gateway.disconnect();
  return {
    ann,
    bob,
    actions: createMessageActions({ ...ann, now }),
    /** Reconnects Ann's app after some minutes, in a new page if wanted. Returns her app. */
    async comeBack(minutes: number, isNewPage: boolean): Promise<TestUser> {
      await ann.services.stateSaver.save();
      pastMs = minutes * 60_000;
      gateway().advance(pastMs);
      connection.mend();
      if (isNewPage) ann.close();
      else ann.services.session!.gateway.connect();
      const back = isNewPage ? await start('Ann', { ...options, disk: ann.disk }) : ann;
      await back.services.session!.gateway.waitForAuth(20_000);
      await eventually(async () => expect(await back.services.messageOutbox.getPendingCount()).toBe(0));
      return back;
    },
  };
}

test.each([
  ['stays open', 3],
  ['stays open', 10],
  ['closes', 3],
  ['closes', 10],
])(
  'a message that was unsent while the connection was broken is gone for both people, although the page %s and %i minutes pass',
  async (page, minutes) => {
    const { ann, bob, actions, comeBack } = await writeWhileDisconnected();
    await actions.sendRecall(bob.did, ann.thread(bob.did).at(-1)!);
    const back = await comeBack(minutes, page === 'closes');
    await back.services.messageSender.send(bob.did, { body: 'later' });
    await eventually(() => expect(bodies(bob, ann)).toContain('later'));
    expect(bodies(bob, ann)).toEqual(['hello', 'later']);
    expect(back.thread(bob.did).map(({ recalled }) => Boolean(recalled))).toEqual([false, true, false]);
  },
);

test.each([
  ['blocked', (ann: TestUser, did: Did) => ann.services.conversationActions.blockContact(did)],
  ['deleted', (ann: TestUser, did: Did) => ann.services.conversationActions.deleteConversationLocal(did)],
])('waiting messages are not sent to a person who was %s meanwhile', async (_how, leave) => {
  const { ann, bob, comeBack } = await writeWhileDisconnected();
  await ann.services.messageSender.send(bob.did, { body: 'another' });
  await leave(ann, bob.did);
  await comeBack(1, false);
  const cal = await start('Cal');
  await befriend(bob, cal);
  expect(bodies(bob, ann)).toEqual(['hello']);
});

test('no message is lost or duplicated if the page closes at any moment while messages arrive', async () => {
  const [first, ann] = [await start('Bob'), await start('Ann')];
  await befriend(ann, first);
  await first.services.stateSaver.save();
  let bob = first;
  const sent: string[] = [];
  const shown = (count: number) => () => expect(bodies(bob, ann).length).toBeGreaterThanOrEqual(count);
  const reported = () =>
    expect(gateway().frames.findLast(({ did, data }) => did === bob.did && data.saved)?.data.saved).not.toEqual([]);
  const moments = [() => {}, () => shown(sent.length - 2)(), () => shown(sent.length)(), reported];
  for (const reachMoment of [...moments, ...moments]) {
    for (const part of ['a', 'b', 'c']) {
      const body = `${sent.length}${part}`;
      sent.push(body);
      void ann.services.messageSender.send(bob.did, { body });
    }
    await eventually(reachMoment);
    bob.close();
    bob = await start('Bob', { disk: first.disk });
  }
  await eventually(shown(sent.length));
  expect(bodies(bob, ann)).toEqual(sent);
});

test("messages that were encrypted for a user's old phone arrive on the new one", async () => {
  const [old, ann] = [await start('Bob'), await start('Ann')];
  await befriend(ann, old);
  await ann.services.messageSender.send(old.did, { body: 'seen' });
  await eventually(() => expect(ann.thread(old.did).at(-1)?.status).toBe('delivered'));
  const seedHex = await old.services.session!.crypto.exportPrivateKey();
  old.close();
  for (const body of ['one', 'two', 'three']) await ann.services.messageSender.send(old.did, { body });

  const bob = await start('Bob', { seedHex });
  expect(bob.did).toBe(old.did);
  await eventually(() => expect(bodies(bob, ann)).toEqual(['one', 'two', 'three']));
});

test('messages can be read on the device that the user touched last, even if another device reconnects or somebody writes for the first time', async () => {
  const [laptop, ben, cal] = [await start('Ann'), await start('Ben'), await start('Cal')];
  await befriend(laptop, ben);
  const seedHex = await laptop.services.session!.crypto.exportPrivateKey();
  // Wait until the laptop has confirmed its messages to the gateway, because the phone would otherwise get them, too.
  await eventually(() => {
    const sent = gateway().frames.map(({ data }) => data.envelope as { recipient_did?: string } | undefined);
    const stored = gateway().frames.flatMap(({ did, data }) => (did === laptop.did && (data.saved as string[])) || []);
    expect(stored).toHaveLength(sent.filter((envelope) => envelope?.recipient_did === laptop.did).length);
  });
  const phone = await start('Ann', { seedHex });
  phone.store.set('contacts', laptop.store.get().contacts);
  const sentBy = (user: TestUser, device: TestUser) => expect(bodies(device, user));
  const framesOf = (kind: string) =>
    gateway().frames.filter(
      ({ did, action, data }) =>
        did === laptop.did && (action === kind || (data.envelope as { type?: string } | undefined)?.type === kind),
    ).length;
  const talk = async (device: TestUser, name: string) => {
    await device.touch();
    await device.services.messageSender.send(ben.did, { body: `from the ${name}` });
    await eventually(() => expect(bodies(ben, device)).toContain(`from the ${name}`));
    const answers = Array.from({ length: 10 }, (_, i) => `${name} ${i}`);
    for (const body of answers) await ben.services.messageSender.send(laptop.did, { body });
    await eventually(() => sentBy(ben, device).toEqual(expect.arrayContaining(answers)));
  };
  await talk(laptop, 'laptop');
  // Wait until the laptop has sent its receipts. All devices share one local storage in this test, so the phone would otherwise send them.
  await new Promise((done) => setTimeout(done, 2_000));
  await talk(phone, 'phone');
  expect(framesOf('SESSION_RESET')).toBe(0);

  await phone.services.stateSaver.save();
  phone.close();
  const bundles = framesOf('PublishBundle');
  gateway().cut(laptop.did);
  await eventually(() => expect(laptop.services.session!.gateway.isReady()).toBe(false));
  await eventually(() => expect(laptop.services.session!.gateway.isReady()).toBe(true));
  await ben.services.messageSender.send(laptop.did, { body: 'copper kettle' });
  cal.store.set('contacts', [{ did: laptop.did, name: 'Ann' }]);
  await cal.services.messageSender.send(laptop.did, { body: 'a first word' });
  await eventually(() => expect(cal.thread(laptop.did).at(-1)?.status).toBe('sent'));

  const opened = await start('Ann', { disk: phone.disk });
  await eventually(() => sentBy(ben, opened).toContain('copper kettle'));
  await eventually(() => sentBy(cal, opened).toContain('a first word'));
  expect([framesOf('SESSION_RESET'), framesOf('PublishBundle')]).toEqual([0, bundles]);

  opened.close();
  await laptop.touch();
  await ben.services.messageSender.send(laptop.did, { body: 'blue door' });
  await eventually(() => sentBy(ben, laptop).toContain('blue door'));
});

test('a chat shows that the friend is typing, without a notification', async () => {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  await befriend(ann, bob);
  const alerted = vi.spyOn(bob.services.incoming, 'arrived');
  const changed = vi.spyOn(bob.services.peerSignals, 'applyPeerTyping');

  await ann.services.sendControl(bob.did, encodeTypingControl(true));
  const sent = gateway().frames.findLast(({ did, action }) => did === ann.did && action === 'Relay')?.data;
  expect(sent).toMatchObject({ notify: false, envelope: { notify: false } });
  await eventually(() => expect(changed).toHaveBeenCalled());
  expect(alerted).not.toHaveBeenCalled();
});

test('a message that the gateway lost does not show as read when the reader has read later ones, and is sent again', async () => {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  await befriend(ann, bob);
  const send = (body: string) => ann.services.messageSender.send(bob.did, { body });
  const shown = () => ann.thread(bob.did).flatMap(({ isSystem, status }) => (isSystem ? [] : [status]));
  const seen: unknown[] = [];
  ann.store.subscribe(() => void seen.push(shown()));
  const { gateway } = bob.services.session!;
  async function drop(...texts: string[]) {
    for (const text of texts) {
      const dropped = new Promise<void>((drop) =>
        gateway.onIncomingMessage(async ({ envelope }) => void (envelope.notify === false || drop())),
      );
      await send(text);
      await dropped;
    }
    gateway.onIncomingMessage(bob.services.inboundDispatcher);
  }
  await drop('one');
  bob.store.set('activeContactDid', ann.did);
  bob.store.set('inThread', true);
  await send('two');
  await eventually(() => expect(shown()).toEqual(['read', 'read']));
  expect(seen).toContainEqual(['sent', 'read']);
  await drop('three', 'four');
  const { sendReaction } = createMessageActions({ ...ann, now: Date.now });
  await sendReaction(bob.did, ann.thread(bob.did).at(-1)!.id, '🙏');
  await send('five');
  await eventually(() => expect(shown()).toEqual(['read', 'read', 'read', 'read', 'read']));
  expect(seen).toContainEqual(['read', 'read', 'sent', 'sent', 'read']);
  expect(bodies(bob, ann)).toEqual(['one', 'two', 'three', 'four', 'five']);
  await eventually(() => expect(bob.thread(ann.did).at(-2)).toMatchObject({ reactions: [{ emoji: '🙏' }] }));
});

test('messages that arrive while their writer is blocked are never read, and do not appear after the block ends', async () => {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  await befriend(ann, bob);
  const send = (body: string) => ann.services.messageSender.send(bob.did, { body });
  const shown = () => ann.thread(bob.did).flatMap(({ isSystem, status }) => (isSystem ? [] : [status]));
  await send('before');
  await eventually(() => expect(shown()).toEqual(['delivered']));
  bob.store.set('blockedPeers', [{ did: ann.did, name: 'Ann' }]);
  const refuse = vi.spyOn(bob.services.inboundMessages, 'refuse');
  // So that his read receipts leave them out, Bob's app remembers the messages that arrived while Ann was blocked: the latest 100 one by
  // one, and earlier ones as ranges.
  const hidden = Array.from({ length: 102 }, (_, i) => `hidden ${i}`);
  for (const body of hidden) await send(body);
  await eventually(() => expect(refuse).toHaveBeenCalledTimes(hidden.length));
  bob.store.set('blockedPeers', []);
  bob.store.set('activeContactDid', ann.did);
  bob.store.set('inThread', true);
  for (const body of ['after', 'and later']) {
    await send(body);
    await eventually(() => expect(shown().at(-1)).toBe('read'));
  }
  expect(shown()).toEqual(['read', ...hidden.map(() => 'delivered'), 'read', 'read']);

  const first = ann.thread(bob.did)[1]!.id;
  await ann.services.messageOutbox.sendMissing(bob.did, [[first - 1, first]]);
  await send('last');
  await eventually(() => expect(bodies(bob, ann).at(-1)).toBe('last'));
  expect(bodies(bob, ann)).toEqual(['before', 'after', 'and later', 'last']);
});

test.each([
  ['cleared', 'clearChatLocal', 86_400],
  ['deleted', 'deleteConversationLocal', undefined],
] as const)(
  'an unsending that waits for a connection is still sent if the chat is %s meanwhile',
  async (_how, end, timer) => {
    const [ann, bob] = [await start('Ann'), await start('Bob')];
    await befriend(ann, bob);
    await ann.services.messageSender.send(bob.did, { body: 'oops' });
    await eventually(() => expect(bodies(bob, ann)).toEqual(['oops']));
    const { gateway } = ann.services.session!;
    gateway.disconnect();
    await ann.services.peerSignals.sendExpireSetting(bob.did, 86_400);
    const { sendRecall } = createMessageActions({ ...ann, now: Date.now });
    await sendRecall(bob.did, ann.thread(bob.did).find(({ isSystem }) => !isSystem)!);
    await ann.services.messageSender.send(bob.did, { body: 'never mind' });
    await ann.services.conversationActions[end](bob.did);
    gateway.connect();
    await eventually(() => expect(bob.thread(ann.did).find(({ isSystem }) => !isSystem)?.recalled).toBe(true));
    expect(bob.store.get().contacts[0]?.expireAfterSec).toBe(timer);
    expect([bodies(bob, ann).length, bodies(ann, bob)]).toEqual([1, []]);
  },
);

test('edits and reactions of a friend reach a tab that has not loaded the message, after the tab that had it was closed', async () => {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  await befriend(ann, bob);
  await ann.services.stateSaver.saveOrFail();
  const tab = await open('Ann', { disk: ann.disk });
  await ann.services.messageSender.send(bob.did, { body: 'see you' });
  await eventually(() => expect(bodies(bob, ann)).toEqual(['see you']));
  for (const body of ['at six', 'or not']) await bob.services.messageSender.send(ann.did, { body });
  await eventually(() => expect(bodies(ann, bob)).toEqual(['see you', 'at six', 'or not']));
  await ann.services.stateSaver.saveOrFail();
  ann.close();
  expect(bodies(tab, bob)).toEqual([]);

  const [{ id }, first, second] = bob.thread(ann.did).filter(({ isSystem }) => !isSystem) as [
    ChatMessage,
    ...ChatMessage[],
  ];
  const { sendReaction, sendEdit, sendRecall } = createMessageActions({ ...bob, now: Date.now });
  await sendEdit(ann.did, first!.id, 'at seven');
  await sendRecall(ann.did, second!);
  await tab.connect();
  await eventually(() => expect(bodies(tab, bob)).toEqual(['see you', 'at seven', '']));
  await sendReaction(ann.did, id, '👍');
  bob.services.receipts.read(ann.did, id);
  const row = () => tab.thread(bob.did).find((message) => message.id === id);
  await eventually(() =>
    expect(row()).toMatchObject({ status: 'read', reactions: [{ emoji: '👍', dids: [bob.did] }] }),
  );
});

test('a waiting reply is sent without the text of a quoted message that was unsent meanwhile, and the disk keeps no copy of it', async () => {
  const [ann, bob] = [await start('Ann'), await start('Bob')];
  await befriend(ann, bob);
  ann.services.session!.gateway.disconnect();
  const { messageSender, stateSaver } = ann.services;
  await messageSender.send(bob.did, { body: 'the PIN is 4711' });
  const secret = ann.thread(bob.did).at(-1)!;
  const reply = { id: secret.id, senderDid: ann.did, senderName: 'Ann', text: 'the PIN is 4711' };
  await messageSender.send(bob.did, { body: 'did you get it?', reply });

  await createMessageActions({ ...ann, now: Date.now }).sendRecall(bob.did, secret);
  await stateSaver.save();
  const kept = async () => JSON.stringify([...(await ann.disk.app.getMany({ prefix: '' as never }))]);
  await eventually(async () => expect(await kept()).not.toContain('4711'));
  expect(await kept()).toContain('did you get it?');

  ann.services.session!.gateway.connect();
  await eventually(() => expect(bodies(bob, ann)).toEqual(['did you get it?']));
  expect(decodeEnvelope(bob.thread(ann.did).at(-1)!.text).reply).toMatchObject({ id: secret.id, text: '' });
});
