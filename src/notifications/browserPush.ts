/** Web push: the browser's own service wakes the service worker when the gateway asks it to. */

import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import { installWorker, workerSettled } from '../device/serviceWorker';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { readFields, readFilledText, readText } from '../foundation/readers';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import { type Account, postSubscription, postUnsubscribe } from './gatewayPush';
import type { PushEnableResult, PushForm } from './pushForm';
import { switchOff, switchOn } from './switchedOff';
import { withTimeout } from './withTimeout';

const ENABLED_KEY = 'halvex_push_enabled_v1';
const LIMIT_MS = 20_000;
const GATEWAY_MS = 8_000;
const WORKER_MS = 10_000;
const SUBSCRIBE_MS = 12_000;
const LATE_WORKER_MS = 250;

const isSupported = () => 'Notification' in globalThis && 'serviceWorker' in navigator && 'PushManager' in globalThis;

function isIosDevice(): boolean {
  const { userAgent, platform, maxTouchPoints } = navigator;
  return /iphone|ipad|ipod/i.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
}
const isStandaloneDisplay = () =>
  (navigator as { standalone?: boolean }).standalone === true || matchMedia('(display-mode: standalone)').matches;

const refuse = (key: TextKey, detail?: string): PushEnableResult => ({
  ok: false,
  status: translate(key, detail === undefined ? undefined : { detail }),
});

export const decodeVapidKey = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text.replace(/-/g, '+').replace(/_/g, '/').replace(/=+$/, '')), (char) => char.charCodeAt(0));

/** A gateway that was set up anew, or another one, has another key. */
export function isSameVapidKey(serverKey: ArrayBuffer | null | undefined, base64urlKey: string): boolean {
  const [mine, theirs] = [new Uint8Array(serverKey ?? []), decodeVapidKey(base64urlKey)];
  return mine.length > 0 && mine.length === theirs.length && mine.every((byte, i) => byte === theirs[i]);
}

async function subscriptions(): Promise<PushSubscription[]> {
  if (!isSupported()) return [];
  const registrations = await navigator.serviceWorker.getRegistrations();
  const found = registrations.map(({ pushManager }) => pushManager?.getSubscription().catch(() => null));
  return (await Promise.all(found)).filter((one) => one != null);
}

async function activeWorker(): Promise<ServiceWorkerRegistration> {
  const registration = await installWorker();
  if (registration.active) return registration;
  const worker = registration.installing ?? registration.waiting;
  if (worker) await workerSettled(worker, WORKER_MS);
  else await new Promise((resolve) => setTimeout(resolve, LATE_WORKER_MS));
  if (worker?.state === 'redundant') throw new ErrorForUser('push.swReplaced');
  if (worker && worker.state !== 'activated') throw new ErrorForUser('push.swTimeout');
  if (!registration.active) throw new ErrorForUser(worker ? 'push.swFail' : 'push.swMissing');
  return registration;
}

async function explainRefusal(answer: Response): Promise<PushEnableResult> {
  if (answer.status === 401) return refuse('push.needOnline');
  if (answer.status === 429) return refuse('push.rateLimited');
  const body = readFields(await answer.json().catch(() => null));
  const detail = readFilledText(body?.hint, 200) ?? readFilledText(body?.error, 200);
  return detail ? refuse('push.subscribeFailDetail', detail) : refuse('push.subscribeFail');
}

/** Once notifications are allowed. */
async function subscribe(account: Account): Promise<PushEnableResult> {
  const keyAddress = `${account.httpBase}/push/vapid-public-key`;
  const answer = await withTimeout(
    fetchWithTimeout(keyAddress, { cache: 'no-store' }, 0),
    GATEWAY_MS,
    'push.vapidTimeout',
  );
  if (!answer.ok) return refuse('push.noVapid');
  const said: UncheckedAnswer<'GET /push/vapid-public-key'> | null = readFields(await answer.json());
  const key = readText(said?.publicKey);
  if (!key) return refuse('push.emptyVapid');

  const { pushManager } = await activeWorker();
  let subscription = await pushManager.getSubscription();
  if (subscription && !isSameVapidKey(subscription.options.applicationServerKey, key)) {
    console.info('[PushClient] VAPID applicationServerKey changed, re-subscribing...');
    await subscription.unsubscribe().catch(() => false);
    subscription = null;
  }
  const options = { userVisibleOnly: true, applicationServerKey: decodeVapidKey(key) };
  subscription ??= await withTimeout(pushManager.subscribe(options), SUBSCRIBE_MS, 'push.browserSubTimeout');

  const taken = await withTimeout(postSubscription(account, subscription.toJSON()), GATEWAY_MS, 'push.registerTimeout');
  if (!taken.ok) return explainRefusal(taken);
  writeLocal(ENABLED_KEY, '1');
  return { ok: true, status: translate('push.on') };
}

async function enable(account: Account | null): Promise<PushEnableResult> {
  switchOn();
  if (!isSupported()) return refuse('push.unsupported');
  if (isIosDevice() && !isStandaloneDisplay()) return refuse('push.iosHome');
  // The user may think about it for as long as they like.
  const permission = await Notification.requestPermission();
  if (permission !== 'granted') return refuse(permission === 'denied' ? 'push.permDenied' : 'push.permMissing');
  if (!account) return refuse('push.needOnline');
  return withTimeout(subscribe(account), LIMIT_MS, 'push.enableTimeout');
}

type Part = Pick<PushForm, 'enable' | 'getStatus' | 'disable' | 'resyncIfGranted'>;

export const createBrowserPush = (account: () => Account | null): Part => ({
  enable: () => enable(account()).catch((error) => ({ ok: false, status: errorMessageFor(error, 'push.enableFail') })),

  async getStatus() {
    const off = (key: TextKey) => ({ enabled: false, label: translate(key) });
    if (!isSupported()) return off('push.unsupportedShort');
    if (isIosDevice() && !isStandaloneDisplay()) return off('push.needHome');
    if (Notification.permission === 'denied') return { ...off('push.systemOff'), isBlocked: true };
    const isOn =
      Notification.permission === 'granted' && (readLocal(ENABLED_KEY) === '1' || (await subscriptions())[0]);
    return isOn ? { enabled: true, label: translate('push.on') } : off('push.off');
  },

  async resyncIfGranted() {
    const current = account();
    if (!current || !isSupported() || Notification.permission !== 'granted') return;
    if (readLocal(ENABLED_KEY) === '1' || (await subscriptions())[0]) await subscribe(current);
  },

  async disable() {
    switchOff();
    const gone = await subscriptions();
    await Promise.all(gone.map((subscription) => subscription.unsubscribe().catch(() => false)));
    removeLocal(ENABLED_KEY);
    const current = account();
    if (current) await Promise.all(gone.map(({ endpoint }) => postUnsubscribe(current, endpoint)));
  },
});
