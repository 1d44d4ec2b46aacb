/**
 * The app's files on this device, so that it starts without a network. A page is kept, and used, only when everything that belongs
 * to the same build can be had: one whose scripts never arrive would be a splash for ever.
 */
import { parseFields, readList, readText } from '../foundation/readers';

/** The files that the worker was built with. Those under "/assets/" change their names with their content. */
export type Build = { id: string; files: readonly string[] };

const CACHE_NAME = 'halvex-cache-v59';
const INDEX_PATH = '/index.html';
/** Which build is kept: written last. */
const RECORD_PATH = '/kept-build';
const PATIENCE_MS = 2_500;
const MOST_FILES = 10_000;
/** Over a slow line. One that hangs must not hold the worker for ever. */
const FILE_MS = 60_000;
/** Somebody may wait for the build. Browsers open six connections, and the page that is open needs some. */
const AT_ONCE = 4;
/** Until a page that found neither network nor kept files tries again. */
const AGAIN_S = 3;

const isHashed = (path: string) => path.startsWith('/assets/');
/** What a proxy says while the gateway behind it is away. */
const isAway = ({ status }: Response) => status >= 502 && status <= 504;

type Deps = { build: Build; origin: string; fetch?: typeof globalThis.fetch };

export function createAppCache({ build, origin, fetch = globalThis.fetch.bind(globalThis) }: Deps) {
  const files = new Set(build.files);
  /** The last page came from here: what belongs to it need not wait for the network either. */
  let isNetworkLate = false;
  let storing: Promise<boolean> | null = null;
  /** How many of the build's files are here. */
  let filesHere = 0;
  let giveUp = new AbortController();
  let patience: ReturnType<typeof setTimeout> | undefined;

  const find = (path: string) => caches.match(path, { ignoreVary: true });

  async function keptBuild(): Promise<Build | null> {
    const record = parseFields((await (await find(RECORD_PATH))?.text()) ?? '');
    const id = readText(record?.id);
    return id ? { id, files: readList(record?.files, MOST_FILES, (path) => readText(path)) ?? [] } : null;
  }

  /** During an update, the gateway may still have the previous page, or have the next one already. */
  const isOwnPage = (html: string) => {
    const assets = [...html.matchAll(/["'](\/assets\/[^"']+)["']/g)].map(([, path]) => path!);
    return assets.length > 0 && assets.every((path) => files.has(path));
  };

  async function store(): Promise<boolean> {
    const stopping = new AbortController();
    giveUp = stopping;
    const fetchFile = async (path: string, cache: RequestCache) => {
      // From one answer to the next.
      clearTimeout(patience);
      patience = setTimeout(() => stopping.abort(), FILE_MS);
      const answer = await fetch(path, { cache, signal: stopping.signal });
      if (answer.status !== 200) throw new Error(`HTTP ${answer.status}`);
      return answer;
    };
    const former = await keptBuild();
    if (former?.id === build.id) return true;
    const cache = await caches.open(CACHE_NAME);
    /** These take the places of the previous build's, all at once at the end. */
    const replacing = new Map<string, Response>();
    let isFull = false;
    async function take(path: string) {
      if (!isHashed(path)) return void replacing.set(path, await fetchFile(path, 'no-cache'));
      if (await cache.match(path, { ignoreVary: true })) return;
      const answer = await fetchFile(path, 'default');
      const copy = answer.clone();
      await cache.put(path, answer).catch(async () => {
        isFull = true;
        // Read to its end: an answer that only waits keeps a connection busy, of which there are few.
        replacing.set(path, new Response(await copy.blob(), copy));
      });
    }
    filesHere = 0;
    const waiting = build.files.values();
    const takeSome = async () => {
      for (const path of waiting) {
        await take(path);
        filesHere++;
      }
    };
    try {
      // First, since all others are in vain without it.
      const page = await fetchFile('/', 'no-cache');
      if (!isOwnPage(await page.clone().text())) return false;
      await Promise.all(Array.from({ length: AT_ONCE }, takeSome));
      replacing.set(INDEX_PATH, page);
    } catch (error) {
      stopping.abort();
      throw error;
    }
    const keep = async () => {
      // The page last: where there is no room for one of the others, it must not stay behind.
      for (const [path, answer] of replacing) await cache.put(path, answer);
      await cache.put(RECORD_PATH, new Response(JSON.stringify(build)));
    };
    if (isFull) {
      // The previous build makes room. Where that is not enough none is kept, and the page comes from the network.
      await clearAllBut(cache, build.files);
      await keep().catch(() => cache.delete(INDEX_PATH));
      return true;
    }
    await keep();
    // Pages of the previous build may still be open, and load its screens.
    await clearAllBut(cache, [...build.files, ...(former?.files ?? []), INDEX_PATH, RECORD_PATH]);
    return true;
  }

  async function clearAllBut(cache: Cache, paths: readonly string[]): Promise<void> {
    const wanted = new Set(paths);
    for (const { url } of await cache.keys()) if (!wanted.has(new URL(url).pathname)) await cache.delete(url);
  }

  /** False when anything could not be fetched. What was kept before is then kept on. */
  function storeBuild(): Promise<boolean> {
    storing ??= store()
      .catch(() => false)
      .finally(() => {
        clearTimeout(patience);
        storing = null;
      });
    return storing;
  }

  /** Whatever the network says, unless it says nothing for long, or nothing that is `usable` while there is something better. */
  function networkFirst(
    request: Request,
    path: string,
    patienceMs: number,
    usable: (answer: Response) => Promise<boolean> = async () => true,
  ): Promise<Response> {
    return new Promise((resolve, reject) => {
      // Browsers open only a few connections, and the app needs them for more than an answer that comes too late.
      const drop = new AbortController();
      let isAnswered = false;
      const take = (answer: Response) => {
        isAnswered = true;
        resolve(answer);
      };
      const giveKept = async (otherwise?: () => void) => {
        const kept = await find(path).catch(() => undefined);
        if (isAnswered) return;
        if (!kept) return otherwise?.();
        take(kept);
        drop.abort();
      };
      const timer = setTimeout(giveKept, patienceMs);
      fetch(request, { signal: drop.signal })
        .then(async (answer) => {
          if (!isAway(answer) && (await usable(answer))) take(answer);
          else await giveKept(() => take(answer));
        })
        .catch((error) => giveKept(() => reject(error)))
        .finally(() => clearTimeout(timer));
    });
  }

  async function isWhole(page: Response): Promise<boolean> {
    const isPage = page.status === 200 && page.headers.get('Content-Type')?.startsWith('text/html');
    // Without a kept one it is the best there is, and nobody waits.
    if (!isPage || !(await find(INDEX_PATH))) return true;
    return isOwnPage(await page.clone().text()) && storeBuild();
  }

  async function openPage(request: Request, path: string): Promise<Response> {
    const startedAt = performance.now();
    const isOther = files.has(path);
    const offline = () =>
      new Response('Offline - Halvex', {
        status: 503,
        headers: { 'Content-Type': 'text/plain', Refresh: String(AGAIN_S) },
      });
    const answer = await networkFirst(
      request,
      isOther ? path : INDEX_PATH,
      PATIENCE_MS,
      isOther ? undefined : isWhole,
    ).catch(offline);
    isNetworkLate = performance.now() - startedAt >= PATIENCE_MS;
    return answer;
  }

  async function cacheFirst(request: Request, path: string, waitUntil: (work: Promise<unknown>) => void) {
    const kept = await find(path).catch(() => undefined);
    if (kept) return kept;
    const answer = await fetch(request);
    if (answer.status === 200) {
      const copy = answer.clone();
      waitUntil(caches.open(CACHE_NAME).then((cache) => cache.put(path, copy)));
    }
    return answer;
  }

  return {
    /** Undefined for what is the network's business alone. */
    answer(request: Request, waitUntil: (work: Promise<unknown>) => void): Promise<Response> | undefined {
      const url = new URL(request.url);
      const path = url.pathname;
      if (request.method !== 'GET' || url.origin !== origin) return undefined;
      if (request.mode === 'navigate' || path === '/' || path === INDEX_PATH) return openPage(request, path);
      if (isHashed(path)) return cacheFirst(request, path, waitUntil);
      return files.has(path) ? networkFirst(request, path, isNetworkLate ? 0 : PATIENCE_MS) : undefined;
    },

    storeBuild,

    /** How much of it is done, from 0 to 1. */
    storedShare: () => filesHere / build.files.length,

    /** A newer worker waits for this one to be done. */
    stopStoring: () => giveUp.abort(),

    /** Removes what other versions of the worker kept, and whatever was served here before. */
    async clearForeign(): Promise<void> {
      for (const name of await caches.keys()) if (name !== CACHE_NAME) await caches.delete(name);
    },

    async clear(): Promise<void> {
      for (const name of await caches.keys()) await caches.delete(name);
    },
  };
}
