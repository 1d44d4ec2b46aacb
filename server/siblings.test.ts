/** Tests several gateways with one database. For people, it must make no difference which of these gateways they and their friends use. */
import { request } from 'node:http';
import { expect, inject, onTestFinished, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { groupIdOf } from '../src/protocol/groups/groupId';
import type { Gateway } from './gateway';
import { commit, founding } from './testing/groupCommits';
import { createDatabase, startPostgres } from './testing/postgres';
import { lockMailbox, runSiblings } from './testing/runGateway';
import { runPushService } from './testing/runPushService';
import { connectTestClient, createTestIdentity, type TestClient, testEnvelope } from './testing/testClient';

/** These tests need PostgreSQL. If it is not installed, they are skipped, and `preparePostgres` prints a note. */
const testWithPostgres = test.runIf(inject('postgresUrl'));

const show = (client: TestClient, allow: Did[], mode: 'mutual' | 'hidden' = 'mutual') =>
  client.send({ action: 'Presence', data: { mode, allow, friends: [] } });
async function list(client: TestClient) {
  client.send({ action: 'ListOnline' });
  return (await client.next('ONLINE_PEERS')).peers;
}

testWithPostgres(
  'members at different gateways see the changes of a group in the same order, and each change once',
  async () => {
    const gateways = await runSiblings(3);
    const people = await Promise.all(gateways.map(({ origin }) => connectTestClient(origin)));
    const ferns = groupIdOf(people[0]!.did, 'r');
    await commit(people[0]!, ferns, founding(people.map(({ did }) => did)));
    for (const one of people) await one.next('GROUP_COMMIT');
    const rounds = 20;
    await Promise.all(
      people.map(async (one, who) => {
        for (let i = 0; i < rounds; i++) await commit(one, ferns, { kind: 'rename', name: `${who} ${i}` });
      }),
    );
    const last = 1 + rounds * people.length;
    const logs = [];
    for (const one of people) {
      await one.next('GROUP_COMMIT', ({ data }) => data.seq === last);
      const heard = one.events.flatMap((event) => (event.event === 'GROUP_COMMIT' ? [event.data] : []));
      expect(heard.map(({ former_at }) => former_at)).toEqual(
        [undefined, ...heard.map((each) => each.taken_at)].slice(0, last),
      );
      logs.push(heard.map(({ former_at: _, ...each }) => each));
    }
    expect(logs[0]!.map(({ seq }) => seq)).toEqual(Array.from({ length: last }, (_, i) => i + 1));
    expect(logs[1]).toEqual(logs[0]);
    expect(logs[2]).toEqual(logs[0]);
    people[1]!.send({ action: 'GroupSync', data: { group_id: ferns, after_seq: 0 } });
    expect((await people[1]!.next('GROUP_SYNC')).commits).toEqual(logs[0]);
  },
);

testWithPostgres(
  'a flood of messages to a busy database uses only limited memory, even if its sender reconnects again and again',
  async () => {
    const [gateway] = (await runSiblings(1, { recordFrames: true })) as [Gateway];
    const { did } = createTestIdentity();
    const friend = await connectTestClient(gateway.origin);
    friend.relay(testEnvelope(friend.did, did));
    await friend.receipt();
    const floods: TestClient[] = [];
    await gateway.store.alone('a busy mailbox', async (query) => {
      await lockMailbox(query, did);
      for (let i = 0; i < 12; i++) {
        const flood = await connectTestClient(gateway.origin);
        floods.push(flood);
        for (let n = 0; n < 450; n++) flood.relay(testEnvelope(flood.did, did));
        if (i % 2) flood.socket.terminate();
      }
      await connectTestClient(gateway.origin);
      expect(gateway.frames.length).toBeLessThan(3_000);
    });
    // So far, the gateway has read only the beginning of this flood of messages. The rest was waiting, and arrives now.
    const last = floods[10]!;
    await last.receipt();
    expect(gateway.frames.filter((frame) => frame.did === last.did && frame.action === 'Relay')).toHaveLength(450);
  },
);

testWithPostgres(
  'messages to people who have never connected use at most twice as much space on the disk as the gateway counts for them',
  async () => {
    const [gateway] = (await runSiblings(1)) as [Gateway];
    const ann = await connectTestClient(gateway.origin);
    const look = async () => {
      const [row] = await gateway.store.query<{ size: number; counted: number }>(
        `SELECT pg_database_size(current_database()) AS size, coalesce(sum(bytes), 0) AS counted
       FROM (SELECT bytes FROM text_usage UNION ALL SELECT bytes FROM text_changes) AS noted`,
      );
      return row!;
    };
    const before = await look();
    for (let i = 0; i < 60; i++) {
      const recipients = Array.from({ length: 250 }, () => createTestIdentity().did);
      const envelope = { ...testEnvelope(ann.did, ann.did), type: 'GROUP_FANOUT' } as const;
      ann.send({ action: 'RelayFanout', data: { recipients, envelope, notify: true } });
    }
    await ann.receipt();
    const after = await look();
    expect((after.size - before.size) / (after.counted - before.counted)).toBeLessThan(2);
  },
);

testWithPostgres(
  'messages that were read at another gateway no longer use up storage space of their writer’s address',
  async () => {
    const gateways = await runSiblings(2, { textQuotaBytes: 30_000, blobQuotaBytes: 0 });
    const [here, elsewhere] = gateways as [Gateway, Gateway];
    const [ann, bob] = [await connectTestClient(here.origin), await connectTestClient(elsewhere.origin)];
    const isRead = async () => (await here.store.query('SELECT 1 FROM mail')).length === 0;
    for (let i = 1; i <= 10; i++) {
      for (let n = 0; n < 10; n++) ann.relay(testEnvelope(ann.did, bob.did, { ct: 'x'.repeat(500) }));
      expect(await ann.receipt()).toBeUndefined();
      await expect.poll(() => bob.mail().length).toBe(10 * i);
      await bob.receipt(bob.mail().map(({ delivery_id }) => delivery_id!));
      await expect.poll(isRead).toBe(true);
      await here.advance(10_000);
    }
  },
);

testWithPostgres(
  'two devices at different gateways can exchange signals by a common code, even long signals',
  async () => {
    const gateways = await runSiblings(2);
    const [old, fresh] = (await Promise.all(gateways.map(({ origin }) => connectTestClient(origin)))) as [
      TestClient,
      TestClient,
    ];
    const id = 'a1'.repeat(32);
    const say = (one: TestClient, data: string) => one.send({ action: 'Meet', data: { id, data } });
    say(old, 'is anybody there?');
    await old.receipt();
    const long = 'ä €'.repeat(2_500);
    // The second gateway may not know yet that the old device uses the same code, and then it drops the new device's signal. So the new
    // device repeats the signal until it arrives.
    const isHeard = async () => {
      say(fresh, long);
      await fresh.receipt();
      return old.events.flatMap((event) => (event.event === 'MEET' ? [event.data] : [])).length > 0;
    };
    await expect.poll(isHeard).toBe(true);
    expect((await old.next('MEET')).data).toBe(long);
    say(old, 'welcome');
    expect((await fresh.next('MEET')).data).toBe('welcome');
  },
);

testWithPostgres('people who got messages but have never connected are not kept in the database forever', async () => {
  const [gateway] = await runSiblings(1);
  const ann = await connectTestClient(gateway!.origin);
  const { did } = createTestIdentity();
  write(ann, did, 'is anybody there?');
  await ann.receipt();
  const isKept = async () => (await gateway!.store.query('SELECT 1 FROM people WHERE did = ?', did)).length;
  await gateway!.advance(20_000);
  expect(await isKept()).toBe(1);
  await gateway!.advance(31 * 86_400_000);
  const later = () => gateway!.advance(10_000).then(isKept);
  await expect.poll(later).toBe(0);
});

testWithPostgres('a malformed message from another gateway does not crash a gateway', async () => {
  const said: string[] = [];
  const [gateway] = await runSiblings(1, { log: (line) => void said.push(line) });
  await gateway!.store.query("SELECT pg_notify('halvex', 'gone 1 1 llo\"]]')");
  await expect.poll(() => said.join()).toContain('is missing');
  await (await connectTestClient(gateway!.origin)).receipt();
});

testWithPostgres('a login at another gateway is announced to the account’s other devices', async () => {
  const gateways = await runSiblings(2);
  const [laptop, phone] = ['laptop', 'phone'];
  const first = await connectTestClient(gateways[0]!.origin, { device: laptop });
  const { identity } = first;
  const tab = await connectTestClient(gateways[1]!.origin, { identity, device: laptop });
  const second = await connectTestClient(gateways[1]!.origin, { identity, device: phone });
  for (const client of [first, tab, second]) expect((await client.next('MULTI_SESSION_CONFLICT')).active_count).toBe(2);
  await second.close();
  for (const client of [first, tab]) await client.next('MULTI_SESSION_OVER');
  expect(first.events.filter(({ event }) => event === 'MULTI_SESSION_CONFLICT')).toHaveLength(1);
});

testWithPostgres('friends see each other come and go at any gateway, also when a gateway stops', async () => {
  const gateways = await runSiblings(3);
  const identities = [0, 1, 2].map(() => createTestIdentity());
  const dids = identities.map(({ did }) => did);
  const [ann, bob, eve] = (await Promise.all(
    identities.map((identity, i) => connectTestClient(gateways[i]!.origin, { identity })),
  )) as [TestClient, TestClient, TestClient];
  for (const one of [ann, bob, eve]) show(one, dids);
  for (const one of [ann, bob, eve]) await expect.poll(() => list(one).then((peers) => peers.length)).toBe(2);

  show(eve, [bob.did]);
  await ann.next('PEER_OFFLINE', ({ did }) => did === eve.did);
  expect(await list(ann)).toEqual([bob.did]);
  // Bob's second connection is to another gateway. A moment later, he closes his first one.
  const again = await connectTestClient(gateways[0]!.origin, { identity: bob.identity });
  show(again, dids);
  await again.receipt();
  // What one gateway tells another arrives in order. So when Eve has got this message, her gateway also knows about Bob's new connection.
  write(ann, eve.did, 'he has moved');
  await eve.next('INCOMING_MESSAGE');
  await bob.close();
  show(ann, dids);
  expect(await list(ann)).toEqual([bob.did]);
  await gateways[0]!.stop();
  await eve.next('PEER_OFFLINE', ({ did }) => did === bob.did);
  expect(await list(eve)).toEqual([]);
});

testWithPostgres(
  'a crash of the database makes no friend look offline, and each change of a group still arrives once',
  async () => {
    const postgres = (await startPostgres())!;
    onTestFinished(postgres.stop);
    const gateways = await runSiblings(2, { databaseUrl: await createDatabase(postgres.url) });
    const people = await Promise.all(gateways.map(({ origin }) => connectTestClient(origin)));
    const dids = people.map(({ did }) => did);
    const ferns = groupIdOf(dids[0]!, 'r');
    await commit(people[0]!, ferns, founding(dids));
    // Both members need the group's first commit before they can change the group.
    for (const one of people) await one.next('GROUP_COMMIT');
    for (const one of people) show(one, dids);
    for (const one of people) await expect.poll(() => list(one).then((peers) => peers.length)).toBe(1);

    await postgres.end('SIGQUIT');
    for (const one of people) await commit(one, ferns, { kind: 'rename', name: one.did });
    expect(await Promise.all(people.map(list))).toEqual([[dids[1]], [dids[0]]]);
    await postgres.start();
    for (const one of people) await one.next('GROUP_COMMIT', ({ data }) => data.seq === 3);
    // After the database has crashed and is back, people who stayed connected still learn that somebody comes online.
    const late = await connectTestClient(gateways[1]!.origin);
    show(late, dids);
    for (const one of people) show(one, [...dids, late.did]);
    for (const one of people) await expect.poll(() => list(one).then((peers) => peers.length)).toBe(2);
    for (const { events } of people) {
      expect(events.flatMap((event) => (event.event === 'GROUP_COMMIT' ? [event.data.seq] : []))).toEqual([1, 2, 3]);
      expect(events.some(({ event }) => event === 'PEER_OFFLINE')).toBe(false);
    }
  },
);

testWithPostgres('an attacker gets no more guesses at a password by using several gateways', async () => {
  const gateways = await runSiblings(2);
  const ann = await connectTestClient(gateways[0]!.origin);
  const copy = { quor_id: 'fern', did: ann.did, auth_token: 'right', encrypted_blob: 'one' };
  await ann.post('/quorid/vault/put', copy);
  const open = async (at: number, auth_token: string) => {
    const body = JSON.stringify({ quor_id: 'fern', auth_token });
    return (await fetch(`${gateways[at]!.origin}/quorid/vault/fetch`, { method: 'POST', body })).status;
  };
  expect(await open(1, 'right')).toBe(200);
  const bob = await connectTestClient(gateways[1]!.origin);
  write(ann, bob.did, 'before');
  await bob.next('INCOMING_MESSAGE');
  for (let i = 0; i < 10; i++) expect(await open(0, 'guess')).toBe(401);
  // What one gateway tells another arrives in order. So when Bob has got this message, the second gateway also knows about the wrong
  // passwords.
  write(ann, bob.did, 'after');
  await bob.next('INCOMING_MESSAGE', () => textsOf(bob).includes('after'));
  expect(await open(1, 'right')).toBe(429);

  // When the owner enters the right password at one gateway, all gateways forget the owner's earlier typos.
  for (const { advance } of gateways) await advance(15 * 60_000);
  for (let i = 0; i < 9; i++) expect(await open(0, 'a typo')).toBe(401);
  expect(await open(1, 'right')).toBe(200);
  for (let i = 0; i < 2; i++) await expect.poll(() => open(0, 'a typo')).toBe(401);
});

const textsOf = (client: TestClient) => client.mail().map(({ envelope }) => (envelope as { text?: string }).text);
const write = (from: TestClient, to: Did, text: string, fields = {}) => {
  const envelope = testEnvelope(from.did, to, { text, ...fields });
  from.relay(envelope);
  return envelope;
};

testWithPostgres(
  'messages arrive once and in order, even if their sender moves to another gateway and sends all of them again',
  async () => {
    const gateways = await runSiblings(3);
    const ann = await connectTestClient(gateways[0]!.origin);
    const bob = await connectTestClient(gateways[2]!.origin);
    const queue = Array.from({ length: 60 }, (_, i) => write(ann, bob.did, String(i)));
    // The connection breaks while the messages are being sent, so the sender does not know which of them were accepted.
    await bob.next('INCOMING_MESSAGE');
    gateways[0]!.cut(ann.did);
    const moved = await connectTestClient(gateways[1]!.origin, { identity: ann.identity });
    for (const envelope of queue) moved.relay(envelope);
    write(moved, bob.did, 'last');
    expect(await moved.receipt()).toBeUndefined();
    await bob.next('INCOMING_MESSAGE', () => textsOf(bob).at(-1) === 'last');
    expect(textsOf(bob)).toEqual([...queue.keys()].map(String).concat('last'));

    // After the reader has confirmed the messages at one gateway, another one, which uses the same database, must not send them again.
    await bob.receipt(bob.mail().map(({ delivery_id }) => delivery_id!));
    await expect
      .poll(async () => {
        const reader = await connectTestClient(gateways[1]!.origin, { identity: bob.identity });
        await reader.receipt([]);
        await reader.close();
        return textsOf(reader);
      })
      .toEqual([]);
  },
);

testWithPostgres(
  'after a gateway has stopped, the others send one push to each reader of its messages, and calls that began there go on ringing',
  async () => {
    const service = await runPushService();
    onTestFinished(service.stop);
    const gateways = await runSiblings(3, { pushToLoopback: true });
    const [first, second, third] = gateways as [Gateway, Gateway, Gateway];
    const ann = await connectTestClient(second.origin);
    const bob = await connectTestClient(first.origin, { autoPong: false });
    const cal = await connectTestClient(first.origin, { autoPong: false });
    for (const [name, reader] of Object.entries({ bob, cal })) {
      await reader.post('/push/subscribe', { did: reader.did, subscription: service.subscription(name) });
      // Waits until the database lists the reader as online. Before that, a message to this reader would cause a push notification
      // immediately.
      const isPlaced = () => second.store.query("SELECT 1 FROM people WHERE did = ? AND places <> ''", reader.did);
      await expect.poll(isPlaced).toHaveLength(1);
      write(ann, reader.did, 'unread');
      await reader.next('INCOMING_MESSAGE');
    }
    // Changes the time of this message, as if it had been accepted by a gateway whose clock was 40 days ahead.
    const ahead = 'UPDATE mail SET accepted_at = accepted_at + ?, waking_since = accepted_at + ? WHERE recipient = ?';
    await second.store.query(ahead, 40 * 86_400_000, 40 * 86_400_000, cal.did);
    await first.stop();
    await Promise.all([second.advance(21_000), third.advance(21_000)]);
    await expect.poll(() => service.pushes.map(({ to }) => to).sort()).toEqual(['bob', 'cal']);
    const { body } = service.pushes[0]!;
    expect(await (await fetch(`${third.origin}/wake/${body.w}`)).json()).toMatchObject({ sender_did: ann.did });

    const call = { kind: 'call', call_id: 'c1', mode: 'audio' };
    write(ann, bob.did, '', { ...call, call_action: 'invite' });
    await ann.receipt();
    const rings = () => service.pushes.flatMap(({ body }) => (body.c ? [body.p] : []));
    await expect.poll(rings).toEqual([0]);
    await second.stop();
    await third.advance(6_000);
    await expect.poll(rings).toEqual([0, 1]);
    const again = await connectTestClient(third.origin, { identity: ann.identity });
    write(again, bob.did, '', { ...call, call_action: 'cancel', notify: false });
    await again.receipt();
    await third.advance(6_000);
    write(again, bob.did, 'one more push');
    await expect.poll(() => service.pushes.at(-1)!.body.c).toBeUndefined();
    expect(rings()).toEqual([0, 1]);
  },
);

testWithPostgres(
  'a person with a frozen page gets a push, even if the gateway that was about to send it has stopped',
  async () => {
    const service = await runPushService();
    onTestFinished(service.stop);
    const [gateway] = (await runSiblings(1, { pushToLoopback: true })) as [Gateway];
    const [ann, bob] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
    await bob.post('/push/subscribe', { did: bob.did, subscription: service.subscription('bob') });
    write(ann, bob.did, 'unread');
    await bob.next('INCOMING_MESSAGE');
    await gateway.store.query('UPDATE mail SET waking_since = accepted_at');
    for (const ms of [11_000, 60_000]) await gateway.advance(ms);
    await expect.poll(() => service.pushes.map(({ to }) => to)).toEqual(['bob']);
  },
);

testWithPostgres('a sender is told if the app of a reader at another gateway does not respond', async () => {
  const [first, second] = (await runSiblings(2)) as [Gateway, Gateway];
  const ann = await connectTestClient(first.origin);
  const bob = await connectTestClient(second.origin, { autoPong: false });
  await bob.befriend(ann.did);
  write(ann, bob.did, 'are you there?');
  await bob.next('INCOMING_MESSAGE');
  await second.advance(11_000);
  expect((await ann.next('OFFLINE_QUEUED')).recipient_did).toBe(bob.did);
});

/** Uploads a backup, and returns the status of the answer. `localAddress` is the address from which the upload comes. */
const uploadBackup = (origin: string, { did, token }: TestClient, bytes: number, localAddress: string) =>
  new Promise<number>((resolve, reject) => {
    const headers = { Authorization: `Bearer ${token}`, 'X-Quor-Did': did };
    const asked = request(`${origin}/backup/upload`, { method: 'POST', localAddress, headers }, (answer) => {
      answer.resume();
      resolve(answer.statusCode!);
    });
    asked.on('error', reject);
    asked.end(JSON.stringify({ did, envelopeB64: 'A'.repeat(bytes) }));
  });

testWithPostgres(
  'all gateways together give each address its share of the database’s disk, and an address that has used up its share affects no other',
  async () => {
    const said: string[] = [];
    const MB = 1024 * 1024;
    const gateways = await runSiblings(2, {
      databaseDiskBytes: 100 * MB,
      // One address may store a tenth of the disk, or the quota of one person if that is more. Here the quota is small, so the limit is a
      // tenth of the disk.
      blobQuotaBytes: MB,
      textQuotaBytes: MB,
      reservedBytes: 0,
      log: (line) => void said.push(line),
    });
    const [one, other] = gateways as [Gateway, Gateway];
    const connect = (localAddress: string) => connectTestClient(one.origin, { localAddress });
    const [house, villa] = ['127.7.0.1', '127.8.0.1'];
    const ann = await connect(house);
    const neighbour = await connect(house);
    const statuses: number[] = [];
    // The uploads go to the two gateways alternately, as if a load balancer distributed them.
    await expect
      .poll(async () => {
        const status = await uploadBackup(gateways[statuses.length % 2]!.origin, ann, MB, house);
        statuses.push(status);
        // A new person at the same address uploads a backup, too, because a single account keeps only three backups and would not reach the
        // limit.
        await uploadBackup(other.origin, await connect(house), MB, house);
        // The gateways tell each other once a second how much each address has stored. Until then, the two gateways together accept more
        // than the address's share of the disk.
        await Promise.all(gateways.map((gateway) => gateway.advance(1_000)));
        return status;
      })
      .toBe(507);
    await expect
      .poll(() => Promise.all(gateways.map(({ origin }) => uploadBackup(origin, neighbour, MB, house))))
      .toEqual([507, 507]);
    expect(said.join()).toMatch(/127\.7\.0\.1 has filled its share.*HALVEX_DATABASE_DISK_MB/);

    neighbour.relay(testEnvelope(neighbour.did, createTestIdentity().did));
    expect(await neighbour.receipt()).toBeUndefined();
    expect(await uploadBackup(other.origin, await connect(villa), MB, villa)).toBe(200);
    expect(said.join()).not.toContain(villa);
  },
);

testWithPostgres('the disk of a database is never filled completely if the operator has set its size', async () => {
  const said: string[] = [];
  const MB = 1024 * 1024;
  const [gateway] = (await runSiblings(1, { databaseDiskBytes: 150 * MB, log: (line) => void said.push(line) })) as [
    Gateway,
  ];
  const ann = await connectTestClient(gateway.origin);
  await expect.poll(() => uploadBackup(gateway.origin, ann, 1_000, '127.0.0.1')).toBe(507);
  expect(said.join()).toMatch(/disk of the database.*HALVEX_RESERVED_MB.*new files are refused/);
  ann.relay(testEnvelope(ann.did, createTestIdentity().did));
  expect(await ann.receipt()).toBeUndefined();
});
