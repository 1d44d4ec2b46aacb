import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppCache } from './appCache';

const APP_ORIGIN = 'https://halvex.example';
const files = ['/apple-touch-icon.png', ...Array.from({ length: 200 }, (_, i) => `/assets/${i}.js`), '/favicon.svg'];
const PAGE_HTML = '<script src="/assets/0.js"></script>';

/** A fake of the browser's cache storage, which has room for a limited number of files. */
function createCaches(room = Number.POSITIVE_INFINITY) {
  const kept = new Map<string, string>();
  const pathOf = (address: string) => new URL(address, APP_ORIGIN).pathname;
  const cache = {
    match: async (path: string) => (kept.has(path) ? new Response(kept.get(path)) : undefined),
    async put(path: string, answer: Response) {
      if (!kept.has(path) && kept.size >= room) throw new DOMException('full', 'QuotaExceededError');
      kept.set(path, await answer.text());
    },
    keys: async () => [...kept.keys()].map((path) => ({ url: APP_ORIGIN + path })),
    delete: async (address: string) => kept.delete(pathOf(address)),
  };
  return { kept, caches: { open: async () => cache, match: cache.match, keys: async () => ['halvex-cache-v59'] } };
}

/** A fake `fetch` over a slow connection. As in browsers, an aborted request delivers nothing more. */
const slowFetch =
  (secondsFor: (path: string) => number) =>
  async (path: string, { signal }: RequestInit) => {
    for (let second = 0; second < secondsFor(path); second++) {
      await new Promise((resolve) => setTimeout(resolve, 1_000));
      signal!.throwIfAborted();
    }
    const body = new ReadableStream(
      {
        pull(stream) {
          signal!.throwIfAborted();
          stream.enqueue(new TextEncoder().encode(path === '/' ? PAGE_HTML : path));
          stream.close();
        },
      },
      { highWaterMark: 0 },
    );
    return new Response(body);
  };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['a build is stored completely over a slow connection, even if that takes minutes', () => 2, true],
  [
    'a build is not stored if one of its files does not arrive',
    (path: string) => (path === '/assets/7.js' ? 1e9 : 0),
    false,
  ],
])('the service worker stores only complete builds: %s', async (_what, secondsFor, isKept) => {
  const { kept, caches } = createCaches();
  vi.stubGlobal('caches', caches);
  const cache = createAppCache({
    build: { id: 'b1', files },
    origin: APP_ORIGIN,
    fetch: slowFetch(secondsFor) as never,
  });
  const storing = cache.storeBuild();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await storing).toBe(isKept);
  // The page is only stored if all files of its build are stored.
  expect(kept.get('/index.html')).toBe(isKept ? PAGE_HTML : undefined);
  expect(kept.has('/apple-touch-icon.png')).toBe(isKept);
});

/** A test device, and a gateway that serves one of two small builds of the app. The gateway may lack one file of that build. */
const buildOf = (id: string) => ({ id, files: [`/assets/${id}.js`, `/assets/${id}-later.js`, '/favicon.svg'] });
const pageOf = (id: string) => `<script src="/assets/${id}.js"></script>`;
function device(room?: number) {
  const { kept, caches } = createCaches(room);
  vi.stubGlobal('caches', caches);
  const gateway = { page: 'old', missing: '' };
  const fetch = async (asked: string | Request) => {
    const path = typeof asked === 'string' ? asked : new URL(asked.url).pathname;
    if (path === gateway.missing) return new Response('', { status: 404 });
    return new Response(path === '/' ? pageOf(gateway.page) : path, { headers: { 'Content-Type': 'text/html' } });
  };
  const worker = (id: string) => createAppCache({ build: buildOf(id), origin: APP_ORIGIN, fetch: fetch as never });
  const open = async (id: string) => {
    const answer = worker(id).answer(new Request(`${APP_ORIGIN}/`), () => {});
    await vi.advanceTimersByTimeAsync(10_000);
    return (await answer)?.text();
  };
  return { kept, gateway, worker, open };
}

test('the service worker uses a new page when all files of its build are available, and the stored page until then', async () => {
  const { gateway, worker, open } = device();
  // No page is stored yet, so even one with an incomplete build is used.
  gateway.missing = '/assets/old-later.js';
  expect(await open('old')).toBe(pageOf('old'));
  gateway.missing = '';
  expect(await worker('old').storeBuild()).toBe(true);

  gateway.page = 'new';
  expect(await open('old')).toBe(pageOf('old'));
  gateway.missing = '/assets/new-later.js';
  expect(await open('new')).toBe(pageOf('old'));
  gateway.missing = '';
  expect(await open('new')).toBe(pageOf('new'));
  // The page now comes from another gateway, which still has the former build. So the newer, stored page is used.
  gateway.page = 'old';
  expect(await open('new')).toBe(pageOf('new'));
});

test.each([
  ['the former build is deleted to make space for the next one', 5, pageOf('new')],
  ['if there is not enough space for any build, the page comes from the network', 2, undefined],
])('the service worker handles a full disk: %s', async (_what, room, page) => {
  const { kept, gateway, worker, open } = device(room);
  await worker('old').storeBuild();
  gateway.page = 'new';
  expect(await worker('new').storeBuild()).toBe(true);
  expect(kept.get('/index.html')).toBe(page);
  expect(await open('new')).toBe(pageOf('new'));
});
