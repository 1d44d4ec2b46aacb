/*
 * Checks that pushes which could not be sent at once wait in the database and are sent later, once
 * for each conversation. Three of the tests run gateways against a local push service:
 * `service.state.isAway` makes it refuse, and `service.pushes` lists what it has accepted. Time
 * moves on by `gateway.advance`, and the tests then poll until the effects have reached the
 * database or the push service. The second test calls `createLatePushes` itself, with the store of
 * a gateway, a clock that it moves by hand, and simple replacements for the rest.
 */
import { expect, inject, onTestFinished, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { createLatePushes } from './latePushes';
import { runGateway, runSiblings, temporaryFolder } from './testing/runGateway';
import { runPushService } from './testing/runPushService';
import { connectTestClient, type TestClient, testEnvelope } from './testing/testClient';

const OFFLINE_RECIPIENTS_IN_TEST = 12;

test('after a push service refused everything for ten minutes, all phones are woken, even if the gateway restarted meanwhile', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir, pushToLoopback: true });
  const service = await runPushService();
  onTestFinished(service.stop);
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const away: TestClient[] = [];
  for (let i = 0; i < OFFLINE_RECIPIENTS_IN_TEST; i++) {
    const one = await connectTestClient(gateway.origin);
    await one.befriend(ann.did);
    // The number comes back as `to` in the pushes to this phone, so `0` is the phone of `reader`.
    await one.post('/push/subscribe', { did: one.did, subscription: service.subscription(String(i)) });
    await one.close();
    away.push(one);
  }
  const [reader, called] = away;

  service.state.isAway = true;
  const call = { kind: 'call', call_id: 'c', call_action: 'invite', mode: 'audio' };
  ann.relay(testEnvelope(ann.did, called!.did, call));
  for (let minute = 0; minute < 10; minute++) {
    for (const { did } of away) {
      // This is so in minutes 0, 3, 6 and 9. Each person thus gets four messages from Ann and one
      // from Eve, in two conversations.
      if (minute % 3 === 0) ann.relay(testEnvelope(ann.did, did));
      if (minute === 5) eve.relay(testEnvelope(eve.did, did));
    }
    expect([await ann.receipt(), await eve.receipt()]).toEqual([undefined, undefined]);
    // Four steps of 15 seconds make one minute. Ann's 12 conversations alone, tried once in each
    // of the 40 steps, would cause 480 refusals, far more than the limit below.
    for (let i = 0; i < 4; i++) await gateway.advance(15_000);
  }
  // The gateway has stored these push notifications, and will send them itself. So it has noted for each message that no other gateway has
  // to send one.
  const unwoken = `SELECT 1 FROM mail WHERE ${inject('postgresUrl') ? 'wake IS NOT NULL' : 'unwoken = 1'}`;
  await expect.poll(() => gateway.store.query(unwoken)).toEqual([]);
  // While the push service refuses everything, the gateway tries it only now and then, and not once for each person.
  expect(service.state.refused).toBeLessThan(150);
  const back = await connectTestClient(gateway.origin, { identity: reader!.identity });
  await back.receipt();
  // Handing back the delivery ids empties this person's mailbox. The poll below waits for that, so
  // that the restarted gateway finds nothing unread here.
  await back.receipt(back.mail().map(({ delivery_id }) => delivery_id!));
  await back.close();
  const left = () => gateway.store.query('SELECT 1 FROM mail WHERE recipient = ?', back.did);
  await expect.poll(left).toEqual([]);
  await gateway.stop();
  gateway = await runGateway({ dataDir, pushToLoopback: true });
  await gateway.advance(15_000);
  expect(service.pushes).toEqual([]);

  service.state.isAway = false;
  const heard = () => service.pushes.map(({ to, topic }) => `${to} ${topic}`).sort();
  await expect
    .poll(async () => {
      await gateway.advance(15_000);
      // Counts different pairs of phone and topic: 11 phones, without that of `reader`, with one
      // conversation with Ann and one with Eve each, make 22.
      return new Set(heard()).size;
    })
    .toBe(2 * (OFFLINE_RECIPIENTS_IN_TEST - 1));
  // Goes on for ten more minutes, so that a second push for the same conversation would show up.
  for (let i = 0; i < 10; i++) await gateway.advance(60_000);
  // Each phone got one push notification for each conversation, but none for messages that its owner has read, and none for the call that
  // is over.
  expect(heard()).toEqual([...new Set(heard())]);
  expect(service.pushes.filter(({ to, body }) => to === '0' || body.c)).toEqual([]);
});

test('delayed pushes about messages from friends are sent first, and a phone whose pushes are refused delays no others', async () => {
  const { store } = await runGateway();
  const chores: (() => unknown)[] = [];
  let time = 0;
  const posted: string[] = [];
  let asked = 0;
  // Counts the queries that are still running, because `settle` has no other sign of work that
  // goes on in the background.
  const query: typeof store.query = async (...question) => {
    asked++;
    try {
      return await store.query(...question);
    } finally {
      asked--;
    }
  };
  // The sending chore does not wait for the pushes it has begun. So this waits until no query was
  // running in five turns of the event loop in a row; a running one starts the count again.
  const settle = async () => {
    for (let quiet = 0; quiet < 5; quiet = asked ? 0 : quiet + 1) await new Promise(setImmediate);
  };
  const late = createLatePushes({
    store: { query },
    mailbox: { areUnread: async (letters) => letters.map(() => true) },
    disk: { hasRoomFor: () => true },
    allowances: { hasRoom: () => true, use() {} },
    chores: { every: (_, run) => void chores.push(run), run: async () => {}, stop() {} },
    clock: { now: () => time, earliest: () => time },
    sockets: () => ({ isOnline: (did) => did === 'frozen' }),
    lifetimeMs: () => 1e9,
    // Room for more than one makes the service count as working, and each pass then takes at most
    // two pushes.
    roomAt: () => 2,
    async post({ did }) {
      posted.push(did);
      return did.endsWith('refused') ? 'refused' : 'taken';
    },
    report: (_, error) => expect.unreachable(String(error)),
  });
  const names = ['stranger 1', 'stranger 2', 'friend 1', 'friend refused', 'friend 2', 'friend 3'];
  for (const name of names)
    await late.add(
      {
        did: name as Did,
        sender: 's',
        phone: 'p',
        host: 'h',
        thread: 't',
        wake: 'w',
        letter: 1,
        isFriend: name.startsWith('f'),
      },
      'away',
    );
  const pass = async (ms: number) => {
    time += ms;
    const before = posted.length;
    // The first chore that `createLatePushes` registers is the one that sends what is due.
    await chores[0]!();
    await settle();
    return posted.slice(before);
  };
  // Three passes of two send all six. The strangers were stored first, so the order of storing
  // cannot be what puts the friends ahead. Both groups are sorted before they are compared,
  // because pushes that are due at the same time have no fixed order.
  const order = [...(await pass(1)), ...(await pass(1)), ...(await pass(1))];
  expect(order.slice(0, 4).sort()).toEqual(['friend 1', 'friend 2', 'friend 3', 'friend refused']);
  expect(order.slice(4).sort()).toEqual(['stranger 1', 'stranger 2']);
  // The first refusal came at 1 or 2 ms, so the next attempt is due 3,000 ms later. The passes run
  // at 2,003, 4,003, 7,003 and 17,003 ms. The second one is refused again and waits 3,000 * 4 =
  // 12,000 ms, until 16,003, so the third finds nothing and the fourth tries again.
  expect([await pass(2_000), await pass(2_000), await pass(3_000), await pass(10_000)]).toEqual([
    [],
    ['friend refused'],
    [],
    ['friend refused'],
  ]);

  // Added at 17,003 ms and due at once. The pass at 17,004 finds the person connected and
  // postpones the push by 12,000 ms, to 29,004. The pass at 18,004 is too early, and the one at
  // 29,004 sends it.
  await late.add(
    { did: 'frozen', sender: 's', phone: 'p', host: 'h', thread: 't', wake: 'w', letter: 1, isFriend: true },
    'away',
  );
  // This person is connected and may just be reading the message, so the push notification is only sent at the second attempt.
  expect([await pass(1), await pass(1_000), await pass(11_000)]).toEqual([[], [], ['frozen']]);
});

test('messages sent while the database was unavailable cause one push for each conversation, even if several gateways store them', async () => {
  const gateways = inject('postgresUrl')
    ? await runSiblings(2, { pushToLoopback: true })
    : [await runGateway({ pushToLoopback: true })];
  // Makes the database seem to have come back just now whenever the gateway asks, so the pushes
  // are collected first.
  for (const { store } of gateways) Object.assign(store, { returnedAt: () => performance.now() });
  const [first, last] = [gateways[0]!, gateways.at(-1)!];
  const service = await runPushService();
  onTestFinished(service.stop);
  const bob = await connectTestClient(first.origin);
  await bob.post('/push/subscribe', { did: bob.did, subscription: service.subscription('bob') });
  await bob.close();
  const ann = await connectTestClient(first.origin);
  // With Postgres, this is the same person at the other gateway, so each gateway stores one of the
  // two messages. Otherwise both connections lead to the same gateway.
  const again = await connectTestClient(last.origin, { identity: ann.identity });
  const letters = () => first.store.query<{ letter: number }>('SELECT letter FROM late_pushes');
  let before = 0;
  for (const writer of [ann, again]) {
    writer.relay(testEnvelope(ann.did, bob.did));
    // Waits until the stored push is about the new message. Otherwise the second message could be
    // sent before the first has reached the table.
    await expect.poll(async () => (await letters())[0]?.letter ?? 0).toBeGreaterThan(before);
    before = (await letters())[0]!.letter;
  }
  expect(service.pushes).toEqual([]);
  // The two messages must end in one push, and its row must be gone, so that no gateway sends it
  // again.
  await expect
    .poll(async () => {
      for (const gateway of gateways) await gateway.advance(5_000);
      return [service.pushes.length, (await letters()).length];
    })
    .toEqual([1, 0]);
});

test('a delayed push uses up storage space of the message’s sender until the phone is woken', async () => {
  const gateway = await runGateway({ pushToLoopback: true, textQuotaBytes: 20_000 });
  const service = await runPushService();
  onTestFinished(service.stop);
  service.state.isAway = true;
  const ann = await connectTestClient(gateway.origin);
  const readers: TestClient[] = [];
  for (let i = 0; i < 8; i++) {
    const reader = await connectTestClient(gateway.origin);
    await reader.befriend(ann.did);
    // One message to a reader with four phones needs four delayed pushes, so eight readers would
    // need 32 if there were no limit.
    for (const phone of ['a', 'b', 'c', 'd'])
      await reader.post('/push/subscribe', { did: reader.did, subscription: service.subscription(`${i} ${phone}`) });
    await reader.close();
    readers.push(reader);
    ann.relay(testEnvelope(ann.did, reader.did));
    await ann.receipt();
    // Wait until the gateway has stored the delayed pushes for this message. Otherwise it would not count them yet when it decides about
    // the next.
    await new Promise((resolve) => setTimeout(resolve, 500));
  }
  const waiting = async () => (await gateway.store.query('SELECT 1 FROM late_pushes')).length;
  // More than 4 shows that pushes for more than one message were stored, and fewer than 20 of the
  // possible 32 that Ann's storage space ran out.
  await expect.poll(waiting).toBeGreaterThan(4);
  expect(await waiting()).toBeLessThan(20);

  service.state.isAway = false;
  for (const { identity } of readers) {
    const reader = await connectTestClient(gateway.origin, { identity });
    await reader.receipt();
    await reader.receipt();
    await reader.close();
  }
  const room = () =>
    gateway.store.query<{ bytes: number }>('SELECT bytes FROM text_usage WHERE did = ? AND bytes <> 0', ann.did);
  // An empty second list means that no storage space is counted for Ann any more. It is polled
  // together with the rows, because deleting them gives the space back.
  await expect
    .poll(async () => {
      await gateway.advance(15_000);
      return [await waiting(), await room()];
    })
    .toEqual([0, []]);
});
