/**
 * How the page uses its service worker: installs it, sends it messages, and tells it to store the files of the current build. There is no
 * service worker if the gateway runs on the developer's own machine, or in the phone app, which contains all files.
 */
import { isNativeShell } from './nativeBridge';
import { isCallTag, type ToWorker } from './workerMessages';

/** The number in this path never changes. Browsers notice a new version by the content of the file. */
export const SW_SCRIPT_PATH = '/sw-v56.js';

/** How long to wait until the service worker has started. If it never starts, `navigator.serviceWorker.ready` never resolves. */
const SERVICE_WORKER_START_TIMEOUT_MS = 3_000;
/**
 * How long to wait after the page has loaded, before the service worker is told to store the build's files. Until then, the starting app
 * needs the network and the processor.
 */
const DELAY_BEFORE_CACHING_APP_FILES_MS = 2_000;
/**
 * While the service worker stores the files of a build, it reports its progress several times a second. If there is no report for this
 * long, storing has failed.
 */
const CACHING_APP_FILES_PROGRESS_TIMEOUT_MS = 20_000;
/** How long to wait until a new service worker is active. After that, it is told to store the app's files even if it is not active yet. */
const MAX_WAIT_FOR_WORKER_ACTIVATION_BEFORE_CACHING_MS = 3_000;
/** How long the app tries to find and store a new build after the gateway has announced that there is one. */
const FIND_APP_UPDATE_TIMEOUT_MS = 30_000;
/**
 * How long the first attempt to reload the page with a new build may take. Each further attempt may take twice as long as the one before.
 */
const FIRST_RETRY_DELAY_FOR_RELOADING_UPDATED_APP_MS = 5_000;
/**
 * If the new build was not found, the app looks for it again after this pause. The pause doubles each time, because many people may be
 * updating from the same gateway at the same time.
 */
const FIRST_RETRY_DELAY_FOR_FINDING_APP_UPDATE_MS = 500;
const ASK_SERVICE_WORKER_TO_ACTIVATE_EVERY_MS = 200;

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

/** Closes all notifications for whose tag `isMeant` returns true, no matter whether a page or the service worker has shown them. */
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
  // Whenever a new service worker takes control of this page, it is told to store the files of its build, so that the app can start
  // offline.
  const keepBuild = () =>
    setTimeout(tellWorker, DELAY_BEFORE_CACHING_APP_FILES_MS, { type: 'STORE_BUILD' } satisfies ToWorker);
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
 * Waits until a new service worker is active or was discarded, but at most `limitMs`. While the page sends requests to the former service
 * worker, the browser can delay the new one for minutes. So this sends the message "SKIP_WAITING" to the new one again and again.
 */
export async function workerSettled(worker: ServiceWorker, limitMs: number): Promise<void> {
  const until = performance.now() + limitMs;
  while (worker.state !== 'activated' && worker.state !== 'redundant' && performance.now() < until) {
    if (worker.state === 'installed') worker.postMessage({ type: 'SKIP_WAITING' } satisfies ToWorker);
    await pause(ASK_SERVICE_WORKER_TO_ACTIVATE_EVERY_MS);
  }
}

/** Tells the service worker to store the files of its build, and returns its last answer. Undefined if it stops reporting its progress. */
function storeBuild(worker: ServiceWorker, onShare: (share: number) => void) {
  const { port1, port2 } = new MessageChannel();
  return new Promise<{ ok: boolean; build?: string } | undefined>((resolve) => {
    const finish = (answer?: { ok: boolean }) => {
      clearTimeout(timer);
      port1.close();
      resolve(answer);
    };
    let timer = setTimeout(finish, CACHING_APP_FILES_PROGRESS_TIMEOUT_MS);
    port1.onmessage = ({ data }) => {
      if (data.share === undefined) return finish(data);
      onShare(data.share);
      clearTimeout(timer);
      timer = setTimeout(finish, CACHING_APP_FILES_PROGRESS_TIMEOUT_MS);
    };
    worker.postMessage({ type: 'STORE_BUILD' } satisfies ToWorker, [port2]);
  });
}

/**
 * Stores all files of the newest build on this device, so that reloading the page shows that build. Returns false if this fails; the
 * current build then still starts, even offline. `build` is the name of the expected build: if there are several gateways, one of them may
 * still offer the former build. `onShare` gets the progress, from 0 to 1.
 */
export async function fetchNewBuild(build: string, onShare: (share: number) => void): Promise<boolean> {
  const until = performance.now() + FIND_APP_UPDATE_TIMEOUT_MS;
  const tooLate = new Promise<never>((_, reject) => setTimeout(reject, FIND_APP_UPDATE_TIMEOUT_MS));
  tooLate.catch(() => undefined);
  try {
    const registration = await workers()?.getRegistration();
    if (!registration) return (await fetch('/', { cache: 'no-store' })).ok;
    for (let pauseMs = FIRST_RETRY_DELAY_FOR_FINDING_APP_UPDATE_MS; performance.now() < until; pauseMs *= 2) {
      await Promise.race([registration.update(), tooLate]);
      const { installing, waiting, active } = registration;
      const newest = installing ?? waiting ?? active;
      if (!newest) return false;
      await workerSettled(newest, MAX_WAIT_FOR_WORKER_ACTIVATION_BEFORE_CACHING_MS);
      // The browser has found an even newer service worker in the meantime, which replaces this one. So start again with the newest.
      if (newest.state === 'redundant') continue;
      const stored = await storeBuild(newest, onShare);
      if (stored?.ok && (!build || stored.build === build)) return true;
      await pause(pauseMs);
    }
  } catch {}
  return false;
}

/**
 * Reloads the page, so that it shows the build that was stored. The address gets a new parameter, so that no cache answers with the former
 * build. If a new service worker takes control of the page at that moment, the browser may lose the request. So this repeats the request
 * until the page is gone.
 */
export async function reloadWithNewBuild(): Promise<void> {
  // Wait longer after each attempt to reload the page, because it may just be loading slowly.
  for (let timeoutMs = FIRST_RETRY_DELAY_FOR_RELOADING_UPDATED_APP_MS; ; timeoutMs *= 2) {
    const url = new URL(location.href);
    url.searchParams.set('_hv_upd', String(Date.now()));
    location.replace(url);
    const takenOver = new Promise((resolve) =>
      workers()?.addEventListener('controllerchange', resolve, { once: true }),
    );
    await Promise.race([takenOver, pause(timeoutMs)]);
  }
}
