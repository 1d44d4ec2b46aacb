import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { probeGatewayHealth } from './probeGatewayHealth';
import { setLocale } from './translate';

let answer: { status?: number; body: string } | undefined;
const server = createServer((request, response) => {
  if (request.url === '/health' && answer) response.writeHead(answer.status ?? 200).end(answer.body);
});
let origin = '';
beforeAll(async () => {
  setLocale('en');
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('a healthy gateway says who it is', async () => {
  answer = { body: '{"status":"healthy","gateway_did":"did:quor:gw","federation_peers":"3","ice_configured":1}' };
  expect(await probeGatewayHealth(`${origin}/x`)).toEqual({
    ok: true,
    origin,
    gatewayDid: 'did:quor:gw',
    federationActive: false,
    federationPeers: 0,
    iceConfigured: true,
    latencyMs: expect.any(Number),
  });
});

test.each([
  ['another state', { body: '{"status":"ok"}' }, 'The gateway is not working properly'],
  ['a page', { body: '<!doctype html>' }, 'The gateway is not working properly'],
  ['an error', { status: 503, body: '' }, 'HTTP 503'],
  ['no answer', undefined, 'Timed out (6s)'],
])('%s is told to the user', async (_what, given, error) => {
  answer = given;
  // Only where nothing comes may the time run out.
  const limitMs = given ? 60_000 : 100;
  expect(await probeGatewayHealth(origin, limitMs)).toMatchObject({ ok: false, origin, error });
});

test('an address that is none is not asked', async () =>
  expect(await probeGatewayHealth(' ')).toMatchObject({ ok: false, latencyMs: 0, error: 'Not a valid address' }));
