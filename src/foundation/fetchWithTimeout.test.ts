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

test('the limit covers the answer’s head and its body', async () => {
  expect(await (await fetchWithTimeout(`${base}/quick`, {}, 5_000)).json()).toEqual({});
  await expect(fetchWithTimeout(`${base}/silent`, {}, 30)).rejects.toMatchObject({ name: 'AbortError' });
  const halfAnswer = await fetchWithTimeout(`${base}/half`, {}, 100);
  await expect(halfAnswer.text()).rejects.toMatchObject({ name: 'AbortError' });
});

test('the caller’s own signal still counts', async () => {
  const controller = new AbortController();
  const request = fetchWithTimeout(`${base}/silent`, { signal: controller.signal });
  controller.abort(new Error('left'));
  await expect(request).rejects.toThrow('left');
});
