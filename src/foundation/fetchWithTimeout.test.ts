import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { fetchWithTimeout } from './fetchWithTimeout';

const server = createServer((request, response) => {
  if (request.url === '/silent') return;
  response.write('{');
  if (request.url === '/quick') response.end('}');
});
let base = '';
beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('the timeout of a request covers the headers and the body of the response', async () => {
  const read = async (path: string, limitMs: number) => (await fetchWithTimeout(base + path, {}, limitMs)).text();
  expect(await read('/quick', 60_000)).toBe('{}');
  await expect(read('/silent', 30)).rejects.toMatchObject({ name: 'AbortError' });
  await expect(read('/half', 100)).rejects.toMatchObject({ name: 'AbortError' });
});

test('a request with a timeout can still be aborted by the caller’s `AbortSignal`', async () => {
  const controller = new AbortController();
  const request = fetchWithTimeout(`${base}/silent`, { signal: controller.signal });
  controller.abort(new Error('left'));
  await expect(request).rejects.toThrow('left');
});
