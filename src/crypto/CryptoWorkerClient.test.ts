import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CipherEnvelope } from '../foundation/records';
import { CryptoWorkerClient, type WorkerPort } from './CryptoWorkerClient';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Request = { id: number; action: string; payload: unknown };

function connect() {
  const requests: Request[] = [];
  const port: WorkerPort = {
    postMessage: (message) => void requests.push(message as Request),
    terminate: vi.fn(),
    onmessage: null,
    onmessageerror: null,
    onerror: null,
  };
  const client = new CryptoWorkerClient(() => port);
  const say = (data: unknown) => port.onmessage?.({ data } as MessageEvent);
  return { client, port, requests, say };
}

const failure = (promise: Promise<unknown>) =>
  promise.then(
    () => 'no failure',
    (error: Error) => error.message,
  );

test('each request gets its own answer, even if the crypto worker answers the later request first', async () => {
  const { client, requests, say } = connect();
  const [phrase, key] = [client.generatePassphrase(), client.exportPrivateKey()];
  const [first, second] = requests as [Request, Request];
  say({ id: second.id, ok: true, result: '0x00' });
  say({ id: first.id, ok: false, error: 'ENGINE_MISSING' });
  expect(await key).toBe('0x00');
  expect(await failure(phrase)).toBe('ENGINE_MISSING');
});

test('the page also accepts answers of the crypto worker that are only the text or key bundle, without an object around it', async () => {
  const { client, requests, say } = connect();
  const [text, bundle] = [client.decrypt({} as CipherEnvelope), client.publicBundle()];
  say({ id: requests[0]!.id, ok: true, result: 'hi' });
  say({ id: requests[1]!.id, ok: true, result: { identity_key: 'ab' } });
  expect(await text).toMatchObject({ text: 'hi', msgType: 'MESSAGE', isSessionReset: false });
  expect(await bundle).toEqual({ bundle: { identity_key: 'ab' }, spkRotated: false });
});

test('the crypto worker has 45 s to start and 30 s for each other request, counted from when its script runs', async () => {
  const { client, requests, say } = connect();
  const init = failure(client.init('https://gw'));
  const encrypt = failure(client.encrypt('did:quor:1', 'hi'));
  await vi.advanceTimersByTimeAsync(300_000);
  say({ type: 'READY' });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await encrypt).toBe('crypto worker timeout (ENCRYPT)');
  say({ id: requests[1]!.id, ok: true, result: {} });

  await vi.advanceTimersByTimeAsync(10_000);
  const identity = { did: 'did:quor:1', nickname: 'Ann', created_at: 5 };
  say({ id: requests[0]!.id, ok: true, result: { identity, ed25519: 'ab', isLeader: false, spkRotated: false } });
  expect(await init).toBe('no failure');
  expect(client).toMatchObject({
    identity: { did: 'did:quor:1', nickname: 'Ann', createdAt: 5 },
    ed25519Hex: 'ab',
    isLeader: false,
  });
});

test('if the crypto worker fails or ends, all waiting requests fail', async () => {
  const { client, port } = connect();
  const broken = failure(client.generatePassphrase());
  port.onerror?.({ message: 'Out of memory' } as ErrorEvent);
  expect(await broken).toBe('Out of memory');
  const unreadable = failure(client.generatePassphrase());
  port.onmessageerror?.({} as MessageEvent);
  expect(await unreadable).toBe('crypto worker message error');
  const ended = failure(client.generatePassphrase());
  client.terminate();
  expect(await ended).toBe('Crypto worker terminated');
  expect(port.terminate).toHaveBeenCalled();
});

test('if the script of the crypto worker cannot be loaded, all requests fail immediately', async () => {
  const { client, port } = connect();
  const waiting = failure(client.generatePassphrase());
  port.onerror?.({} as ErrorEvent);
  expect([await waiting, await failure(client.generatePassphrase())]).toEqual(
    Array(2).fill('crypto worker failed to start'),
  );
});

test('when another tab takes the lead, all listeners are told, even if one of them throws', () => {
  const { client, say } = connect();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard: boolean[] = [];
  client.onLeadershipChange(() => {
    throw new Error('broken');
  });
  const stop = client.onLeadershipChange((leads) => heard.push(leads));
  say({ type: 'LEADERSHIP', isLeader: false });
  say({ type: 'LEADERSHIP', isLeader: false });
  stop();
  say({ type: 'LEADERSHIP', isLeader: true });
  expect(heard).toEqual([false, false]);
  expect(client.isLeader).toBe(true);
});
