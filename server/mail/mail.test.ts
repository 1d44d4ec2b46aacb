import { expect, test } from 'vitest';
import type { Did } from '../../src/foundation/records';
import type { GatewayAction } from '../../src/gateway/wire';
import { asIfKilled, runGateway, temporaryFolder } from '../testing/runGateway';
import { connectTestClient, createTestIdentity, type TestClient, testEnvelope } from '../testing/testClient';

type Said = Extract<GatewayAction, { action: 'Presence' }>['data'];
const texts = (client: TestClient) => client.mail().map(({ envelope }) => (envelope as { text?: string }).text);
const numbered = (from: Did, to: Did, count: number, fields = {}) =>
  Array.from({ length: count }, (_, i) => testEnvelope(from, to, { text: String(i), ...fields }));

test('an envelope for a person who is away survives a kill and restart of the gateway, and arrives once', async () => {
  const dataDir = temporaryFolder();
  const first = await runGateway({ dataDir });
  const ann = await connectTestClient(first.origin);
  const bob = createTestIdentity();
  const before = Date.now();
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'hello' }));
  await ann.receipt();
  const after = Date.now();

  const second = await runGateway({ dataDir: asIfKilled(dataDir) });
  expect(second.did).toBe(first.did);
  await second.advance(60_000);
  const client = await connectTestClient(second.origin, { identity: bob });
  const { data } = await client.next('INCOMING_MESSAGE');
  expect(data.relayed_at).toBeGreaterThanOrEqual(before);
  expect(data.relayed_at).toBeLessThanOrEqual(after);
  await client.receipt();
  await client.close();
  const again = await connectTestClient(second.origin, { identity: bob });
  await again.receipt();
  expect([client.mail().length, again.mail()]).toEqual([1, []]);
});

test('an envelope that the gateway lost when it was killed gets the same delivery id when its sender sends it again', async () => {
  const dataDir = temporaryFolder();
  const first = await runGateway({ dataDir });
  const ann = await connectTestClient(first.origin);
  const bob = await connectTestClient(first.origin);
  const left = asIfKilled(dataDir);
  const envelope = testEnvelope(ann.did, bob.did);
  ann.relay(envelope);
  const { data } = await bob.next('INCOMING_MESSAGE');

  // This gateway was killed before it wrote the envelope to the disk. The sender has no confirmation, and so sends the envelope again.
  const second = await runGateway({ dataDir: left });
  const sender = await connectTestClient(second.origin, { identity: ann.identity });
  const recipient = await connectTestClient(second.origin, { identity: bob.identity });
  sender.relay(envelope);
  expect((await recipient.next('INCOMING_MESSAGE')).data.delivery_id).toBe(data.delivery_id);
});

test('a group message that reached only some members before a crash has the same time for all when it is sent again soon', async () => {
  const gateway = await runGateway();
  const [ann, bob, cal] = [
    await connectTestClient(gateway.origin),
    await connectTestClient(gateway.origin),
    await connectTestClient(gateway.origin),
  ];
  // Ann is a friend of Bob and a stranger to Cal. With PostgreSQL, messages from friends and from strangers are stored separately, so Ann's
  // message to both is stored in two parts.
  await bob.befriend(ann.did);
  const times: number[] = [];
  for (const laterMs of [0, 30_000, 600_000]) {
    await gateway.advance(laterMs);
    const envelope = { type: 'GROUP_FANOUT', id: `sent ${laterMs}`, sender_did: ann.did } as never;
    for (const recipients of [[cal.did], [bob.did, cal.did]]) {
      ann.send({ action: 'RelayFanout', data: { envelope, recipients, notify: true } });
      await ann.receipt();
      await gateway.advance(laterMs);
    }
    const [atCal, atBob] = [await cal.next('INCOMING_MESSAGE'), await bob.next('INCOMING_MESSAGE')];
    times.push(atBob.data.relayed_at - atCal.data.relayed_at);
  }
  expect(times).toEqual([0, 0, expect.closeTo(600_000, -5)]);
});

test('an envelope that is sent again within a day is not delivered twice, also after a restart, but the same envelope to another person arrives', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir });
  let ann = await connectTestClient(gateway.origin);
  const [bob, eve] = [createTestIdentity(), createTestIdentity()];
  const withId = testEnvelope(ann.did, bob.did, { text: 'id' });
  const request = { ...testEnvelope(ann.did, bob.did, { text: 'no id' }), type: 'FRIEND_REQUEST', id: undefined };
  const sendBoth = async () => {
    ann.relay(withId);
    ann.relay(request as never);
    await ann.receipt();
  };
  await sendBoth();
  await sendBoth();
  const reader = await connectTestClient(gateway.origin, { identity: bob });
  await reader.receipt();
  await reader.receipt();
  expect(texts(reader)).toEqual(['id', 'no id']);
  await reader.close();

  gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  ann = await connectTestClient(gateway.origin, { identity: ann.identity });
  await gateway.advance(3_600_000);
  await sendBoth();
  // The gateway tells the sender when it first accepted the message. So the sender's app shows the message at the same place as the
  // reader's.
  const taken = ann.events.flatMap((one) => (one.event === 'HEARTBEAT_PONG' && one.taken) || []);
  expect(taken.map(([id, takenAt]) => [id, Date.now() - takenAt < 600_000])).toEqual([[withId.id, true]]);
  ann.relay({ ...withId, recipient_did: eve.did });
  await ann.receipt();
  const bobAgain = await connectTestClient(gateway.origin, { identity: bob });
  const eveClient = await connectTestClient(gateway.origin, { identity: eve });
  await eveClient.next('INCOMING_MESSAGE');
  await bobAgain.receipt();
  expect(texts(bobAgain)).toEqual([]);
  await bobAgain.close();
  await gateway.advance(25 * 3_600_000);
  ann = await connectTestClient(gateway.origin, { identity: ann.identity });
  await sendBoth();
  const nextDay = await connectTestClient(gateway.origin, { identity: bob });
  await nextDay.next('INCOMING_MESSAGE');
});

test.each([
  ['an edit', { notify: false, service: true }],
  ['a message', {}],
])(
  'after a kill and restart, the gateway still knows when it first accepted %s that the reader has already confirmed',
  async (_what, fields) => {
    const dataDir = temporaryFolder();
    const first = await runGateway({ dataDir });
    const [ann, bob] = [await connectTestClient(first.origin), await connectTestClient(first.origin)];
    const envelope = testEnvelope(ann.did, bob.did, fields);
    ann.relay(envelope);
    const { data } = await bob.next('INCOMING_MESSAGE');
    await bob.receipt([data.delivery_id!]);
    await ann.receipt();

    const second = await runGateway({ dataDir: asIfKilled(dataDir) });
    await second.advance(3_600_000);
    const again = await connectTestClient(second.origin, { identity: ann.identity });
    again.relay(envelope);
    await again.receipt();
    // The sender's app needs the time at which the message was first accepted. This time decides where the message stands in the
    // conversation, and how long the message can be edited.
    const taken = again.events.flatMap((one) => (one.event === 'HEARTBEAT_PONG' && one.taken) || []);
    expect(taken).toEqual([[envelope.id, expect.closeTo(data.relayed_at, -4)]]);
  },
);

test('if the connection breaks while waiting messages are sent, none of them is lost, and their order and ids stay the same', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const bob = createTestIdentity();
  for (const envelope of numbered(ann.did, bob.did, 70)) ann.relay(envelope);
  await ann.receipt();
  const cut = await connectTestClient(gateway.origin, { identity: bob });
  await cut.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === '25');
  gateway.cut(bob.did);
  await cut.closed;
  const client = await connectTestClient(gateway.origin, { identity: bob });
  // While waiting messages are being sent, new ones arrive. The recipient has to get them after all waiting ones.
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'live' }));
  await client.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === 'live');
  expect(texts(client)).toEqual([...Array.from({ length: 70 }, (_, i) => String(i)), 'live']);
  const ids = new Map(client.mail().map(({ delivery_id }, i) => [delivery_id, i]));
  expect(ids.size).toBe(71);
  expect(cut.mail().map(({ delivery_id }) => ids.get(delivery_id))).toEqual(cut.mail().map((_, i) => i));
});

test('envelopes that an app has not confirmed as saved stay at the gateway', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const bob = createTestIdentity();
  for (const envelope of numbered(ann.did, bob.did, 3)) ann.relay(envelope);
  await ann.receipt();

  const first = await connectTestClient(gateway.origin, { identity: bob });
  await first.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === '2');
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'live' }));
  await first.next('INCOMING_MESSAGE');
  const ids = first.mail().map(({ delivery_id }) => delivery_id!);
  await first.receipt([ids[0]!, ids[2]!, 'nonsense']);
  await first.close();

  const last = await connectTestClient(gateway.origin, { identity: bob });
  await last.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === 'live');
  expect(texts(last)).toEqual(['1', 'live']);
});

test('the gateway refuses envelopes with a forged sender, an unknown type or invalid recipients', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  const eve = createTestIdentity().did;
  const fanout = { type: 'GROUP_FANOUT', sender_did: ann.did, group_id: 'did:quor:group:0123456789abcdef' } as const;
  ann.relay(testEnvelope(eve, bob.did));
  ann.relay({ ...testEnvelope(eve, bob.did), type: 'FRIEND_REQUEST', action: 'accept' } as never);
  ann.relay({ ...testEnvelope(ann.did, bob.did), type: 'CHAT' } as never);
  ann.relay(testEnvelope(ann.did, 'did:quor:group:0123456789abcdef'));
  const send = (envelope: object, recipients: Did[]) =>
    ann.send({ action: 'RelayFanout', data: { envelope: envelope as never, recipients, notify: true } });
  send({ ...fanout, sk: { sender_did: eve } }, [bob.did]);
  send(fanout, [bob.did, ...Array.from({ length: 250 }, () => createTestIdentity().did)]);
  // Capital letters in a DID and spaces around it are ignored.
  const sent = { ...fanout, sender_did: ` ${ann.did.toUpperCase()}`, text: 'mine', extra: { kept: [1, null] } };
  send(sent, [bob.did, bob.did.toUpperCase(), ann.did, 'did:quor:agent:x', '']);
  const deep = testEnvelope(ann.did, bob.did, { deep: JSON.parse('['.repeat(1_200) + ']'.repeat(1_200)) });
  ann.relay(deep);
  // An envelope with very deeply nested JSON is refused, and its sender is told so.
  expect(await ann.receipt()).toContain(deep.id);
  await bob.receipt();
  expect(bob.mail().map(({ envelope }) => envelope)).toEqual([sent]);
  expect(ann.mail()).toEqual([]);
});

test('signals and pieces of files never push messages out of a full mailbox', async () => {
  const gateway = await runGateway({ mailboxCount: 40, mailboxBytes: 1_000_000 });
  const ann = await connectTestClient(gateway.origin);
  const bob = createTestIdentity();
  const before = await connectTestClient(gateway.origin, { identity: bob });
  await before.befriend(ann.did);
  await before.close();
  const send = async (envelopes: ReturnType<typeof numbered>) => {
    for (const envelope of envelopes) ann.relay(envelope);
    await ann.receipt();
  };
  await send(numbered(ann.did, bob.did, 20));
  await send([testEnvelope(ann.did, bob.did, { text: 'typing', notify: false })]);
  await send([testEnvelope(ann.did, bob.did, { text: 'key of a group', notify: false, service: true })]);
  await send(numbered(ann.did, bob.did, 60, { text: 'piece', notify: false, ct: 'x'.repeat(40_000) }));
  const full = await ann.next('MAILBOX_FULL');
  expect(full).toMatchObject({ recipient_did: bob.did, stored: true });
  expect(full.dropped).toBeGreaterThan(0);
  await send(numbered(ann.did, bob.did, 30, { text: 'late' }));
  await gateway.advance(61_000);
  await send([testEnvelope(ann.did, bob.did, { text: 'too late' })]);
  expect(await ann.next('MAILBOX_FULL')).toMatchObject({ stored: false });
  const services = numbered(ann.did, bob.did, 4, { text: 'unsend that', notify: false, service: true });
  for (const envelope of services) ann.relay(envelope);
  expect(await ann.receipt()).toEqual(services.slice(2).map(({ id }) => id));
  // If the mailbox of one member is full, the sender of a group message is not told, because all other members get the message.
  await gateway.advance(61_000);
  const toGroup = { ...testEnvelope(ann.did, bob.did), type: 'GROUP_FANOUT' } as const;
  ann.send({ action: 'RelayFanout', data: { recipients: [bob.did], envelope: toGroup, notify: true } });
  await ann.receipt();
  expect(ann.events.filter(({ event }) => event === 'MAILBOX_FULL')).toHaveLength(2);

  const client = await connectTestClient(gateway.origin, { identity: bob });
  await client.next('INCOMING_MESSAGE', () => client.mail().length === 42);
  expect(texts(client).slice(0, 20)).toEqual(Array.from({ length: 20 }, (_, i) => String(i)));
  expect(texts(client).slice(20)).toEqual([
    'key of a group',
    ...Array.from({ length: 19 }, () => 'late'),
    ...Array.from({ length: 2 }, () => 'unsend that'),
  ]);
});

test('a typing signal reaches a person who is connected, and is not kept for a person who is away', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  const typing = { text: 'typing', notify: false, fleeting: true };
  ann.relay(testEnvelope(ann.did, bob.did, typing));
  await bob.next('INCOMING_MESSAGE');
  await bob.receipt(bob.mail().map(({ delivery_id }) => delivery_id!));
  await bob.close();
  await ann.receipt();
  for (const envelope of numbered(ann.did, bob.did, 5, typing)) ann.relay(envelope);
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'hello' }));
  expect(await ann.receipt()).toBeUndefined();
  const client = await connectTestClient(gateway.origin, { identity: bob.identity });
  await client.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === 'hello');
  expect(texts(client)).toEqual(['hello']);
});

test.each([
  ['lets friends see when they are online', (friend: Did): Said => ({ mode: 'mutual', allow: [friend], friends: [] })],
  [
    'hides from everybody whether they are online',
    (friend: Did): Said => ({ mode: 'hidden', allow: [], friends: [friend] }),
  ],
] as const)(
  'with each presence setting, a stranger who fills a mailbox does not keep out messages of friends: its owner %s',
  async (_, presence) => {
    const gateway = await runGateway({ mailboxCount: 20 });
    const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
    const bob = await connectTestClient(gateway.origin);
    bob.send({ action: 'Presence', data: presence(ann.did) });
    await bob.receipt();
    await bob.close();
    ann.relay(testEnvelope(ann.did, bob.did, { text: 'before' }));
    await ann.receipt();
    const flood = numbered(eve.did, bob.did, 30);
    for (const envelope of flood) eve.relay(envelope);
    expect(await eve.receipt()).toEqual(flood.slice(19).map(({ id }) => id));
    expect(await eve.receipt()).toBeUndefined();
    ann.relay(testEnvelope(ann.did, bob.did, { text: 'after' }));
    ann.relay(testEnvelope(ann.did, bob.did, { kind: 'call', call_id: 'c', call_action: 'end', notify: false }));
    expect(await ann.receipt()).toBeUndefined();

    const client = await connectTestClient(gateway.origin, { identity: bob.identity });
    await client.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === 'after');
    expect(texts(client).slice(0, 2)).toEqual(['before', '0']);
    // A full mailbox shows that Bob is away. So the gateway sends this notice only to people who may see whether Bob is online.
    const hasHeard = ann.events.some(({ event }) => event === 'MAILBOX_FULL');
    expect(hasHeard).toBe(presence(ann.did).mode === 'mutual');
  },
);

test('expired envelopes take no space in a full mailbox, and people who have never connected have a smaller mailbox', async () => {
  const gateway = await runGateway({ mailboxCount: 250 });
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const bob = await connectTestClient(gateway.origin);
  bob.send({ action: 'PublishBundle', data: { bundle: { identity_key: bob.identity.identityKey } } });
  await bob.next('BUNDLE_STORED');
  await bob.close();
  const signal = { kind: 'call', call_id: 'c', call_action: 'end' };
  for (const envelope of numbered(eve.did, bob.did, 260, signal)) eve.relay(envelope);
  expect(await eve.receipt()).toHaveLength(10);
  ann.relay(testEnvelope(ann.did, bob.did));
  expect(await ann.receipt()).toHaveLength(1);
  await gateway.advance(61_000);
  ann.relay(testEnvelope(ann.did, bob.did));
  expect(await ann.receipt()).toBeUndefined();

  for (const envelope of numbered(eve.did, createTestIdentity().did, 210)) eve.relay(envelope);
  expect(await eve.receipt()).toHaveLength(10);
});

test('a sender who has used up their storage space can store nothing more until readers have fetched some of the messages', async () => {
  const said: string[] = [];
  const gateway = await runGateway({ textQuotaBytes: 100_000, log: (line) => said.push(line) });
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const bob = createTestIdentity();
  const copy = { quor_id: 'eve', did: eve.did, auth_token: 'token', encrypted_blob: 'x'.repeat(50_000) };
  const envelopes = numbered(eve.did, bob.did, 3, { ct: 'x'.repeat(40_000) });
  for (const envelope of envelopes) {
    eve.relay(envelope);
    await eve.receipt();
  }
  const tryAgain = () => {
    eve.relay(envelopes[2]!);
    return eve.receipt();
  };
  expect(await tryAgain()).toEqual([envelopes[2]!.id]);
  expect((await eve.post('/quorid/vault/put', copy)).status).toBe(507);
  expect(said).toEqual([expect.stringContaining(`${eve.did.slice(0, 17)}… has filled`)]);
  ann.relay(testEnvelope(ann.did, bob.did));
  expect(await ann.receipt()).toBeUndefined();

  const client = await connectTestClient(gateway.origin, { identity: bob });
  await client.next('INCOMING_MESSAGE', () => client.mail().length === 3);
  await client.receipt();
  await expect.poll(tryAgain).toBeUndefined();
  expect((await eve.post('/quorid/vault/put', copy)).status).toBe(200);
});

test('an invitation to a call expires after seven minutes, and the other signals of the call after one minute', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const bob = createTestIdentity();
  const call = { kind: 'call', call_id: 'c1' };
  ann.relay(testEnvelope(ann.did, bob.did, { ...call, call_action: 'invite', text: 'invite' }));
  ann.relay(testEnvelope(ann.did, bob.did, { ...call, call_action: 'ice', notify: false, text: 'ice' }));
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'hello' }));
  await ann.receipt();
  const readAfter = async (ms: number) => {
    await gateway.advance(ms);
    const client = await connectTestClient(gateway.origin, { identity: bob });
    await client.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: string }).text === 'hello');
    await client.close();
    return texts(client);
  };
  expect(await readAfter(61_000)).toEqual(['invite', 'hello']);
  expect(await readAfter(7 * 60_000)).toEqual(['hello']);
});

test('a person whose app is still receiving older messages does not count as away', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const { identity, befriend, close } = await connectTestClient(gateway.origin);
  await befriend(ann.did);
  await close();
  for (const envelope of numbered(ann.did, identity.did, 35, { ct: '.'.repeat(100_000) })) ann.relay(envelope);
  await ann.next('OFFLINE_QUEUED');
  await ann.receipt();
  const bob = await connectTestClient(gateway.origin, { identity, autoPong: false });
  ann.relay(testEnvelope(ann.did, bob.did));
  await ann.receipt();
  const answered = new Set(['']);
  async function answerLate(ping: Buffer | string) {
    const id = String(ping);
    if (answered.has(id)) return;
    answered.add(id);
    await gateway.advance(6_000);
    bob.socket.pong(id);
  }
  bob.socket.on('ping', answerLate);
  // Answers the first ping, which may have been sent before this test began to listen for pings.
  await answerLate('1');
  await expect.poll(() => bob.mail().length).toBe(36);
  await ann.receipt();
  expect(ann.events.filter((one) => one.event === 'OFFLINE_QUEUED')).toHaveLength(1);
});

test('a flood of envelopes from a stranger does not delay messages of a friend on a slow connection', async () => {
  const gateway = await runGateway();
  const [stranger, friend] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const { identity, befriend, close } = await connectTestClient(gateway.origin);
  await befriend(friend.did);
  await close();
  const flood = numbered(stranger.did, identity.did, 40, { ct: '.'.repeat(100_000) });
  for (const envelope of flood.slice(0, 20)) stranger.relay(envelope);
  await stranger.receipt();
  // This client answers no pings. So the gateway has to assume that the connection is slow, and sends only about a megabyte of the waiting
  // envelopes.
  const reader = await connectTestClient(gateway.origin, { identity, autoPong: false });
  for (const envelope of flood.slice(20)) stranger.relay(envelope);
  await stranger.receipt();
  const toGroup = (fields: object) =>
    friend.send({
      action: 'RelayFanout',
      data: {
        recipients: [reader.did],
        envelope: { ...testEnvelope(friend.did, reader.did, { ...fields }), type: 'GROUP_FANOUT' },
        notify: false,
      } as never,
    });
  toGroup({ text: 'reaction', notify: false });
  toGroup({ text: 'to the group' });
  friend.relay(testEnvelope(friend.did, reader.did, { text: 'to the reader' }));
  await expect.poll(() => texts(reader).slice(-2)).toEqual(['to the group', 'to the reader']);
  expect(texts(reader).length).toBeLessThan(20);

  reader.socket.on('ping', (id) => reader.socket.pong(id));
  reader.socket.pong('1');
  await expect.poll(() => texts(reader).length).toBe(43);
  const others = texts(reader).filter((text) => !text?.startsWith('to the'));
  // The friend's reaction may belong to a message that is still waiting behind the stranger's envelopes. So it does not overtake them.
  expect(others).toEqual([...flood.keys(), 'reaction'].map(String));
});

test('hundreds of small waiting envelopes are sent together, without waiting for answers from the client', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const { identity, send, next, close } = await connectTestClient(gateway.origin);
  send({ action: 'PublishBundle', data: { bundle: { identity_key: identity.identityKey, keys: {} } } });
  await next('BUNDLE_STORED');
  await close();
  for (const envelope of numbered(ann.did, identity.did, 500)) ann.relay(envelope);
  await ann.receipt();
  const bob = await connectTestClient(gateway.origin, { identity, autoPong: false });
  await expect.poll(() => bob.mail().length).toBe(500);
});

test('the sender of a message is told once that its reader is away, and again only after the reader was online', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  const { identity: bob, befriend, close } = await connectTestClient(gateway.origin);
  await befriend(ann.did);
  await close();
  const notices = () => ann.events.filter((one) => one.event === 'OFFLINE_QUEUED').length;
  ann.relay(testEnvelope(ann.did, bob.did, { notify: false }));
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'an invitation to a group', service: true }));
  await ann.receipt();
  expect(notices()).toBe(0);
  for (const envelope of numbered(ann.did, bob.did, 3)) ann.relay(envelope);
  await ann.receipt();
  expect(notices()).toBe(1);
  const { wake_id } = await ann.next('OFFLINE_QUEUED');
  expect(await (await fetch(`${gateway.origin}/wake/${wake_id}`)).json()).toMatchObject({ sender_did: ann.did });
  // Push services keep a push notification for at most 28 days. After that, no phone can ask any more who has sent the message, so the
  // gateway forgets it, too.
  await gateway.advance(29 * 86_400_000);
  expect((await fetch(`${gateway.origin}/wake/${wake_id}`)).status).toBe(404);

  const client = await connectTestClient(gateway.origin, { identity: bob });
  await client.close();
  const again = await connectTestClient(gateway.origin, { identity: ann.identity });
  again.relay(testEnvelope(ann.did, bob.did));
  await again.next('OFFLINE_QUEUED');
});

test('at most 500 envelopes are removed from a full mailbox to make space for a new one, because other senders wait meanwhile', async () => {
  const gateway = await runGateway({ mailboxBytes: 400_000 });
  const ann = await connectTestClient(gateway.origin);
  const { identity, did, send, next, close } = await connectTestClient(gateway.origin);
  send({ action: 'PublishBundle', data: { bundle: { identity_key: identity.identityKey, keys: {} } } });
  await next('BUNDLE_STORED');
  await close();
  for (const envelope of numbered(ann.did, did, 900, { notify: false })) ann.relay(envelope);
  await ann.receipt();
  const tries: number[][] = [];
  for (let i = 0; i < 2; i++) {
    ann.relay(testEnvelope(ann.did, did, { ct: '.'.repeat(370_000) }));
    const refused = await ann.receipt();
    const [row] = await gateway.store.query<{ n: number }>('SELECT count(*) AS n FROM mail');
    tries.push([refused?.length ?? 0, Number(row!.n)]);
  }
  expect(tries).toEqual([
    [1, 400],
    [0, expect.any(Number)],
  ]);
});
