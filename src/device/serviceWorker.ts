/**
 * The page's side of the service worker: it is installed, asked, and told to keep the build. In the phone's shell, which has the
 * files itself, and on the local machine there is none.
 */
import { isNativeShell } from './nativeBridge';
import { isCallTag, type ToWorker } from './workerMessages';

export const SW_SCRIPT_PATH = '/sw-v56.js';

/** "ready" never comes where no worker is installed. */
const READY_MS = 3_000;
/** Meanwhile the app starts, and needs line and processor for itself. */
const START_MS = 2_000;
/** It speaks several times a second. */
const SILENCE_MS = 20_000;
/** A worker that has still not taken over can store its build all the same. */
const TAKE_OVER_MS = 3_000;
/** Until a build that was announced can be found. */
const FIND_MS = 30_000;
/** Until a page that was asked for is there. */
const LOAD_MS = 5_000;
/** Before the second try, and longer before each further one: many people may be waiting for the same gateway. */
const FIRST_PAUSE_MS = 500;
const ASK_EVERY_MS = 200;

const workers = (): ServiceWorkerContainer | undefined => globalThis.navigator?.serviceWorker;

const scriptsOf = ({ active, waiting, installing }: ServiceWorkerRegistration) =>
  [active, waiting, installing].flatMap((worker) => worker?.scriptURL ?? []);

/** Those of other apps that were served here before. */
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

/** Null when there is none, or none that starts. */
export async function readyWorker(): Promise<ServiceWorkerRegistration | null> {
  if (!(await workers()?.getRegistration())) return null;
  const tooLate = new Promise<null>((resolve) => setTimeout(resolve, READY_MS, null));
  return Promise.race([navigator.serviceWorker.ready, tooLate]);
}

/** Tells the worker that this page runs under. Without one, nobody hears it. */
export const tellWorker = (message: ToWorker): void => workers()?.controller?.postMessage(message);

/** Those that the worker shows, whoever raised them. */
export async function closeNotifications(isMeant: (tag: string) => boolean = () => true): Promise<void> {
  for (const registration of (await workers()?.getRegistrations()) ?? [])
    for (const notification of (await registration.getNotifications?.()) ?? [])
      if (isMeant(notification.tag)) notification.close();
}

/** In the phone's shell, too, whose user may have had the app in a browser before. */
export async function closeCallNotifications(): Promise<void> {
  tellWorker({ type: 'CANCEL_CALL_NOTIFICATIONS' });
  await closeNotifications(isCallTag).catch(() => undefined);
}

/** Once, at the start of the page, which it does not slow down. */
export function setupServiceWorker(): void {
  const container = workers();
  if (!container) return;
  if (isNativeShell() || ['localhost', '127.0.0.1'].includes(location.hostname)) {
    removeWorkers().catch(() => undefined);
    return;
  }
  // The first worker takes over this page, and each new one. It then has everything that a start without a network needs.
  const keepBuild = () => setTimeout(tellWorker, START_MS, { type: 'STORE_BUILD' } satisfies ToWorker);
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
 * Resolves once it has become active, has been given up, or has had its time. A browser leaves it waiting for minutes while the page
 * asks the former one for anything, unless it is told again and again.
 */
export async function workerSettled(worker: ServiceWorker, limitMs: number): Promise<void> {
  const until = performance.now() + limitMs;
  while (worker.state !== 'activated' && worker.state !== 'redundant' && performance.now() < until) {
    if (worker.state === 'installed') worker.postMessage({ type: 'SKIP_WAITING' } satisfies ToWorker);
    await pause(ASK_EVERY_MS);
  }
}

/** Undefined when the worker falls silent. */
function storeBuild(worker: ServiceWorker, onShare: (share: number) => void) {
  const { port1, port2 } = new MessageChannel();
  return new Promise<{ ok: boolean; build?: string } | undefined>((resolve) => {
    const finish = (answer?: { ok: boolean }) => {
      clearTimeout(timer);
      port1.close();
      resolve(answer);
    };
    let timer = setTimeout(finish, SILENCE_MS);
    port1.onmessage = ({ data }) => {
      if (data.share === undefined) return finish(data);
      onShare(data.share);
      clearTimeout(timer);
      timer = setTimeout(finish, SILENCE_MS);
    };
    worker.postMessage({ type: 'STORE_BUILD' } satisfies ToWorker, [port2]);
  });
}

/**
 * Brings the newest build onto the device, whole, so that loading the page again shows it. False when that did not work:
 * nothing has changed then, and the app starts as before, also without a network. `build` names the one that was offered: of several
 * gateways behind one address, one may still have the former. `onShare` hears how much is here, from 0 to 1.
 */
export async function fetchNewBuild(build: string, onShare: (share: number) => void): Promise<boolean> {
  const until = performance.now() + FIND_MS;
  const tooLate = new Promise<never>((_, reject) => setTimeout(reject, FIND_MS));
  tooLate.catch(() => undefined);
  try {
    const registration = await workers()?.getRegistration();
    if (!registration) return (await fetch('/', { cache: 'no-store' })).ok;
    for (let pauseMs = FIRST_PAUSE_MS; performance.now() < until; pauseMs *= 2) {
      await Promise.race([registration.update(), tooLate]);
      const { installing, waiting, active } = registration;
      const newest = installing ?? waiting ?? active;
      if (!newest) return false;
      await workerSettled(newest, TAKE_OVER_MS);
      // Another one has taken its place.
      if (newest.state === 'redundant') continue;
      const stored = await storeBuild(newest, onShare);
      if (stored?.ok && (!build || stored.build === build)) return true;
      await pause(pauseMs);
    }
  } catch {}
  return false;
}

/**
 * Shows the build that is here, under an address that no cache knows. A browser may lose a page that it asks a worker for in the moment
 * when the next one takes over: so it is asked again, after that or a while, until this page is gone.
 */
export async function loadAnew(): Promise<void> {
  // Longer each time, for a slow line.
  for (let patienceMs = LOAD_MS; ; patienceMs *= 2) {
    const url = new URL(location.href);
    url.searchParams.set('_hv_upd', String(Date.now()));
    location.replace(url);
    const takenOver = new Promise((resolve) =>
      workers()?.addEventListener('controllerchange', resolve, { once: true }),
    );
    await Promise.race([takenOver, pause(patienceMs)]);
  }
}
