import { createECDH, randomBytes } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { runGateway } from './testing/runGateway';
import { connectTestClient, type TestClient, testEnvelope } from './testing/testClient';

/** A push service on this machine that reads what only the browser could. */
async function runPushService() {
  // @ts-expect-error: the package brings no types
  const { default: ece } = await import('http_ece');
  const keys = createECDH('prime256v1');
  const auth = randomBytes(16);
  keys.generateKeys();
  const pushes: Record<string, unknown>[] = [];
  const service = { status: 201, pushes };
  const server = createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray());
    pushes.push(JSON.parse(ece.decrypt(body, { version: 'aes128gcm', privateKey: keys, authSecret: auth }).toString()));
    response.writeHead(service.status).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const subscription = (name: string) => ({
    endpoint: `http://127.0.0.1:${port}/${name}`,
    expirationTime: null,
    keys: { p256dh: keys.getPublicKey('base64url'), auth: auth.toString('base64url') },
  });
  const count = async (n: number) => {
    await expect.poll(() => pushes.length, { timeout: 3_000 }).toBe(n);
    return pushes;
  };
  return { service, subscription, count };
}

const subscribe = async (client: TestClient, subscription: unknown, did = client.did) =>
  (await client.post('/push/subscribe', { did, subscription })).status;

test('a push wakes who is away, says nothing of the message, and comes once', async () => {
  const gateway = await runGateway({ pushToLoopback: true });
  const { service, subscription, count } = await runPushService();
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  expect((await (await fetch(`${gateway.origin}/push/vapid-public-key`)).json()).publicKey).toMatch(/^[\w-]{87}$/);
  expect(await subscribe(bob, subscription('bob'), ann.did)).toBe(401);
  expect(await subscribe(bob, subscription('bob'))).toBe(200);

  // Connected and answering: no push, also later.
  const envelope = testEnvelope(ann.did, bob.did);
  const asked = new Promise((resolve) => bob.socket.once('ping', resolve));
  ann.relay(envelope);
  await asked;
  await bob.receipt();
  gateway.advance(11_000);
  await bob.close();
  ann.relay(envelope);
  ann.relay(testEnvelope(ann.did, bob.did, { notify: false }));
  ann.relay(testEnvelope(ann.did, bob.did));
  const [push] = await count(1);
  expect(push).toEqual({ w: expect.stringMatching(/^[\w-]{22}$/), p: 0 });
  const wake = await (await fetch(`${gateway.origin}/wake/${push!.w}`)).json();
  expect(wake).toEqual({ sender_did: ann.did, is_call: false, call_mode: '' });

  // The device now belongs to somebody else.
  const eve = await connectTestClient(gateway.origin);
  expect(await subscribe(eve, subscription('bob'))).toBe(200);
  await eve.close();
  ann.relay(testEnvelope(ann.did, bob.did));
  service.status = 410;
  ann.relay(testEnvelope(ann.did, eve.did));
  await count(2);
  await ann.receipt();
  ann.relay(testEnvelope(ann.did, eve.did));
  await ann.receipt();
  await count(2);
});

test('a connection that does not answer for ten seconds counts as away', async () => {
  const gateway = await runGateway({ pushToLoopback: true });
  const { subscription, count } = await runPushService();
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin, { autoPong: false });
  await subscribe(bob, subscription('bob'));
  ann.relay(testEnvelope(ann.did, bob.did));
  await ann.receipt();
  gateway.advance(9_000);
  await count(0);
  gateway.advance(1_500);
  await count(1);
  await ann.next('OFFLINE_QUEUED');
});

test('a call rings until it is answered, given up or too old', async () => {
  const gateway = await runGateway({ pushToLoopback: true });
  const { service, subscription, count } = await runPushService();
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  await subscribe(bob, subscription('bob'));
  await bob.close();
  const signal = async (call_id: string, call_action: string) => {
    const notify = call_action === 'invite';
    ann.relay(
      testEnvelope(ann.did, bob.did, { kind: 'call', call_id, call_action, is_call: notify, notify, mode: 'video' }),
    );
    await ann.receipt();
  };
  const ring = async (times: number) => {
    const before = service.pushes.length;
    for (let i = 0; i < 10; i++) {
      gateway.advance(6_000);
      await ann.receipt();
    }
    await count(before + times);
  };

  await signal('c1', 'invite');
  const [first] = await count(1);
  expect(first).toEqual({ w: expect.any(String), c: true, m: 'video', p: 0 });
  await signal('c1', 'ice');
  await ring(7);
  expect(service.pushes.map(({ w, p }) => [w, p])).toEqual([0, 1, 2, 3, 4, 5, 6, 7].map((p) => [first!.w, p]));
  await signal('c2', 'invite');
  await signal('c2', 'cancel');
  await ring(0);
  await signal('c3', 'invite');
  await connectTestClient(gateway.origin, { identity: bob.identity });
  await ring(0);
});

test('the gateway posts to no address of its own surroundings', async () => {
  const gateway = await runGateway();
  const client = await connectTestClient(gateway.origin);
  const { subscription } = await runPushService();
  const { keys } = subscription('x');
  const endpoints = [
    'http://push.example.org/1',
    'https://127.0.0.1/1',
    'https://[::1]/1',
    'https://[::ffff:10.0.0.1]/1',
    'https://2130706433/1',
    'https://localhost/1',
    'fcm://token',
    7,
  ];
  for (const endpoint of endpoints) expect(await subscribe(client, { endpoint, keys }), String(endpoint)).toBe(400);
  expect(await subscribe(client, { endpoint: 'https://push.example.org/1', keys: { ...keys, auth: 'x' } })).toBe(400);
  expect(await subscribe(client, { endpoint: 'https://push.example.org/1', keys })).toBe(200);
});
