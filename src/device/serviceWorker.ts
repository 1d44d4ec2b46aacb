/**
 * The page's side of the service worker: installs it, sends it messages, and has it store the current build. On the local machine and in
 * the phone app, which contains all files, there is no service worker.
 */
import { isNativeShell } from './nativeBridge';
import { isCallTag, type ToWorker } from './workerMessages';

export const SW_SCRIPT_PATH = '/sw-v56.js';

/** How long to wait for the service worker. If it does not start, `navigator.serviceWorker.ready` never resolves. */
const SERVICE_WORKER_START_TIMEOUT_MS = 3_000;
/** The service worker stores the build only after this time, because the starting app needs the connection and the processor. */
const STORE_BUILD_DELAY_MS = 2_000;
/**
 * While the service worker stores a build, it reports its progress several times a second. If there is no report for this long, storing has
 * failed.
 */
const STORE_BUILD_PROGRESS_TIMEOUT_MS = 20_000;
/** After this time, a new service worker is asked to store its build even if it is not active yet. */
const SERVICE_WORKER_ACTIVATION_TIMEOUT_MS = 3_000;
/** How long to look for a new build after it was announced. */
const FIND_NEW_BUILD_TIMEOUT_MS = 30_000;
/** How long the first attempt to reload the page may take. Each further attempt may take twice as long as the one before. */
const FIRST_PAGE_RELOAD_TIMEOUT_MS = 5_000;
/**
 * The pause before the app looks for the new build again. It doubles each time, because many people may be waiting for the same gateway.
 */
const FIRST_FIND_BUILD_RETRY_DELAY_MS = 500;
const REPEAT_SKIP_WAITING_INTERVAL_MS = 200;

const workers = (): ServiceWorkerContainer | undefined => globalThis.navigator?.serviceWorker;

const scriptsOf = ({ active, waiting, installing }: ServiceWorkerRegistration) =>
  [active, waiting, installing].flatMap((worker) => worker?.scriptURL ?? []);

/** Removes service workers of other apps that were served at this address before. */
async function removeForeignWorkers(): Promise<void> {
  for (const registration of (await workers()?.getRegistrations()) ?? []) {
    const scripts = scriptsOf(registration);
    if (scripts.length && !scripts.some((script) => script.includes(SW_SCRIPT_PATH.slice(1))))
      await registration.unregister().catch(() => false);
  }
}

export async function installWorker(): Promise<ServiceWorkerRegistration> {
  await removeForeignWorkers();
  return navigator.serviceWorker.register(SW_SCRIPT_PATH);
}

async function removeWorkers(): Promise<void> {
  for (const registration of (await workers()?.getRegistrations()) ?? []) void registration.unregister();
  for (const name of (await globalThis.caches?.keys()) ?? []) void caches.delete(name);
}

/** Returns the registration of the service worker. Null if there is none, or if it does not start in time. */
export async function readyWorker(): Promise<ServiceWorkerRegistration | null> {
  if (!(await workers()?.getRegistration())) return null;
  const tooLate = new Promise<null>((resolve) => setTimeout(resolve, SERVICE_WORKER_START_TIMEOUT_MS, null));
  return Promise.race([navigator.serviceWorker.ready, tooLate]);
}

/** Sends a message to the service worker that controls this page, if there is one. */
export const tellWorker = (message: ToWorker): void => workers()?.controller?.postMessage(message);

/** Closes the notifications whose tag passes `isMeant`, whether a page or a push caused them. */
export async function closeNotifications(isMeant: (tag: string) => boolean = () => true): Promise<void> {
  for (const registration of (await workers()?.getRegistrations()) ?? [])
    for (const notification of (await registration.getNotifications?.()) ?? [])
      if (isMeant(notification.tag)) notification.close();
}

export async function closeCallNotifications(): Promise<void> {
  tellWorker({ type: 'CANCEL_CALL_NOTIFICATIONS' });
  await closeNotifications(isCallTag).catch(() => undefined);
}

/** Installs the service worker after the page has loaded. Call this once, when the page starts. */
export function setupServiceWorker(): void {
  const container = workers();
  if (!container) return;
  if (isNativeShell() || ['localhost', '127.0.0.1'].includes(location.hostname)) {
    removeWorkers().catch(() => undefined);
    return;
  }
  // Whenever a worker takes control of this page, it stores the build, so that the app can start offline.
  const keepBuild = () => setTimeout(tellWorker, STORE_BUILD_DELAY_MS, { type: 'STORE_BUILD' } satisfies ToWorker);
  container.addEventListener('controllerchange', keepBuild);
  const install = () => {
    keepBuild();
    installWorker().then(
      ({ scope }) => console.info('[PWA] SW v56', scope),
      (error) => console.warn('[PWA] SW fail', error),
    );
  };
  if (document.readyState === 'complete') install();
  else addEventListener('load', install, { once: true });
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Resolves when the worker is active or was discarded, or after `limitMs`. While the page sends requests to the former worker, the browser
 * can keep the new one waiting for minutes. So the new one is told to skip waiting again and again.
 */
export async function workerSettled(worker: ServiceWorker, limitMs: number): Promise<void> {
  const until = performance.now() + limitMs;
  while (worker.state !== 'activated' && worker.state !== 'redundant' && performance.now() < until) {
    if (worker.state === 'installed') worker.postMessage({ type: 'SKIP_WAITING' } satisfies ToWorker);
    await pause(REPEAT_SKIP_WAITING_INTERVAL_MS);
  }
}

/** Has the worker store its build. Undefined if the worker stops reporting its progress. */
function storeBuild(worker: ServiceWorker, onShare: (share: number) => void) {
  const { port1, port2 } = new MessageChannel();
  return new Promise<{ ok: boolean; build?: string } | undefined>((resolve) => {
    const finish = (answer?: { ok: boolean }) => {
      clearTimeout(timer);
      port1.close();
      resolve(answer);
    };
    let timer = setTimeout(finish, STORE_BUILD_PROGRESS_TIMEOUT_MS);
    port1.onmessage = ({ data }) => {
      if (data.share === undefined) return finish(data);
      onShare(data.share);
      clearTimeout(timer);
      timer = setTimeout(finish, STORE_BUILD_PROGRESS_TIMEOUT_MS);
    };
    worker.postMessage({ type: 'STORE_BUILD' } satisfies ToWorker, [port2]);
  });
}

/**
 * Stores the newest build completely on this device, so that reloading the page shows it. False if that fails; the present build then still
 * starts, also offline. `build` is the name of the expected build: if there are several gateways, one of them may still have the former
 * build. `onShare` gets the progress, from 0 to 1.
 */
export async function fetchNewBuild(build: string, onShare: (share: number) => void): Promise<boolean> {
  const until = performance.now() + FIND_NEW_BUILD_TIMEOUT_MS;
  const tooLate = new Promise<never>((_, reject) => setTimeout(reject, FIND_NEW_BUILD_TIMEOUT_MS));
  tooLate.catch(() => undefined);
  try {
    const registration = await workers()?.getRegistration();
    if (!registration) return (await fetch('/', { cache: 'no-store' })).ok;
    for (let pauseMs = FIRST_FIND_BUILD_RETRY_DELAY_MS; performance.now() < until; pauseMs *= 2) {
      await Promise.race([registration.update(), tooLate]);
      const { installing, waiting, active } = registration;
      const newest = installing ?? waiting ?? active;
      if (!newest) return false;
      await workerSettled(newest, SERVICE_WORKER_ACTIVATION_TIMEOUT_MS);
      // An even newer service worker has replaced this one, so look for the newest one again.
      if (newest.state === 'redundant') continue;
      const stored = await storeBuild(newest, onShare);
      if (stored?.ok && (!build || stored.build === build)) return true;
      await pause(pauseMs);
    }
  } catch {}
  return false;
}

/**
 * Reloads the page with an address that no cache knows, so that it shows the stored build. If a new service worker takes over at that
 * moment, the browser may lose the request, so the request is repeated until this page is gone.
 */
export async function reloadWithNewBuild(): Promise<void> {
  // Wait longer after each attempt, because the connection may be slow.
  for (let timeoutMs = FIRST_PAGE_RELOAD_TIMEOUT_MS; ; timeoutMs *= 2) {
    const url = new URL(location.href);
    url.searchParams.set('_hv_upd', String(Date.now()));
    location.replace(url);
    const takenOver = new Promise((resolve) =>
      workers()?.addEventListener('controllerchange', resolve, { once: true }),
    );
    await Promise.race([takenOver, pause(timeoutMs)]);
  }
}
