/**
 * Stores the app's files on this device, so that it starts without a network. A new page is used only when all files of its build are
 * available, because a page without its scripts would show the splash screen for ever.
 */
import { parseFields, readList, readText } from '../foundation/readers';

/** A build of the app: its id and all of its files. The names of files under "/assets/" change with their content. */
export type Build = { id: string; files: readonly string[] };

const CACHE_NAME = 'halvex-cache-v59';
const INDEX_PATH = '/index.html';
/** The cache entry that says which build is stored. It is written last, so it never names an incomplete build. */
const CACHED_BUILD_INFO_PATH = '/kept-build';
/** If the network does not deliver a file within this time, the cached one is used. */
const NETWORK_WAIT_BEFORE_USING_CACHED_FILE_MS = 2_500;
const MAX_FILE_NAMES_READ_FROM_CACHED_BUILD_INFO = 10_000;
/**
 * The service worker gives up storing a new build if it has not begun to download another file for this long. That is enough to load one
 * file over a slow connection.
 */
const CANCEL_UPDATE_IF_NO_FILE_DOWNLOAD_STARTS_FOR_MS = 60_000;
/**
 * How many files of a new build are downloaded at the same time. Browsers open only six connections to a server, and the open page needs
 * some of them. A lower number would be too slow for a user who waits for the update.
 */
const MAX_PARALLEL_APP_FILE_DOWNLOADS = 4;
/** After how many seconds the "Offline" page reloads itself. It is shown when there is neither a network nor a stored page. */
const OFFLINE_PAGE_RELOAD_DELAY_SECONDS = 3;

const isHashed = (path: string) => path.startsWith('/assets/');
/** Whether the response comes from a proxy that could not reach the gateway. */
const isGatewayUnreachable = ({ status }: Response) => status >= 502 && status <= 504;

type Deps = { build: Build; origin: string; fetch?: typeof globalThis.fetch };

export function createAppCache({ build, origin, fetch = globalThis.fetch.bind(globalThis) }: Deps) {
  const files = new Set(build.files);
  /**
   * True if the network was too slow when a page was last opened. The files of that page are then taken from the cache without waiting for
   * the network.
   */
  let isNetworkLate = false;
  let storing: Promise<boolean> | null = null;
  /** How many files of the new build are already stored. */
  let storedFileCount = 0;
  let storingController = new AbortController();
  let fileTimeout: ReturnType<typeof setTimeout> | undefined;

  const find = (path: string) => caches.match(path, { ignoreVary: true });

  async function keptBuild(): Promise<Build | null> {
    const record = parseFields((await (await find(CACHED_BUILD_INFO_PATH))?.text()) ?? '');
    const id = readText(record?.id);
    return id
      ? {
          id,
          files: readList(record?.files, MAX_FILE_NAMES_READ_FROM_CACHED_BUILD_INFO, (path) => readText(path)) ?? [],
        }
      : null;
  }

  /**
   * Whether a page belongs to the same build as this service worker. During an update, the gateway may still send the page of the former
   * build, or already that of the next one.
   */
  const isOwnPage = (html: string) => {
    const assets = [...html.matchAll(/["'](\/assets\/[^"']+)["']/g)].map(([, path]) => path!);
    return assets.length > 0 && assets.every((path) => files.has(path));
  };

  async function store(): Promise<boolean> {
    const stopping = new AbortController();
    storingController = stopping;
    const fetchFile = async (path: string, cache: RequestCache) => {
      // Requesting a file restarts the timeout after which storing the build is given up.
      clearTimeout(fileTimeout);
      fileTimeout = setTimeout(() => stopping.abort(), CANCEL_UPDATE_IF_NO_FILE_DOWNLOAD_STARTS_FOR_MS);
      const answer = await fetch(path, { cache, signal: stopping.signal });
      if (answer.status !== 200) throw new Error(`HTTP ${answer.status}`);
      return answer;
    };
    const former = await keptBuild();
    if (former?.id === build.id) return true;
    const cache = await caches.open(CACHE_NAME);
    /**
     * New versions of the files that have the same name in every build, such as the icons, and files for which there was no space. They are
     * stored when all files are downloaded.
     */
    const replacing = new Map<string, Response>();
    let isFull = false;
    async function take(path: string) {
      if (!isHashed(path)) return void replacing.set(path, await fetchFile(path, 'no-cache'));
      if (await cache.match(path, { ignoreVary: true })) return;
      const answer = await fetchFile(path, 'default');
      const copy = answer.clone();
      await cache.put(path, answer).catch(async () => {
        isFull = true;
        // Read the whole response now, although it is stored later, because an unread response blocks one of the few connections.
        replacing.set(path, new Response(await copy.blob(), copy));
      });
    }
    storedFileCount = 0;
    const waiting = build.files.values();
    const storeNextFiles = async () => {
      for (const path of waiting) {
        await take(path);
        storedFileCount++;
      }
    };
    try {
      // Fetch the page first, because all other files are useless without it.
      const page = await fetchFile('/', 'no-cache');
      if (!isOwnPage(await page.clone().text())) return false;
      await Promise.all(Array.from({ length: MAX_PARALLEL_APP_FILE_DOWNLOADS }, storeNextFiles));
      replacing.set(INDEX_PATH, page);
    } catch (error) {
      stopping.abort();
      throw error;
    }
    const keep = async () => {
      // Write the page last, so that it is not stored if the disk is too full for another file.
      for (const [path, answer] of replacing) await cache.put(path, answer);
      await cache.put(CACHED_BUILD_INFO_PATH, new Response(JSON.stringify(build)));
    };
    if (isFull) {
      // Delete the former build to make space. If that is not enough, don't store the new page, so that it always comes from the network.
      await clearAllBut(cache, build.files);
      await keep().catch(() => cache.delete(INDEX_PATH));
      return true;
    }
    await keep();
    // Keep the files of the former build too, because open pages may still load screens from it.
    await clearAllBut(cache, [...build.files, ...(former?.files ?? []), INDEX_PATH, CACHED_BUILD_INFO_PATH]);
    return true;
  }

  async function clearAllBut(cache: Cache, paths: readonly string[]): Promise<void> {
    const wanted = new Set(paths);
    for (const { url } of await cache.keys()) if (!wanted.has(new URL(url).pathname)) await cache.delete(url);
  }

  /**
   * Stores all files of the build. Resolves with false if one could not be fetched, or if the gateway serves another build. The former
   * build stays stored then. Resolves with true even if the disk is too full for this build: the page then comes from the network.
   */
  function storeBuild(): Promise<boolean> {
    storing ??= store()
      .catch(() => false)
      .finally(() => {
        clearTimeout(fileTimeout);
        storing = null;
      });
    return storing;
  }

  /**
   * Returns the network's response. If the network is too slow or `usable` rejects the response, returns the stored copy, if there is one.
   */
  function networkFirst(
    request: Request,
    path: string,
    timeoutMs: number,
    usable: (answer: Response) => Promise<boolean> = async () => true,
  ): Promise<Response> {
    return new Promise((resolve, reject) => {
      // Abort a request that takes too long, because browsers open only a few connections.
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
      const timer = setTimeout(giveKept, timeoutMs);
      fetch(request, { signal: drop.signal })
        .then(async (answer) => {
          if (!isGatewayUnreachable(answer) && (await usable(answer))) take(answer);
          else await giveKept(() => take(answer));
        })
        .catch((error) => giveKept(() => reject(error)))
        .finally(() => clearTimeout(timer));
    });
  }

  async function isWhole(page: Response): Promise<boolean> {
    const isPage = page.status === 200 && page.headers.get('Content-Type')?.startsWith('text/html');
    // If no page is stored yet, use even a page of another build, because that is better than no page.
    if (!isPage || !(await find(INDEX_PATH))) return true;
    return isOwnPage(await page.clone().text()) && storeBuild();
  }

  async function openPage(request: Request, path: string): Promise<Response> {
    const startedAt = performance.now();
    const isOtherPage = files.has(path);
    const offline = () =>
      new Response('Offline - Halvex', {
        status: 503,
        headers: { 'Content-Type': 'text/plain', Refresh: String(OFFLINE_PAGE_RELOAD_DELAY_SECONDS) },
      });
    const answer = await networkFirst(
      request,
      isOtherPage ? path : INDEX_PATH,
      NETWORK_WAIT_BEFORE_USING_CACHED_FILE_MS,
      isOtherPage ? undefined : isWhole,
    ).catch(offline);
    isNetworkLate = performance.now() - startedAt >= NETWORK_WAIT_BEFORE_USING_CACHED_FILE_MS;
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
    /** Answers a request of the page from the network or the cache. Undefined for requests that the browser should handle itself. */
    answer(request: Request, waitUntil: (work: Promise<unknown>) => void): Promise<Response> | undefined {
      const url = new URL(request.url);
      const path = url.pathname;
      if (request.method !== 'GET' || url.origin !== origin) return undefined;
      if (request.mode === 'navigate' || path === '/' || path === INDEX_PATH) return openPage(request, path);
      if (isHashed(path)) return cacheFirst(request, path, waitUntil);
      return files.has(path)
        ? networkFirst(request, path, isNetworkLate ? 0 : NETWORK_WAIT_BEFORE_USING_CACHED_FILE_MS)
        : undefined;
    },

    storeBuild,

    /** The share of the new build's files that are already stored, from 0 to 1. */
    storedShare: () => storedFileCount / build.files.length,

    /** Stops storing the build, because a newer service worker cannot start before that has ended. */
    stopStoring: () => storingController.abort(),

    /** Deletes the caches of other versions of this worker, and of other apps that were served from this address. */
    async clearForeign(): Promise<void> {
      for (const name of await caches.keys()) if (name !== CACHE_NAME) await caches.delete(name);
    },

    async clear(): Promise<void> {
      for (const name of await caches.keys()) await caches.delete(name);
    },
  };
}
