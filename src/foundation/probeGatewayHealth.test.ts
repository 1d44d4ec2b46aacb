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

test('a healthy gateway answers with its DID and what it supports', async () => {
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
  ['a status other than "healthy"', { body: '{"status":"ok"}' }, 'The gateway is not working properly'],
  ['an HTML page', { body: '<!doctype html>' }, 'The gateway is not working properly'],
  ['an HTTP error', { status: 503, body: '' }, 'HTTP 503'],
  ['no answer', undefined, 'Timed out (6s)'],
])('the user is told what is wrong with the answer of a gateway: %s', async (_what, given, error) => {
  answer = given;
  // Only the case without an answer gets a short timeout, so that a slow machine does not fail the other cases.
  const limitMs = given ? 60_000 : 100;
  expect(await probeGatewayHealth(origin, limitMs)).toMatchObject({ ok: false, origin, error });
});

test('an invalid gateway address is refused without sending a request', async () =>
  expect(await probeGatewayHealth(' ')).toMatchObject({ ok: false, latencyMs: 0, error: 'Not a valid address' }));
