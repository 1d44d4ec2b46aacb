import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppCache } from './appCache';

const ORIGIN = 'https://halvex.example';
const files = ['/apple-touch-icon.png', ...Array.from({ length: 200 }, (_, i) => `/assets/${i}.js`), '/favicon.svg'];
const PAGE = '<script src="/assets/0.js"></script>';

/** As much of the browser's own as is used here. */
function createCaches() {
  const kept = new Map<string, string>();
  const pathOf = (address: string) => new URL(address, ORIGIN).pathname;
  const cache = {
    match: async (path: string) => (kept.has(path) ? new Response(kept.get(path)) : undefined),
    put: async (path: string, answer: Response) => void kept.set(path, await answer.text()),
    keys: async () => [...kept.keys()].map((path) => ({ url: ORIGIN + path })),
    delete: async (address: string) => kept.delete(pathOf(address)),
  };
  return { kept, caches: { open: async () => cache, match: cache.match, keys: async () => ['halvex-cache-v59'] } };
}

/** A line on which each file takes its time. Whoever gives up a file gets no more of it, as with the browser's own `fetch`. */
const slowLine =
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
          stream.enqueue(new TextEncoder().encode(path === '/' ? PAGE : path));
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
  ['a slow line brings the whole build, however long it takes', () => 2, true],
  ['one file that hangs ends the storing', (path: string) => (path === '/assets/7.js' ? 1e9 : 0), false],
])('%s', async (_what, secondsFor, isKept) => {
  const { kept, caches } = createCaches();
  vi.stubGlobal('caches', caches);
  const cache = createAppCache({ build: { id: 'b1', files }, origin: ORIGIN, fetch: slowLine(secondsFor) as never });
  const storing = cache.storeBuild();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await storing).toBe(isKept);
  // The page only with all that belongs to it.
  expect(kept.get('/index.html')).toBe(isKept ? PAGE : undefined);
  expect(kept.has('/apple-touch-icon.png')).toBe(isKept);
});
