import { type AddressInfo, createServer, type Socket } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { groupIdOf } from '../src/protocol/groups/groupId';
import { commit, founding } from './testing/groupCommits';
import { runGateway } from './testing/runGateway';
import { runPushService } from './testing/runPushService';
import { connectTestClient, type TestClient, testEnvelope } from './testing/testClient';

async function startPushService() {
  const service = await runPushService();
  onTestFinished(service.stop);
  return service;
}

const subscribe = async (client: TestClient, subscription: unknown, did = client.did) =>
  (await client.post('/push/subscribe', { did, subscription })).status;

/**
 * Ann is connected, and so is Bob, whose phone gets push notifications. `last` is a third person, who is offline. `pushedTo` waits for a
 * push to this person, which is sent last.
 */
async function start({ bobAnswers = true, clock = Date.now } = {}) {
  const gateway = await runGateway({ pushToLoopback: true, clock });
  const service = await startPushService();
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin, { autoPong: bobAnswers });
  const last = await connectTestClient(gateway.origin);
  // Bob and the third person are friends of Ann. Pushes about messages from friends are sent in order, and before all others. `pushedTo`
  // relies on that.
  await bob.befriend(ann.did);
  await last.befriend(ann.did);
  await subscribe(bob, service.subscription('bob'));
  await subscribe(last, service.subscription('last'));
  await last.close();
  let asked = 0;
  /**
   * Returns all push notifications that a phone has got so far. To be sure that none is still on its way, it has a push sent to another
   * phone, and waits for that one.
   */
  const pushedTo = async (name: string) => {
    ann.relay(testEnvelope(ann.did, last.did));
    asked++;
    await expect.poll(() => service.pushes.filter(({ to }) => to === 'last').length).toBe(asked);
    await ann.receipt();
    return service.pushes.filter(({ to }) => to === name).map(({ body }) => body);
  };
  return { gateway, service, ann, bob, pushedTo };
}

/** Stops the clock, so that only the test moves it. Otherwise, on a busy machine, the seconds that the test needs would count, too. */
function stopTime() {
  const [time, elapsed] = [Date.now(), performance.now()];
  vi.spyOn(performance, 'now').mockReturnValue(elapsed);
  onTestFinished(() => void vi.restoreAllMocks());
  return () => time;
}

test('a push wakes a person who is offline, contains nothing of the message, and is sent once', async () => {
  const { gateway, service, ann, bob, pushedTo } = await start();
  const { publicKey } = await (await fetch(`${gateway.origin}/push/vapid-public-key`)).json();
  expect(publicKey).toMatch(/^[\w-]{87}$/);
  expect(await subscribe(bob, service.subscription('bob'), ann.did)).toBe(401);

  // Bob's app confirms this message, so he gets no push notification, not even after eleven seconds.
  const envelope = testEnvelope(ann.did, bob.did);
  const asked = new Promise((resolve) => bob.socket.once('ping', resolve));
  ann.relay(envelope);
  await asked;
  await bob.receipt();
  await gateway.advance(11_000);
  await bob.close();
  ann.relay(envelope);
  ann.relay(testEnvelope(ann.did, bob.did, { notify: false }));
  expect(await pushedTo('bob')).toEqual([]);
  ann.relay(testEnvelope(ann.did, bob.did));
  const [push, ...more] = await pushedTo('bob');
  expect([push, more]).toEqual([{ w: expect.stringMatching(/^[\w-]{22}$/), p: 0 }, []]);
  expect(service.pushes[0]!.key).toBe(publicKey);
  const wake = await (await fetch(`${gateway.origin}/wake/${push!.w}`)).json();
  expect(wake).toEqual({ sender_did: ann.did, is_call: false, call_mode: '' });
});

test('a newer push about messages of the same person replaces the older one, and push services cannot tell who that person is', async () => {
  const { service, ann, bob, pushedTo } = await start();
  await bob.close();
  for (let i = 1; i <= 2; i++) {
    ann.relay(testEnvelope(ann.did, bob.did));
    expect(await pushedTo('bob')).toHaveLength(i);
  }
  const topicsOf = (name: string) => service.pushes.filter(({ to }) => to === name).map(({ topic }) => topic);
  const [first, second] = topicsOf('bob');
  expect(first).toMatch(/^[\w-]{32}$/);
  expect(second).toBe(first);
  expect(topicsOf('last')).not.toContain(first);
});

test('a push that the push service refuses is sent later, unless its reader has come online meanwhile', async () => {
  const { gateway, service, ann, bob, pushedTo } = await start();
  const cal = await connectTestClient(gateway.origin);
  await subscribe(cal, service.subscription('cal'));
  await Promise.all([bob.close(), cal.close()]);
  service.state.isAway = true;
  for (const { did } of [bob, bob, cal]) ann.relay(testEnvelope(ann.did, did));
  await ann.receipt();
  await expect.poll(() => service.state.refused).toBe(2);
  service.state.isAway = false;
  const back = await connectTestClient(gateway.origin, { identity: cal.identity });
  const { data } = await back.next('INCOMING_MESSAGE');
  await back.receipt([data.delivery_id!]);
  await back.close();
  await gateway.advance(4_000);
  // Bob has two messages, but gets only one push notification.
  await expect.poll(() => service.pushes.map(({ to }) => to)).toEqual(['bob']);
  await gateway.advance(14_000);
  expect([await pushedTo('bob'), await pushedTo('cal')].map(({ length }) => length)).toEqual([1, 0]);
});

test('a push about a group message names the group only if the message’s writer is a member', async () => {
  const { gateway, service, ann, bob, pushedTo } = await start();
  await bob.close();
  const group = groupIdOf(ann.did, 'r');
  await commit(ann, group, founding([bob.did]));
  for (const group_id of [group, 'did:quor:group:ffffffffffffffff'])
    ann.send({
      action: 'RelayFanout',
      data: { recipients: [bob.did], envelope: { type: 'GROUP_FANOUT', sender_did: ann.did, group_id }, notify: true },
    });
  await expect.poll(() => service.pushes.length).toBe(2);
  // This message is sent only after the first push notifications have arrived. Otherwise it would be joined with the push of the same
  // conversation.
  ann.relay({ ...testEnvelope(ann.did, bob.did), group_id: group });
  await expect.poll(() => service.pushes.length).toBe(3);
  const wakes = (await pushedTo('bob')).map(async ({ w }) => (await fetch(`${gateway.origin}/wake/${w}`)).json());
  const threads = (await Promise.all(wakes)).map(({ sender_did }) => sender_did);
  expect(threads.sort()).toEqual([group, group, ann.did].sort());
});

test('a phone gets pushes for the last account that subscribed it, until the push service says that the subscription has ended', async () => {
  const { gateway, service, ann, bob, pushedTo } = await start();
  const eve = await connectTestClient(gateway.origin);
  await eve.befriend(ann.did);
  expect(await subscribe(eve, service.subscription('bob'))).toBe(200);
  await Promise.all([bob.close(), eve.close()]);
  ann.relay(testEnvelope(ann.did, bob.did));
  expect(await pushedTo('bob')).toEqual([]);
  service.gone.add('bob');
  ann.relay(testEnvelope(ann.did, eve.did));
  expect(await pushedTo('bob')).toHaveLength(1);
  ann.relay(testEnvelope(ann.did, eve.did));
  expect(await pushedTo('bob')).toHaveLength(1);
});

test('a client that answers no pings for ten seconds counts as offline', async () => {
  const { gateway, ann, bob, pushedTo } = await start({ bobAnswers: false, clock: stopTime() });
  const call = { kind: 'call', call_id: 'c1', mode: 'audio' };
  ann.relay(testEnvelope(ann.did, bob.did));
  ann.relay(testEnvelope(ann.did, bob.did, { ...call, call_action: 'invite' }));
  await ann.receipt();
  await gateway.advance(9_000);
  expect(await pushedTo('bob')).toEqual([]);
  // The caller cancels the call before the gateway notices that Bob does not answer, so the phone must not ring.
  ann.relay(testEnvelope(ann.did, bob.did, { ...call, call_action: 'cancel', notify: false }));
  await ann.receipt();
  await gateway.advance(1_500);
  expect(await pushedTo('bob')).toEqual([{ w: expect.any(String), p: 0 }]);
  await ann.next('OFFLINE_QUEUED', ({ recipient_did }) => recipient_did === bob.did);
});

test('if a page was closed or frozen before it stored a message, a push notification is sent, even if its browser still answers pings', async () => {
  const { gateway, ann, bob, pushedTo } = await start({ clock: stopTime() });
  const toldOfBob = () => ann.events.some((one) => one.event === 'OFFLINE_QUEUED' && one.recipient_did === bob.did);
  const send = () => {
    ann.relay(testEnvelope(ann.did, bob.did));
    return bob.next('INCOMING_MESSAGE');
  };
  const later = async (ms: number) => {
    await gateway.advance(ms);
    return pushedTo('bob');
  };
  const { data } = await send();
  await bob.receipt([data.delivery_id!]);
  expect(await later(11_000)).toEqual([]);

  await send();
  expect(await later(9_000)).toEqual([]);
  // Bob's page is still running and sends a heartbeat, but it has not stored the message yet.
  await bob.receipt([]);
  const asked = new Promise((resolve) => bob.socket.once('ping', resolve));
  expect(await later(9_000)).toEqual([]);
  await asked;
  bob.send({ action: 'ListOnline' });
  await bob.next('ONLINE_PEERS');
  expect(await later(2_000)).toHaveLength(1);
  expect(await later(11_000)).toHaveLength(1);
  // Bob's connection is still open, so Ann is not told that he is away. His page may only be slow.
  expect(toldOfBob()).toBe(false);

  await send();
  await bob.close();
  expect(await later(4_000)).toHaveLength(1);
  expect(await later(2_000)).toHaveLength(2);
  expect(toldOfBob()).toBe(true);
});

test('a call rings until the person who is called comes online, or until it is cancelled or too old', async () => {
  const { gateway, ann, bob, pushedTo } = await start({ clock: stopTime() });
  await bob.close();
  const signal = (call_id: string, call_action: string) => {
    const notify = call_action === 'invite';
    const fields = { kind: 'call', call_id, call_action, is_call: notify, notify, mode: 'video' };
    ann.relay(testEnvelope(ann.did, bob.did, fields));
    return ann.receipt();
  };
  const aMinuteLater = async () => {
    for (let i = 0; i < 10; i++) {
      await gateway.advance(6_000);
      await ann.receipt();
    }
    return pushedTo('bob');
  };

  await signal('c1', 'invite');
  await signal('c1', 'ice');
  const [first, ...more] = await aMinuteLater();
  expect(first).toEqual({ w: expect.any(String), c: true, m: 'video', p: 0 });
  // Each push notification is sent on a connection of its own, so they may arrive in any order.
  expect(more.sort((a, b) => Number(a.p) - Number(b.p))).toEqual([1, 2, 3, 4, 5, 6, 7].map((p) => ({ ...first, p })));
  await signal('c2', 'invite');
  await signal('c2', 'cancel');
  expect(await aMinuteLater()).toHaveLength(9);
  await signal('c3', 'invite');
  await (await connectTestClient(gateway.origin, { identity: bob.identity })).receipt();
  expect(await aMinuteLater()).toHaveLength(10);
});

test('who can make the phone of an offline person ring, and who learns that the person is offline, depends on this person’s presence settings', async () => {
  const { gateway, service, ann, pushedTo } = await start();
  const eve = await connectTestClient(gateway.origin);
  const shown = { mode: 'mutual', allow: [ann.did], friends: [] } as const;
  for (const [what, said, ringing, hearing, asking] of [
    ['seen by friends', shown, [ann], [ann], true],
    ['seen in a rounded way', { ...shown, mode: 'fuzzy' }, [ann], [], false],
    ['hidden', { mode: 'hidden', allow: [], friends: [ann.did] }, [ann], [], false],
    ['unknown to the gateway', undefined, [ann, eve], [], true],
  ] as const) {
    const bob = await connectTestClient(gateway.origin);
    if (said) bob.send({ action: 'Presence', data: said as never });
    await subscribe(bob, service.subscription(what.replaceAll(' ', '-')));
    await bob.receipt();
    await bob.close();
    const hears = (client: TestClient) =>
      client.events.some((one) => one.event === 'OFFLINE_QUEUED' && one.recipient_did === bob.did);
    for (const caller of [ann, eve]) {
      const call = { kind: 'call', call_id: caller.did.slice(-16), call_action: 'invite', mode: 'audio' };
      caller.relay(testEnvelope(caller.did, bob.did, call));
      await caller.receipt();
      caller.relay(testEnvelope(caller.did, bob.did));
      await caller.receipt();
    }
    const woken = async () => {
      const pushes = await pushedTo(what.replaceAll(' ', '-'));
      return [pushes.filter(({ c }) => c).length, pushes.filter(({ c }) => !c).length];
    };
    // Ann's message and Eve's both wake Bob's phone, although Eve is a stranger.
    await expect.poll(woken, { message: what }).toEqual([ringing.length, 2]);
    expect([ann, eve].filter(hears), what).toEqual(hearing);
    eve.relay({ ...testEnvelope(eve.did, bob.did), type: 'FRIEND_REQUEST' } as never);
    await eve.receipt();
    expect(hears(eve), what).toBe(asking);
    expect(await pushedTo(what.replaceAll(' ', '-')), what).toHaveLength(ringing.length + 3);
  }
});

test('thousands of messages from one person cause fewer pushes, and do not delay another person’s call', async () => {
  const { gateway, ann, bob, service, pushedTo } = await start();
  const eve = await connectTestClient(gateway.origin);
  await bob.close();
  for (let i = 0; i < 1_500; i++) eve.relay(testEnvelope(eve.did, bob.did));
  await eve.receipt();
  ann.relay(testEnvelope(ann.did, bob.did, { kind: 'call', call_id: 'c', call_action: 'invite', mode: 'audio' }));
  await expect.poll(() => service.pushes.some(({ body }) => body.c)).toBe(true);
  const woken = (await pushedTo('bob')).length;
  expect([woken > 1, woken < 1_500]).toEqual([true, true]);
});

test('even after a flood of messages to a frozen page, a friend’s message causes a push to the reader’s phone', async () => {
  const { gateway, service, ann, bob } = await start({ bobAnswers: false });
  const eve = await connectTestClient(gateway.origin);
  for (let i = 0; i < 1_100; i++) eve.relay(testEnvelope(eve.did, bob.did));
  await eve.receipt();
  ann.relay(testEnvelope(ann.did, bob.did));
  await ann.receipt();
  await gateway.advance(11_000);
  const senders = () =>
    Promise.all(
      service.pushes.map(
        async ({ body }) => (await (await fetch(`${gateway.origin}/wake/${body.w}`)).json()).sender_did,
      ),
    );
  await expect.poll(senders).toContain(ann.did);
});

test('a push service with endless or unexpected answers does not keep the gateway busy', async () => {
  const { gateway, service, ann, bob } = await start();
  const answers = ['101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: any', '201 Created'];
  const lines: Socket[] = [];
  const host = createServer((line) => {
    const answer = answers[lines.length];
    lines.push(line);
    line.on('error', () => {});
    line.once('data', () => line.write(`HTTP/1.1 ${answer}\r\n\r\n`, goOn));
    /** Simulates a push service that sends data without end. */
    function goOn() {
      if (lines.length > 1 && !line.destroyed) line.write(Buffer.alloc(1_000_000), goOn);
    }
  });
  await new Promise<void>((resolve) => host.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void host.close());
  const endpoint = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  await subscribe(bob, { ...service.subscription('bob'), endpoint });
  await bob.close();
  ann.relay(testEnvelope(ann.did, bob.did));
  await expect.poll(() => lines[0]?.destroyed).toBe(true);
  await expect
    .poll(async () => {
      await gateway.advance(4_000);
      return lines[1]?.destroyed;
    })
    .toBe(true);
  expect(lines[1]!.bytesWritten).toBeLessThan(100_000_000);
});

test('the gateway refuses push subscriptions that are malformed or have an address in its own network', async () => {
  const gateway = await runGateway();
  const client = await connectTestClient(gateway.origin);
  const { subscription } = await startPushService();
  const { keys } = subscription('x');
  const endpoints = [
    'http://push.example.org/1',
    'https://127.0.0.1/1',
    'https://[::1]/1',
    'https://[::ffff:10.0.0.1]/1',
    'https://2130706433/1',
    'https://localhost/1',
    'fcm://token',
    `https://${'a.'.repeat(130)}org/1`,
    7,
  ];
  for (const endpoint of endpoints) expect(await subscribe(client, { endpoint, keys }), String(endpoint)).toBe(400);
  expect(await subscribe(client, { endpoint: 'https://push.example.org/1', keys: { ...keys, auth: 'x' } })).toBe(400);
  expect(await subscribe(client, { endpoint: 'https://push.example.org/1', keys })).toBe(200);
});

test('if a push service refuses a push at first, the gateway does not send it again once an open page of the reader has stored the message', async () => {
  const { gateway, service, ann, bob, pushedTo } = await start({ bobAnswers: false });
  service.state.isAway = true;
  ann.relay(testEnvelope(ann.did, bob.did));
  const { data } = await bob.next('INCOMING_MESSAGE');
  await gateway.advance(11_000);
  await expect.poll(() => service.state.refused).toBe(1);
  await bob.receipt([data.delivery_id!]);
  service.state.isAway = false;
  await gateway.advance(4_000);
  expect(await pushedTo('bob')).toEqual([]);
});
