import { afterEach, expect, test } from 'vitest';
import { type Gateway, startGateway } from './gateway';
import { connectTestClient, testEnvelope } from './testing/testClient';

let gateway: Gateway;
afterEach(() => gateway.stop());

test('mail for somebody who is away waits for the next login', async () => {
  gateway = await startGateway({ log: console.log });
  const ann = await connectTestClient(gateway.origin);
  const bob = await connectTestClient(gateway.origin);
  await bob.close();
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'hello' }));
  await ann.next('OFFLINE_QUEUED');
  await ann.receipt();
  const again = await connectTestClient(gateway.origin, { identity: bob.identity });
  const { data } = await again.next('INCOMING_MESSAGE');
  expect(data.envelope).toMatchObject({ text: 'hello' });
  expect((await fetch(`${gateway.origin}/health`)).status).toBe(200);
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'live' }));
  await again.next('INCOMING_MESSAGE');
});
