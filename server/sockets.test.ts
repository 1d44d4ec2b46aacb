import { once } from 'node:events';
import { Agent, createServer, request } from 'node:http';
import { connect, type Socket } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { checkProof } from './credentials';
import { runGateway } from './testing/runGateway';
import { connectTestClient, createTestIdentity, openTestSocket, proofFor, testEnvelope } from './testing/testClient';

test('a known login signature is valid, but not for another challenge', () => {
  const asked = { challenge: 'c0ffee', gateway_did: 'did:quor:gw', ts: 1_700_000_000_000 };
  const proof = {
    did: 'did:quor:6ba8b859ba0e827383220b02a6bb5dba',
    identity_key: '26011db619e2de00ac28346be5b6ae88a61244dcab027c750fb9b7856a2681d3',
    signature:
      'c529856783be55d38964e15010bfe9bc8779a4e9099feb7225fce01388a9d4edfc161338a916e19700584c117465a432b1889fb7682f3adfd76e993bdff0fa09',
    ts: asked.ts,
  };
  expect(checkProof(asked, proof)).toMatchObject({ did: proof.did });
  expect(checkProof({ ...asked, challenge: 'c0ffef' }, proof)).toEqual({ reason: 'wrong signature' });
});

test('a login with a wrong proof is refused, and its connection ends when the time for the login is over', async () => {
  const gateway = await runGateway();
  const me = createTestIdentity();
  const old = await openTestSocket(gateway.origin).next('AUTH_CHALLENGE');
  const proofs: [what: string, make: (asked: typeof old) => unknown][] = [
    ['a foreign DID', (asked) => ({ ...proofFor(me, asked), did: createTestIdentity().did })],
    ['another challenge', () => proofFor(me, old)],
    ['another time', (asked) => ({ ...proofFor(me, asked), ts: asked.ts + 1 })],
    ['another time, signed', (asked) => proofFor(me, { ...asked, ts: asked.ts + 1 })],
    ['another gateway', (asked) => proofFor(me, { ...asked, gateway_did: me.did })],
    ['nothing', () => undefined],
  ];
  const lines = await Promise.all(
    proofs.map(async ([what, make]) => {
      const line = openTestSocket(gateway.origin);
      const asked = await line.next('AUTH_CHALLENGE');
      line.send({ action: 'Auth', data: make(asked) as never });
      await line.next('AUTH_FAIL');
      // After a login was refused, a second attempt on the same connection is ignored, even if its proof is right.
      line.send({ action: 'Auth', data: proofFor(me, asked) });
      return { what, line };
    }),
  );
  gateway.advance(10_000);
  expect(lines.map(({ line }) => line.socket.readyState)).toEqual(lines.map(() => 1));
  gateway.advance(9_000);
  for (const { line } of lines) await line.closed;
  expect(lines.filter(({ line }) => line.events.some((one) => one.event === 'AUTH_OK'))).toEqual([]);
});

test('a client that sends much data before its login is disconnected', async () => {
  const gateway = await runGateway();
  const { socket, closed, next } = openTestSocket(gateway.origin);
  await next('AUTH_CHALLENGE');
  socket.send('x'.repeat(1_000_000));
  expect(await closed).toBe(1006);
});

test('a proxy can open a WebSocket on a connection over which it has just uploaded a photo', async () => {
  const gateway = await runGateway();
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  onTestFinished(() => agent.destroy());
  const usedFor = await new Promise<Socket>((resolve, reject) => {
    const upload = request(`${gateway.origin}/photo`, { agent, method: 'POST' }, (response) => {
      const { socket } = response;
      response.resume().on('end', () => setImmediate(resolve, socket));
    });
    upload.on('error', reject).end('x'.repeat(1_000_000));
  });
  const line = openTestSocket(gateway.origin, { agent });
  line.socket.on('upgrade', ({ socket }) => expect(socket).toBe(usedFor));
  const asked = await line.next('AUTH_CHALLENGE');
  line.send({ action: 'Auth', data: proofFor(createTestIdentity(), asked) });
  expect(await Promise.race([line.closed, line.next('AUTH_OK')])).toMatchObject({ event: 'AUTH_OK' });
});

test('frames before a login are ignored, and connections without a login are closed to make place for new ones from the same address', async () => {
  const gateway = await runGateway({ strangersPerAddress: 2 });
  const friend = await connectTestClient(gateway.origin);
  const strangers = [];
  for (let i = 0; i < 3; i++) {
    const stranger = openTestSocket(gateway.origin);
    await stranger.next('AUTH_CHALLENGE');
    stranger.send({ action: 'Relay', data: { envelope: testEnvelope(friend.did, friend.did), notify: true } });
    strangers.push(stranger);
  }
  await strangers[0]!.closed;
  await connectTestClient(gateway.origin);
  await strangers[1]!.closed;
  expect(strangers[2]!.socket.readyState).toBe(1);
  gateway.advance(19_000);
  await strangers[2]!.closed;
  await friend.receipt();
  expect(friend.mail()).toEqual([]);
});

test('a refused connection is closed completely, even if the client keeps its side open', async () => {
  const gateway = await runGateway();
  gateway.switches.refuseConnections = true;
  const refused = connect({ port: gateway.port, host: '127.0.0.1', allowHalfOpen: true });
  refused.write('GET /ws HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n');
  refused.on('error', () => {});
  await once(refused.resume(), 'end');
  const isOpen = () => new Promise((resolve) => refused.write('x', (error) => resolve(!error)));
  await expect.poll(isOpen).toBe(false);
});

test('if there are too many connections, the network with the most loses some, and their clients can reconnect', async () => {
  const gateway = await runGateway({ connections: 4 });
  const neighbour = await connectTestClient(gateway.origin);
  const come = (identity = createTestIdentity()) =>
    connectTestClient(gateway.origin, { identity, localAddress: '127.0.0.66' });
  const crowd = [];
  for (let i = 0; i < 5; i++) crowd.push(await come());
  await Promise.all(crowd.slice(0, 2).map(({ closed }) => closed));
  const back = await come(crowd[0]!.identity);
  await crowd[2]!.closed;
  for (const client of [neighbour, ...crowd.slice(3), back]) await client.receipt();
});

test('a heartbeat is answered with its own timestamp, unless the test withholds the answer', async () => {
  const gateway = await runGateway();
  const client = await connectTestClient(gateway.origin);
  await client.receipt();
  gateway.switches.withholdPongs = true;
  client.send({ action: 'Heartbeat', data: { client_timestamp: 1, saved: [] } });
  client.send({ action: 'ListOnline' });
  await client.next('ONLINE_PEERS');
  expect(client.events.filter((one) => one.event === 'HEARTBEAT_PONG')).toHaveLength(1);
});

test('each device of an account is told how many of them are connected, without dead connections and other tabs', async () => {
  const gateway = await runGateway();
  const dead = await connectTestClient(gateway.origin, { autoPong: false });
  const frozen = await connectTestClient(gateway.origin, { identity: dead.identity, device: 'laptop' });
  const first = await connectTestClient(gateway.origin, { identity: dead.identity, device: 'laptop' });
  for (const tab of [frozen, frozen, first]) await tab.receipt();
  expect(first.events.some((one) => one.event === 'MULTI_SESSION_CONFLICT')).toBe(false);
  frozen.socket.close();
  await frozen.closed;
  const second = await connectTestClient(gateway.origin, { identity: dead.identity });
  for (const client of [first, second]) expect((await client.next('MULTI_SESSION_CONFLICT')).active_count).toBe(2);

  const third = await connectTestClient(gateway.origin, { identity: dead.identity });
  for (const client of [first, second]) expect((await client.next('MULTI_SESSION_CONFLICT')).active_count).toBe(3);
  await third.close();
  for (const client of [first, second]) expect((await client.next('MULTI_SESSION_CONFLICT')).active_count).toBe(2);
  await second.close();
  await first.next('MULTI_SESSION_OVER');
});

test('an account with too many connections loses the oldest one', async () => {
  const gateway = await runGateway();
  const oldest = await connectTestClient(gateway.origin);
  const { identity } = oldest;
  const others = [];
  for (let i = 0; i < 20; i++) others.push(await connectTestClient(gateway.origin, { identity }));
  await oldest.closed;
  expect(others.map(({ socket }) => socket.readyState)).toEqual(others.map(() => 1));
});

test('a device that answers no pings is disconnected, and the user’s other device is told for how long that one was silent', async () => {
  const gateway = await runGateway();
  const dead = await connectTestClient(gateway.origin, { autoPong: false });
  const { identity } = dead;
  dead.socket.once('ping', (asked) => dead.socket.pong(asked));
  const quiet = await connectTestClient(gateway.origin, { identity });
  await quiet.next('MULTI_SESSION_CONFLICT');
  for (let i = 0; i < 3; i++) {
    const ponged = new Promise((resolve) => quiet.socket.once('ping', resolve));
    gateway.advance(20_000);
    if (i < 2) await ponged;
    await quiet.receipt();
  }
  await dead.closed;
  expect(quiet.socket.readyState).toBe(1);
  expect((await quiet.next('MULTI_SESSION_OVER')).silent_ms).toBeGreaterThanOrEqual(40_000);
  const other = await connectTestClient(gateway.origin, { identity });
  await quiet.next('MULTI_SESSION_CONFLICT');
  await other.close();
  expect(await quiet.next('MULTI_SESSION_OVER')).not.toHaveProperty('silent_ms');
});

test('a large frame may take minutes to arrive, and its sender is told that it is being received', async () => {
  const gateway = await runGateway();
  const slow = await connectTestClient(gateway.origin, { autoPong: false });
  const line = (slow.socket as unknown as { _socket: Socket })._socket;
  // Begins a text frame of 100 bytes. From here on, the test sends one byte at a time.
  line.write(Buffer.from([0x81, 0x80 | 100, 0, 0, 0, 0]));
  for (let i = 1; i <= 20; i++) {
    line.write(' ');
    const heardAfter = (ms: number) => {
      gateway.advance(ms);
      return slow.events.filter(({ event }) => event === 'RECEIVING').length;
    };
    await expect.poll(() => heardAfter(5_000), { interval: 5 }).toBeGreaterThanOrEqual(i);
  }
  expect(slow.socket.readyState).toBe(1);
});

test('if a client reconnects while the gateway is stopping, the gateway logs no wrong warning about a proxy', async () => {
  const said: string[] = [];
  const gateway = await runGateway({ log: (line) => void said.push(line) });
  // This client does not answer when its connection is closed, so the gateway needs a second to stop. Meanwhile another client tries to
  // connect.
  (await connectTestClient(gateway.origin)).socket.pause();
  const stopped = gateway.stop();
  expect(await openTestSocket(gateway.origin).closed).toBe(1006);
  await stopped;
  expect(said).toEqual([]);
});

test('malformed frames change nothing', async () => {
  const gateway = await runGateway();
  const client = await connectTestClient(gateway.origin);
  const odd = ['', '{', 'null', '[]', '{"action":"Relay"}', '{"action":"toString","data":{}}', '{"action":"New"}'];
  for (const text of odd) client.socket.send(text);
  for (const action of ['Relay', 'RelayFanout', 'PublishBundle', 'GroupCommit', 'GroupSync', 'Presence', 'Heartbeat'])
    for (const data of [null, 7, [], { envelope: null }, { envelope: [], recipients: 3, mode: {}, saved: [{}] }])
      client.socket.send(JSON.stringify({ action, data }));
  // Some databases do not accept these characters: a NUL character, and half of a surrogate pair.
  const text = '\0\ud800';
  client.send({ action: 'Presence', data: { mode: 'mutual', allow: [text], friends: [text] } });
  client.relay(testEnvelope(client.did, client.did, { id: text, group_id: text, text }));
  // The timestamp in this heartbeat is an object. Converting it to a number would throw an error.
  client.send({ action: 'Heartbeat', data: { client_timestamp: { valueOf: 1, toString: 1 } as never, saved: [] } });
  expect((await client.next('INCOMING_MESSAGE')).data.envelope).toMatchObject({ id: text, text });
  await client.next('HEARTBEAT_PONG', (pong) => pong.client_timestamp === null);
  await client.receipt([text]);
  expect(client.socket.readyState).toBe(1);
});

test('the gateway can use an existing web server, which still answers all other paths', async () => {
  const server = createServer((request, response) =>
    gateway.middleware(request, response, () => response.end(`page at ${request.url}`)),
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const gateway = await runGateway({ server });
  onTestFinished(() => void server.close());
  const client = await connectTestClient(gateway.origin);
  await client.receipt();
  expect(await (await fetch(`${gateway.origin}/health`)).json()).toMatchObject({ status: 'healthy' });
  expect(await (await fetch(`${gateway.origin}/src/main.tsx?x`)).text()).toBe('page at /src/main.tsx?x');
  await gateway.stop();
  expect(server.listening).toBe(true);
});
