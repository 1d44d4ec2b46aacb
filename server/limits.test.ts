import { EventEmitter, once } from 'node:events';
import { createServer, get } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { PassThrough, Readable } from 'node:stream';
import { expect, inject, onTestFinished, test, vi } from 'vitest';
import { createAccountPeople } from './accountPeople';
import { createAddressReader } from './addresses';
import { createBackups } from './backups';
import { createBundles } from './bundles';
import { createChores } from './chores';
import { BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT } from './connection';
import { createHttp, type Route } from './http';
import { createIntake } from './intake';
import { createPendingFrames, RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES } from './pendingFrames';
import { createAddressQuota, createPace, createQuota, createSharedPaces, createTally } from './rates';
import { createRounds } from './rounds';
import { defaultSettings, settingsFromEnvironment } from './settings';
import { createSources } from './sources';
import { storedLimits } from './storedLimits';
import { lockMailbox, openFiles, runGateway } from './testing/runGateway';
import {
  connectTestClient,
  createTestIdentity,
  openTestSocket,
  type TestClient,
  testEnvelope,
} from './testing/testClient';
import { createTurns } from './turns';

test('only a trusted proxy can say from which address a request comes', () => {
  const read = createAddressReader(['127.0.0.1', '::1', '10.1.0.0/16']);
  const cases: [what: string, connected: string, forwarded: string | undefined, address: string][] = [
    ['nobody between', '203.0.113.5', undefined, '203.0.113.5'],
    ['a stranger who claims to be another', '203.0.113.5', '198.51.100.1', '203.0.113.5'],
    ['the proxy', '::ffff:127.0.0.1', '198.51.100.1', '198.51.100.1'],
    ['a forged beginning', '127.0.0.1', '1.1.1.1, 198.51.100.1', '198.51.100.1'],
    ['two proxies', '::1', '198.51.100.1, 10.1.2.3', '198.51.100.1'],
    ['one household of IPv6', '127.0.0.1', '2001:db8:1:2:3:4:5:6', '2001:db8:1:2'],
    ['the same, in short', '127.0.0.1', '2001:db8::6', '2001:db8:0:0'],
    ['with the port', '127.0.0.1', '198.51.100.1:50000', '198.51.100.1'],
    ['IPv6 with the port', '127.0.0.1', '[2001:db8::6]:50000', '2001:db8:0:0'],
    ['no name', '127.0.0.1', 'unknown', ''],
  ];
  for (const [what, connected, forwarded, address] of cases) expect(read(connected, forwarded), what).toBe(address);
  expect(() => createAddressReader(['proxy'])).toThrow('proxy');
});

test('each address has a limit for requests, larger networks have higher limits, and all limits grow with the number of people there', () => {
  const take = (addresses: string[], crowd = 1) => {
    const quota = createAddressQuota(
      10,
      60_000,
      () => 0,
      ({ times }) => times * crowd,
    );
    return Array.from({ length: 2_000 }, (_, i) => quota.take(addresses[i % addresses.length]!)).filter(Boolean).length;
  };
  const line = Array.from({ length: 256 }, (_, i) => `2001:db8:1:${(0x500 + i).toString(16)}`);
  const site = Array.from({ length: 1_000 }, (_, i) => `2001:db8:1:${(64 * i).toString(16)}`);
  const others = Array.from({ length: 20 }, (_, i) => `2001:db8:${i}:1`);
  expect([['192.0.2.1'], line.slice(0, 1), line, site, others].map((addresses) => take(addresses))).toEqual([
    10, 10, 20, 40, 200,
  ]);
  expect(take(['192.0.2.1'], 50)).toBe(500);
});

test('a client that has used up its rate limit can go on after some time', () => {
  let time = 0;
  const pace = createPace(50, () => time);
  expect(Array.from({ length: 500 }, () => pace.take()).every((wait) => wait === 0)).toBe(true);
  expect(pace.take()).toBe(20);
  time = 40;
  expect(pace.take()).toBe(0);
  const quota = createQuota(2, 1_000, () => time);
  expect([quota.take('a'), quota.take('a'), quota.take('a'), quota.take('b')]).toEqual([true, true, false, true]);
  time += 1_000;
  expect(quota.take('a')).toBe(true);
});

test('after the clock was set back by an hour, rate limits still recover, and periodic jobs still run', () => {
  let time = 7_200_000;
  const [pace, quota] = [createPace(50, () => time), createQuota(1, 1_000, () => time)];
  const chores = createChores(() => time, console.error);
  let runs = 0;
  chores.every(1_000, () => runs++);
  quota.take('a');
  time -= 3_600_000;
  expect([pace.take(), quota.take('a')]).toEqual([0, true]);
  chores.run();
  time += 1_000;
  chores.run();
  expect(runs).toBeGreaterThan(0);
  chores.stop();
});

/**
 * Sends three heartbeats and waits for each answer. When the third one arrives, the gateway no longer delays its answers to this client.
 * The first ones may arrive before the delay begins, because the gateway handles frames that arrive together in one go.
 */
async function waitForAnswers(client: TestClient) {
  for (let i = 0; i < 3; i++) await client.receipt();
}

test('a client that sends too fast is slowed down, and loses no messages', async () => {
  const gateway = await runGateway({ framesPerSecond: 100 });
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  const startedAt = performance.now();
  for (let i = 0; i < 1_020; i++) ann.relay(testEnvelope(ann.did, bob.did));
  await waitForAnswers(ann);
  expect(performance.now() - startedAt).toBeGreaterThan(150);
  await expect.poll(() => bob.mail().length).toBe(1_020);
});

test('a message to many people uses up more of the sender’s rate limit than a message to one person', async () => {
  const gateway = await runGateway({ framesPerSecond: 100 });
  const ann = await connectTestClient(gateway.origin);
  const recipients = Array.from({ length: 250 }, () => createTestIdentity().did);
  const startedAt = performance.now();
  for (let id = 0; id < 45; id++) {
    const envelope = { type: 'GROUP_FANOUT', sender_did: ann.did, id: String(id) } as const;
    ann.send({ action: 'RelayFanout', data: { recipients, envelope, notify: false } });
  }
  await waitForAnswers(ann);
  expect(performance.now() - startedAt).toBeGreaterThan(400);
});

test('a client that keeps changing a long list of friends is slowed down', async () => {
  const gateway = await runGateway({ framesPerSecond: 20 });
  const ann = await connectTestClient(gateway.origin);
  const lists = [0, 1].map(() => Array.from({ length: 2_000 }, () => createTestIdentity().did));
  const startedAt = performance.now();
  for (let i = 0; i < 4; i++)
    ann.send({ action: 'Presence', data: { mode: 'mutual', allow: lists[i % 2]!, friends: [] } });
  await waitForAnswers(ann);
  expect(performance.now() - startedAt).toBeGreaterThan(1_000);
});

test('a client that sends a long queue of messages again is not slowed down for messages that the gateway already has', async () => {
  let standsAt: number | undefined;
  const gateway = await runGateway({ framesPerSecond: 10, recordFrames: true, clock: () => standsAt ?? Date.now() });
  const ann = await connectTestClient(gateway.origin);
  const { did } = createTestIdentity();
  const queue = Array.from({ length: 160 }, () => testEnvelope(ann.did, did));
  for (const envelope of queue.slice(0, 95)) ann.relay(envelope);
  await ann.receipt();
  gateway.cut(ann.did);
  const again = await connectTestClient(gateway.origin, { identity: ann.identity });
  const startedAt = performance.now();
  // From here on, the clock stands still, so the client's rate limit does not recover. If the gateway counted the repeated messages, each
  // frame would have to wait for four seconds, and the test would fail.
  standsAt = Date.now();
  const sendAll = async () => {
    for (const envelope of queue) again.relay(envelope);
    await expect.poll(() => gateway.frames.length).toBeGreaterThan(95 + queue.length);
  };
  // Locks the mailbox, as another gateway might do. So the gateway cannot store anything yet, and reads all frames before it notices that
  // the first one is a duplicate.
  if (inject('postgresUrl'))
    await gateway.store.alone('a busy mailbox', async (query) => {
      await lockMailbox(query, did);
      await sendAll();
    });
  else await sendAll();
  for (let i = 0; i < 10; i++) await again.receipt();
  expect(performance.now() - startedAt).toBeLessThan(20_000);
});

test('each address has its own limit for looking up the published keys of people', async () => {
  const gateway = await runGateway({ lookupsPerMinute: 2, trustedProxies: ['127.0.0.1'] });
  const ask = async (address: string) =>
    (await fetch(`${gateway.origin}/prekeys/${createTestIdentity().did}`, { headers: { 'X-Forwarded-For': address } }))
      .status;
  expect([await ask('1.1.1.1'), await ask('1.1.1.1'), await ask('1.1.1.1'), await ask('2.2.2.2')]).toEqual([
    404, 404, 429, 404,
  ]);
});

test('clients that have sent many frames are served last, and their frames are handled in order', async () => {
  const done: string[] = [];
  const turns = createTurns(() => {});
  const join = (name: string, weight: number) => {
    const line = turns.join({
      handle(frame) {
        done.push(name + frame);
        if (String(frame) === 'long') line.next(() => done.push(`${name}rest`));
        return false;
      },
      weight: () => weight,
      onChange: () => {},
    });
    return { ...line, say: (text: string) => line.take(Buffer.from(text)) };
  };
  const [heavy, heavier, light] = [join('b', 200), join('c', 300), join('a', 1)];
  for (const line of [heavier, heavy, light]) for (const text of ['long', '2']) line.say(text);
  heavy.end(() => done.push('b left'));
  expect(done).toEqual(['along']);
  await expect.poll(() => done.at(-1)).toBe('c2');
  expect(done).toEqual(['along', 'arest', 'a2', 'blong', 'brest', 'b2', 'b left', 'clong', 'crest', 'c2']);

  heavy.say('never');
  heavy.cut();
  while (heavier.say('too much'));
  heavier.cut();
  light.say('last');
  await new Promise(setImmediate);
  expect(done.slice(10)).toEqual(['alast']);
});

test('a client has to wait while the database works on too many of its frames, but others do not', async () => {
  const done: string[] = [];
  const turns = createTurns(() => {});
  let inHand = 0;
  const flood = turns.join({
    handle(frame) {
      done.push(String(frame));
      inHand++;
      if (String(frame) === '2') flood.next(() => done.push('rest of 2'));
      return true;
    },
    weight: () => 100,
    isBusy: () => inHand >= 2,
    onChange: () => {},
  });
  const other = turns.join({ handle: (frame) => !done.push(String(frame)), weight: () => 200, onChange: () => {} });
  for (const text of '12345') flood.take(Buffer.from(text));
  other.take(Buffer.from('other'));
  await expect.poll(() => done).toEqual(['1', '2', 'rest of 2', 'other']);
  inHand--;
  turns.goOn();
  await expect.poll(() => done.at(-1)).toBe('3');
  let isGone = false;
  flood.end(() => {
    isGone = true;
  });
  expect(isGone).toBe(false);
  flood.cut();
  expect([isGone, flood.waits()]).toEqual([true, false]);
  inHand = 0;
  turns.goOn();
  await new Promise(setImmediate);
  expect(done).toHaveLength(5);
});

test('a short frame that the database still works on counts as one frame of its IP address, and a long one as several frames', () => {
  const memory = { add() {}, less() {}, end() {} };
  const all = createTally();
  const pending = createPendingFrames({ address: '192.0.2.1', all, memory, onDone() {}, onFailed() {} });
  const unanswered = new Promise<void>(() => {});
  const count = () => all.sumOf({ name: '192.0.2.1', times: 1 });
  pending.add(unanswered, 300, 1 + 300 / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT);
  expect(count()).toBe(1);
  pending.add(unanswered, 3 * RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES, 1);
  expect(count()).toBe(5);
});

/** Counts how many rounds the event loop of this process makes. */
function countRounds() {
  const rounds = { count: 0 };
  let timer: ReturnType<typeof setImmediate>;
  const next = () => {
    rounds.count++;
    timer = setImmediate(next);
  };
  next();
  onTestFinished(() => clearImmediate(timer));
  return rounds;
}

test('if a frame of a busy client took long, the gateway serves other clients for a while before it handles this client’s next frame', async () => {
  const rounds = countRounds();
  /**
   * Handles three long frames, and returns the smallest number of rounds of the event loop between two of them. On a busy machine, this
   * number may sometimes be too small, so the test tries again.
   */
  async function countFewestRounds() {
    const handledIn: number[] = [];
    const turns = createTurns(() => {});
    const other = turns.join({ handle: () => false, weight: () => 1, onChange() {} });
    const { take } = turns.join({
      handle() {
        other.take(Buffer.from('short'));
        for (const startedAt = performance.now(); performance.now() < startedAt + 60; );
        handledIn.push(rounds.count);
        return false;
      },
      weight: () => 100,
      onChange: () => {},
    });
    for (let i = 0; i < 3; i++) take(Buffer.from('long'));
    await expect.poll(() => handledIn.length).toBe(3);
    const [first, second, third] = handledIn as [number, number, number];
    return Math.min(second - first, third - second);
  }
  await expect.poll(countFewestRounds).toBeGreaterThan(5);
});

test('many clients at one address with few requests each count together like one client with many requests', () => {
  const crowds = createSharedPaces(100, () => 0);
  const [many, site, other] = ['192.0.2.1', '2001:db8:1:1', '192.0.2.2'].map((address) => crowds.join(address));
  for (let i = 0; i < 200; i++) {
    crowds.join('192.0.2.1').take(1);
    crowds.join(`2001:db8:1:${(256 * i).toString(16)}`).take(4);
  }
  expect([many, site, other].map((crowd) => crowd!.taken())).toEqual([200, 200, 0]);
});

/** Blocks the event loop for `ms` milliseconds. */
function keepBusy(ms: number) {
  const endsAt = performance.now() + ms;
  while (performance.now() < endsAt);
}

test('with SQLite, other clients are served between two frames of a busy client', async () => {
  const done: string[] = [];
  const turns = createTurns(() => {});
  const flood = turns.join({
    // Simulates SQLite: the work on a frame ends a few microtasks after `handle` has returned.
    handle() {
      void Promise.resolve().then(() => Promise.resolve().then(() => done.push('flood') && keepBusy(10)));
      return true;
    },
    weight: () => 100,
    onChange: () => {},
  });
  for (let i = 0; i < 10; i++) flood.take(Buffer.from('x'));
  const others = setInterval(() => done.push('others'));
  onTestFinished(() => clearInterval(others));
  await expect.poll(() => done.filter((one) => one === 'flood').length).toBe(10);
  const pairs = done.filter((one, i) => one === 'flood' && done[i - 1] === 'flood');
  expect(pairs).toEqual([]);
});

/** Creates the storage limits of network addresses, for a disk with `free` free bytes. */
function createSourcesOnSmallDisk(now: () => number = () => 0, say: (line: string) => void = () => {}, free = 1_000) {
  const chores = createChores(now, (error) => expect.unreachable(String(error)));
  onTestFinished(chores.stop);
  const sources = createSources({
    settings: { ...defaultSettings(), blobQuotaBytes: 0, textQuotaBytes: 0 },
    chores,
    sockets: () => ({ isOnline: () => false, dids: () => [] }),
    freeBytes: () => free,
    now,
    say,
  });
  return { chores, sources };
}

test('many accounts at one address together can fill only a certain share of the disk each day', () => {
  let time = 0;
  const said: string[] = [];
  const { chores, sources } = createSourcesOnSmallDisk(
    () => time,
    (line) => void said.push(line),
  );
  for (const did of ['a1', 'a2']) sources.met(did, '192.0.2.1');
  sources.met('b', '192.0.2.2');
  sources.add('a1', 90);
  const mayLeave = (bytes: number) => ['a1', 'a2', 'b'].filter((did) => sources.hasRoom(did, bytes));
  expect([mayLeave(10), mayLeave(11)]).toEqual([['a1', 'a2', 'b'], ['b']]);
  expect([110, 111].map((bytes) => sources.hasRoom('a2', bytes, true))).toEqual([true, false]);
  // Readers have fetched 50 bytes of messages that this person sent, so this space is free again.
  sources.add('a1', -50);
  expect(mayLeave(11)).toHaveLength(3);
  sources.add('a2', 60);
  expect(mayLeave(11)).toEqual(['b']);
  time += 86_400_000;
  chores.run();
  expect(mayLeave(11)).toHaveLength(3);
  expect(said).toEqual([expect.stringContaining('192.0.2.1')]);
});

test('the storage limit of an address grows with the number of people there, who still count for a while after they disconnect', () => {
  let time = 0;
  const { chores, sources } = createSourcesOnSmallDisk(() => time);
  const breadth = () => sources.breadthOf({ name: '192.0.2.1', times: 1 });
  for (let i = 0; i < 60; i++) sources.joined(`did:quor:${i % 30}`, '192.0.2.1');
  expect(breadth()).toBe(30);
  for (let i = 0; i < 30; i++) sources.left(`did:quor:${i}`);
  sources.joined('did:quor:0', '192.0.2.1');
  expect(breadth()).toBe(30);
  time += 11 * 60_000;
  void chores.run();
  expect(breadth()).toBe(1);
  sources.joined('did:quor:0', '192.0.2.2');
  sources.joined('did:quor:1', '192.0.2.2');
  expect([breadth(), sources.breadthOf({ name: '192.0.2.2', times: 1 })]).toEqual([1, 2]);
});

test('if files and backups have filled their part of the disk, there is still space for short messages and keys', () => {
  const { sources } = createSourcesOnSmallDisk();
  sources.met('a', '192.0.2.1');
  sources.addFile('a', 80);
  expect([sources.hasRoomForFile('a', 1), sources.hasRoom('a', 20), sources.hasRoom('a', 21)]).toEqual([
    false,
    true,
    false,
  ]);
});

test('stored texts count by their bytes and not by their characters, and so do the older texts that they replace', async () => {
  const gateway = await runGateway({ textQuotaBytes: 10_000 });
  const ann = await connectTestClient(gateway.origin);
  const wide = '€'.repeat(3_000);
  const copy = { quor_id: 'fern', did: ann.did, auth_token: 't', encrypted_blob: wide, nickname: 'Ann' };
  expect((await ann.post('/quorid/vault/put', copy)).status).toBe(200);
  expect((await ann.post('/quorid/vault/put', copy)).status).toBe(507);
  const eve = await connectTestClient(gateway.origin);
  eve.relay(testEnvelope(eve.did, createTestIdentity().did, { ct: wide + wide }));
  expect(await eve.receipt()).toHaveLength(1);

  let kept = 0;
  const sources = { hasRoom: () => true, add: (_: unknown, bytes: number) => (kept += bytes) } as never;
  const { put } = createAccountPeople({ store: gateway.store, sources });
  const disk = { hasRoomFor: () => true, freeBytes: () => undefined };
  const { publish } = createBundles({ store: gateway.store, disk, sources });
  const connection = { did: eve.did, identityKey: 'k', send() {} } as never;
  for (const rev of [0, 1]) {
    await put(ann.did, rev, wide);
    await publish(connection, { bundle: { identity_key: 'k', wide } });
  }
  expect(kept).toBe(
    18_000 + '{"identity_key":"k","wide":""}'.length + storedLimits.bundles.bytes + storedLimits.account_people.bytes,
  );
});

test('published keys and contact lists cannot grow beyond their address’s share of the disk', async () => {
  const { store } = await runGateway();
  let kept = 0;
  const sources = {
    hasRoom: (_: unknown, bytes: number, isTaken: boolean) => kept + bytes <= (isTaken ? 20_000 : 10_000),
    add: (_: unknown, bytes: number) => (kept += bytes),
  } as never;
  const { put } = createAccountPeople({ store, sources });
  const disk = { hasRoomFor: () => true, freeBytes: () => undefined };
  const { publish } = createBundles({ store, disk, sources });
  const { did } = createTestIdentity();
  const said: string[] = [];
  const connection = { did, identityKey: 'k', send: ({ event }: { event: string }) => said.push(event) } as never;
  for (let rev = 0, size = 1_000; size < 100_000; rev++, size *= 1.5) {
    await put(did, rev, 'x'.repeat(size));
    await publish(connection, { bundle: { identity_key: 'k', x: 'x'.repeat(size) } });
  }
  expect(kept).toBeLessThan(20_000);
  expect(said.at(-1)).toBe('BUNDLE_REJECTED');
  // The new key bundle is nearly the same size as the stored one. Such a change is always accepted.
  await publish(connection, { bundle: { identity_key: 'k', x: 'x'.repeat(900) } });
  kept = 30_000;
  await publish(connection, { bundle: { identity_key: 'k', x: 'x'.repeat(950) } });
  expect(said.slice(-2)).toEqual(['BUNDLE_STORED', 'BUNDLE_STORED']);
});

test('a backup uses up storage space of the client’s address while it is being uploaded', async () => {
  const { sources } = createSourcesOnSmallDisk(undefined, undefined, 1_000_000);
  const disk = { hasRoomFor: () => true, freeBytes: () => 1_000 };
  const { save } = createBackups({
    disk,
    sources,
    files: await openFiles(),
    settings: defaultSettings(),
    clock: { laterThan: () => 1 },
  });
  const begin = () => {
    const body = new PassThrough();
    body.write('x'.repeat(30_000));
    return { body, saved: save('did:quor:a', body) };
  };
  const first = begin();
  await expect.poll(() => sources.hasRoom('did:quor:b', 41_000)).toBe(false);
  expect(await begin().saved).toBe('no room left');
  // The phone gets another address during the upload. The space of the aborted upload is given back to the former address.
  sources.met('did:quor:a', '192.0.2.1');
  first.body.destroy(new Error('the line broke'));
  await expect(first.saved).rejects.toThrow('the line broke');
  expect(sources.hasRoom('did:quor:b', 100_000)).toBe(true);
});

test('requests that are never finished cannot fill the memory', () => {
  const cut: string[] = [];
  const intake = createIntake();
  const open = (address: string, name: string) => intake.open(address, () => cut.push(name));
  const MB = 1024 * 1024;
  const [short, long, done] = [open('a', 'short'), open('a', 'long'), open('a', 'done')];
  done.add(30 * MB);
  done.end();
  short.add(10 * MB);
  long.add(20 * MB);
  expect(cut).toEqual([]);
  short.add(3 * MB);
  expect(cut).toEqual(['long']);
  for (let i = 0; i < 5; i++) open(`b${i}`, `b${i}`).add((20 + i) * MB);
  expect(cut).toEqual(['long']);
  short.add(10 * MB);
  expect(cut).toEqual(['long', 'b4']);
  // The network "c" now uses the most memory, so its requests are aborted, although a request from another network is longer.
  for (let i = 0; i < 5; i++) open('c', `c${i}`).add((5 + i) * MB);
  expect(cut).toEqual(['long', 'b4', 'c3', 'c4']);
});

test('all uploads of a school are finished, even over a very slow connection', () => {
  const intake = createIntake(() => 50);
  const cut = () => expect.unreachable('an upload was cut off');
  const uploads = Array.from({ length: 100 }, () => intake.open('192.0.2.1', cut));
  for (let i = 0; i < 16; i++) for (const upload of uploads) upload.add(65_536);
});

test('if an address has made too many requests, further ones are refused before their body arrives', async () => {
  const gateway = await runGateway({ lookupsPerMinute: 1 });
  const ask = (text: string) =>
    new Promise<string>((resolve) => {
      const socket = connect(gateway.port, '127.0.0.1', () => socket.write(text));
      socket.on('error', () => {});
      socket.on('close', () => resolve('closed'));
      socket.once('data', (answer) => {
        resolve(String(answer).slice(9, 12));
        socket.destroy();
      });
    });
  const lookup = (length: number) => `POST /prekeys/lookup HTTP/1.1\r\nHost: x\r\nContent-Length: ${length}\r\n\r\n`;
  expect(await ask(lookup(70_000))).toBe('413');
  expect(await ask(lookup(60_000))).toBe('429');
  // This client sends a hundred requests without waiting for an answer, as no real client does. So its address is blocked for ten seconds.
  const health = 'GET /health HTTP/1.1\r\nHost: x\r\n\r\n';
  expect(await ask(health.repeat(100))).toBe('closed');
  expect(await ask(health)).toBe('closed');
  gateway.advance(10_000);
  expect(await ask(health)).toBe('200');
});

test('the number of parallel downloads to one address is limited, and other addresses are not affected', async () => {
  const stuck = () => {
    const file = new Readable({ read() {} });
    file.push('x');
    return { file: { size: 2, read: () => file } };
  };
  const { handle } = createHttp({
    settings: {},
    routes: [{ method: 'GET', path: '/file', answer: stuck }],
    otherwise: async () => undefined,
    intake: createIntake(),
    nextRound: createRounds(),
    sources: { breadthOf: () => 1, met() {} },
    bearerOf: () => undefined,
    addressOf: ({ headers }) => String(headers.from),
    isProxy: () => false,
    now: () => 0,
    report: (_event, error) => expect.unreachable(String(error)),
  });
  const server = createServer((request, response) => void handle(request, response)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.closeAllConnections());
  const { port } = server.address() as AddressInfo;
  const download = async (from: string) => {
    const request = get({ port, host: '127.0.0.1', path: '/file', headers: { from }, agent: false });
    request.on('error', () => {});
    const [response] = await once(request, 'response').catch(() => []);
    return response ? request : undefined;
  };
  const open = await Promise.all(Array.from({ length: 210 }, () => download('192.0.2.1')));
  expect(open.filter(Boolean)).toHaveLength(200);
  expect(await download('192.0.2.2')).toBeDefined();
  open.find(Boolean)!.destroy();
  await expect.poll(() => download('192.0.2.1')).toBeDefined();
});

const httpDeps = (routes: Route[]): Parameters<typeof createHttp>[0] => ({
  settings: {},
  routes,
  otherwise: async () => undefined,
  intake: createIntake(),
  nextRound: createRounds(),
  sources: { breadthOf: () => 1, met() {} },
  bearerOf: () => undefined,
  addressOf: () => '192.0.2.1',
  isProxy: () => false,
  now: () => 0,
  report: (_event, error) => expect.unreachable(String(error)),
});

test('while an address sends hundreds of requests, the gateway does other work in between', async () => {
  const rounds = countRounds();
  const answeredIn = new Map<number, number>();
  const answer = () => {
    answeredIn.set(rounds.count, (answeredIn.get(rounds.count) ?? 0) + 1);
    return { json: {} };
  };
  const { handle } = createHttp(httpDeps([{ method: 'GET', path: '/wake/*', answer }]));
  const server = createServer((request, response) => void handle(request, response)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.closeAllConnections());
  const { port } = server.address() as AddressInfo;
  let accepted = 0;
  server.on('connection', () => accepted++);
  const sockets = Array.from({ length: 40 }, () => connect(port, '127.0.0.1'));
  await expect.poll(() => accepted).toBe(40);
  for (const socket of sockets) socket.write('GET /wake/x HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(9));
  const sum = () => [...answeredIn.values()].reduce((all, count) => all + count, 0);
  await expect.poll(sum).toBe(360);
  expect(Math.max(...answeredIn.values())).toBeLessThanOrEqual(20);
});

test('while the gateway handles a hundred requests of one client, other clients are served in between', async () => {
  const nextRound = createRounds();
  const done: string[] = [];
  const ask = async (name: string, ms: number) => {
    await nextRound(name);
    done.push(name);
    keepBusy(ms);
  };
  const flood = Array.from({ length: 100 }, () => ask('flood', 2));
  await flood[0];
  let rounds = 0;
  const count = () => {
    rounds++;
    if (done.length < 100) setImmediate(count);
  };
  count();
  await ask('friend', 0);
  expect(done.length).toBeLessThan(5);
  await Promise.all(flood);
  expect(rounds).toBeGreaterThan(200);
});

test('an address can have a limited number of connections, and unused ones are closed for new ones', async () => {
  const gateway = await runGateway();
  const open = async () => {
    const socket = connect(gateway.port, '127.0.0.1');
    socket.on('error', () => {});
    await once(socket, 'connect');
    return socket.resume();
  };
  const upload = await open();
  upload.write('POST /push/subscribe HTTP/1.1\r\nHost: x\r\nContent-Length: 100\r\n\r\n');
  const sockets = [upload, ...(await Promise.all(Array.from({ length: 1_010 }, open)))];
  await expect.poll(() => sockets.filter(({ closed }) => !closed).length).toBe(1_000);
  await openTestSocket(gateway.origin).next('AUTH_CHALLENGE');
  expect((await fetch(`${gateway.origin}/health`)).status).toBe(200);
  expect(upload.closed).toBe(false);
  for (const socket of sockets) socket.destroy();
});

test('all IPv6 networks of one customer share their limit for connections, and each address has a limit for parallel uploads', async () => {
  let stayed = 0;
  const { greet } = createHttp(httpDeps([]));
  for (let i = 0; i < 6_000; i++) {
    const remoteAddress = `2001:db8:1:${(i % 256).toString(16)}::1`;
    stayed++;
    greet(Object.assign(new EventEmitter(), { remoteAddress, destroy: () => stayed-- }) as never);
  }
  expect(stayed).toBe(2_000);

  const cut = vi.fn();
  const answer = () => new Promise<never>(() => {});
  const { handle } = createHttp(httpDeps([{ method: 'POST', path: '/backup/upload', takes: 'stream', answer }]));
  for (let i = 0; i < 40; i++) {
    const [socket, headers] = [{ remoteAddress: '192.0.2.1' }, {}];
    const request = { method: 'POST', url: '/backup/upload', socket, headers, destroy: cut };
    void handle(request as never, new EventEmitter() as never);
  }
  await expect.poll(() => cut.mock.calls.length).toBe(8);
});

test('pings are answered, and a flood of them ends the connection', async () => {
  const gateway = await runGateway();
  const { socket, closed, next } = openTestSocket(gateway.origin);
  await next('AUTH_CHALLENGE');
  const pong = new Promise((resolve) => socket.on('pong', (payload) => String(payload) === 'two' && resolve(true)));
  for (const text of ['one', 'two']) socket.ping(text);
  await pong;
  for (let i = 0; i < 20_000; i++) socket.ping();
  await closed;
});

test('settings come from the environment, and an invalid one prevents the start', () => {
  const turn = { HALVEX_TURN_URL: 'turn:a, turn:b', HALVEX_TURN_SECRET: 'secret' };
  const settings = settingsFromEnvironment({ PORT: '0', HALVEX_MAILBOX_MB: '1.5', ...turn });
  expect(settings).toMatchObject({ port: 0, mailboxBytes: 1_572_864, turnUrls: ['turn:a', 'turn:b'], host: undefined });
  expect(settings.appDir).toMatch(/build.app$/);
  const wrong = {
    HALVEX_BACKUP_MB: 'many',
    HALVEX_ORIGIN: 'chat.example.org',
    HALVEX_TRUSTED_PROXY: '127.0.0.1 10.0.0.0/99',
    HALVEX_TURN_URL: 'turn.example.org',
    PORT: '70000',
  };
  for (const [name, value] of Object.entries(wrong))
    expect(() => settingsFromEnvironment({ [name]: value }), name).toThrow(name);
  expect(() => settingsFromEnvironment({ ...turn, HALVEX_TURN_SECRET: '' })).toThrow('HALVEX_TURN_SECRET');

  const database = 'postgres://halvex:se,cr%2Fet@db.example.org/halvex';
  expect(settingsFromEnvironment({ HALVEX_DATABASE: database })).toMatchObject({ databaseUrl: database });
  for (const HALVEX_DATABASE of [
    'halvex:secret@host/x',
    'postgres://halvex:1/secret@host/x',
    'postgres://a:secret#@b/c',
  ])
    expect(() => settingsFromEnvironment({ HALVEX_DATABASE })).toThrow(/^(?!.*secret).*HALVEX_DATABASE/);

  const said: string[] = [];
  settingsFromEnvironment({ HALVEX_MAILBOX_DAYS: '7', HALVEX_MAILBOXDAYS: '7' }, (line) => said.push(line));
  expect(said).toEqual(['[gateway] there is no setting HALVEX_MAILBOXDAYS']);
});

test('the gateway tells clients about its health, its relay server for calls, the operator’s notice and other gateways', async () => {
  const [own, other] = ['https://one.example.org', 'https://two.example.org'];
  const turn = { turnUrls: ['turn:turn.example.org'], turnSecret: 'secret' };
  // The operator may give all gateways the same list of addresses. So the gateway has to leave out its own address when it tells clients
  // about other gateways.
  const gateway = await runGateway({ ...turn, publicOrigin: own, peers: [own, other] });
  const ask = (path: string) => fetch(gateway.origin + path);
  const get = async (path: string) => (await ask(path)).json();
  expect((await ask('/health')).headers.get('strict-transport-security')).toBe('max-age=31536000');
  expect(await get('/health')).toEqual({
    status: 'healthy',
    gateway_did: gateway.did,
    node_version: '1.0.0',
    federation_active: true,
    federation_peers: 1,
    ice_configured: true,
  });
  const { iceServers } = await get('/ice');
  expect(iceServers).toEqual([
    { urls: ['turn:turn.example.org'], username: expect.stringMatching(/^\d{10}:/), credential: expect.any(String) },
  ]);
  expect(await get('/api/features')).toEqual({ maintenance_mode: false, maintenance_notice: '' });
  gateway.switches.maintenanceNotice = 'Back at noon';
  expect(await get('/api/features')).toEqual({ maintenance_mode: true, maintenance_notice: 'Back at noon' });
  expect(await get('/federation/nodes')).toEqual({ peer_gateways: [other] });
});
