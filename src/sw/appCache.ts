/**
 * The app's files on this device, so that it starts without a network. The page is kept only together with everything that
 * belongs to the same build: one whose scripts never arrived would be a splash for ever.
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

const isHashed = (path: string) => path.startsWith('/assets/');
/** What a proxy says while the gateway behind it is away. */
const isAway = ({ status }: Response) => status >= 502 && status <= 504;

type Deps = { build: Build; origin: string; fetch?: typeof globalThis.fetch };

export function createAppCache({ build, origin, fetch = globalThis.fetch.bind(globalThis) }: Deps) {
  const files = new Set(build.files);
  /** The last page came from here: what belongs to it need not wait for the network either. */
  let isNetworkLate = false;
  let storing: Promise<boolean> | null = null;
  let giveUp = new AbortController();

  const find = (path: string) => caches.match(path, { ignoreVary: true });

  async function keptBuild(): Promise<Build | null> {
    const record = parseFields((await (await find(RECORD_PATH))?.text()) ?? '');
    const id = readText(record?.id);
    return id ? { id, files: readList(record?.files, MOST_FILES, (path) => readText(path)) ?? [] } : null;
  }

  /** During an update, the gateway may still have the former page, or have the next one already. */
  const isOwnPage = (html: string) => {
    const assets = [...html.matchAll(/["'](\/assets\/[^"']+)["']/g)].map(([, path]) => path!);
    return assets.length > 0 && assets.every((path) => files.has(path));
  };

  async function store(): Promise<boolean> {
    giveUp = new AbortController();
    const fetchFile = (path: string, cache: RequestCache) =>
      fetch(path, { cache, signal: AbortSignal.any([giveUp.signal, AbortSignal.timeout(FILE_MS)]) });
    const former = await keptBuild();
    if (former?.id === build.id) return true;
    const cache = await caches.open(CACHE_NAME);
    /** These take the places of the former build's, all at once at the end. */
    const replaced = new Map<string, Response>();
    // One after the other: the page that is open goes first.
    for (const path of build.files) {
      if (isHashed(path) && (await cache.match(path, { ignoreVary: true }))) continue;
      const answer = await fetchFile(path, isHashed(path) ? 'default' : 'no-cache');
      if (answer.status !== 200) return false;
      if (isHashed(path)) await cache.put(path, answer);
      else replaced.set(path, answer);
    }
    const page = await fetchFile('/', 'no-cache');
    if (page.status !== 200 || !isOwnPage(await page.clone().text())) return false;
    replaced.set(INDEX_PATH, page);
    await Promise.all([...replaced].map(([path, answer]) => cache.put(path, answer)));
    await cache.put(RECORD_PATH, new Response(JSON.stringify(build)));
    // Pages of the former build may still be open, and load its screens.
    const wanted = new Set([...build.files, ...(former?.files ?? []), INDEX_PATH, RECORD_PATH]);
    for (const { url } of await cache.keys()) if (!wanted.has(new URL(url).pathname)) await cache.delete(url);
    return true;
  }

  /** Whatever the network says, unless it says nothing for long. */
  function networkFirst(request: Request, path: string, patienceMs: number): Promise<Response> {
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
        .finally(() => clearTimeout(timer))
        .then(
          (answer) => (isAway(answer) ? giveKept(() => take(answer)) : take(answer)),
          (error) => giveKept(() => reject(error)),
        );
    });
  }

  async function openPage(request: Request, path: string): Promise<Response> {
    const startedAt = performance.now();
    const kept = files.has(path) ? path : INDEX_PATH;
    const offline = () => new Response('Offline - Halvex', { status: 503, headers: { 'Content-Type': 'text/plain' } });
    const answer = await networkFirst(request, kept, PATIENCE_MS).catch(offline);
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

    /** False when anything could not be fetched. What was kept before is then kept on. */
    storeBuild(): Promise<boolean> {
      storing ??= store()
        .catch(() => false)
        .finally(() => {
          storing = null;
        });
      return storing;
    },

    /** A newer worker waits for this one to be done. */
    stopStoring: () => giveUp.abort(),

    /** Of other versions of the worker, and of whatever was served here before. */
    async clearForeign(): Promise<void> {
      for (const name of await caches.keys()) if (name !== CACHE_NAME) await caches.delete(name);
    },

    async clear(): Promise<void> {
      for (const name of await caches.keys()) await caches.delete(name);
    },
  };
}
