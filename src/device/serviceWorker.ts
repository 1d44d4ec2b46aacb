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
/** All files of a build, over a slow line. */
const STORE_MS = 120_000;

const workers = (): ServiceWorkerContainer | undefined => globalThis.navigator?.serviceWorker;

const scriptsOf = ({ active, waiting, installing }: ServiceWorkerRegistration) =>
  [active, waiting, installing].flatMap((worker) => worker?.scriptURL ?? []);

/** Those of other apps that were served here before, and of our own older versions. */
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

/** To the worker that this page runs under. Without one, nobody hears it. */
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

/** Resolves once it has become active, or has been given up. */
export const workerSettled = (worker: ServiceWorker) =>
  new Promise<void>((resolve) => {
    const look = () => {
      if (worker.state !== 'activated' && worker.state !== 'redundant') return;
      worker.removeEventListener('statechange', look);
      resolve();
    };
    worker.addEventListener('statechange', look);
    look();
  });

/** An answer on a port of its own; undefined when none comes in time. */
function ask<T>(worker: ServiceWorker, message: ToWorker, limitMs: number): Promise<T | undefined> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    const finish = (answer?: T) => {
      clearTimeout(timer);
      port1.close();
      resolve(answer);
    };
    const timer = setTimeout(finish, limitMs);
    port1.onmessage = ({ data }) => finish(data);
    worker.postMessage(message, [port2]);
  });
}

/**
 * Brings the newest build onto the device, whole, so that loading the page again shows it. False when that did not work:
 * nothing has changed then, and the app starts as before, also without a network.
 */
export async function fetchNewBuild(): Promise<boolean> {
  try {
    const registration = await workers()?.getRegistration();
    if (!registration) return (await fetch('/', { cache: 'no-store' })).ok;
    await registration.update();
    const { installing, waiting, active } = registration;
    const newest = installing ?? waiting ?? active;
    if (!newest) return false;
    await workerSettled(newest);
    return (await ask<{ ok: boolean }>(newest, { type: 'STORE_BUILD' }, STORE_MS))?.ok === true;
  } catch {
    return false;
  }
}
