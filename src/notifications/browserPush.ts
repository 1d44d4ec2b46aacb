/** Web push: the gateway asks the push service of the browser to wake the service worker. */

import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { installWorker, workerSettled } from '../device/serviceWorker';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { readFields, readFilledText, readText } from '../foundation/readers';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import { type Account, postSubscription, postUnsubscribe } from './gatewayPush';
import type { NotificationBackend, PushEnableResult } from './notificationBackend';
import { isSwitchedOff, switchOff, switchOn } from './switchedOff';
import { withTimeout } from './withTimeout';

/**
 * Written only after the gateway has accepted a subscription, and removed only by `disable`. A
 * later failed resync leaves it in place, so `isWanted` goes on answering true and the retries
 * continue.
 */
const PUSH_ENABLED_STORAGE_KEY = 'halvex_push_enabled_v1';
/**
 * This entry is in local storage while the gateway refuses the push subscription. The other tabs read it, because only the leading tab is
 * connected to the gateway.
 */
const PUSH_REFUSED_STORAGE_KEY: LocalKey = 'halvex_push_refused_v1';
/**
 * Limits the whole of `subscribe` when the user turns pushes on. The limits of the single steps
 * add up to more (8 + 10 + 12 + 8 seconds), so this one can run out while a step is still within
 * its own.
 */
const ENABLE_PUSH_TIMEOUT_MS = 20_000;
const ENABLE_PUSH_GATEWAY_REQUEST_TIMEOUT_MS = 8_000;
const SERVICE_WORKER_START_TIMEOUT_MS = 10_000;
const PUSH_SUBSCRIBE_TIMEOUT_MS = 12_000;
const WAIT_FOR_MISSING_SERVICE_WORKER_MS = 250;
const [FIRST_RETRY_DELAY_MS, MAX_RETRY_DELAY_MS] = [30_000, 3_600_000];

const isSupported = () => 'Notification' in globalThis && 'serviceWorker' in navigator && 'PushManager' in globalThis;

function isIosDevice(): boolean {
  // An iPad can present itself as a Mac. Its platform is then 'MacIntel', and only the number of
  // touch points tells it from a real one.
  const { userAgent, platform, maxTouchPoints } = navigator;
  return /iphone|ipad|ipod/i.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
}
const isStandaloneDisplay = () =>
  (navigator as { standalone?: boolean }).standalone === true || matchMedia('(display-mode: standalone)').matches;

const refuse = (key: TextKey, detail?: string): PushEnableResult => ({
  ok: false,
  status: translate(key, detail === undefined ? undefined : { detail }),
});

/**
 * Turns base64url into bytes. `atob` knows only the plain alphabet, so '-' and '_' are mapped back
 * first, and it accepts text without padding. For example '-_8' becomes '+/8' and gives the bytes
 * 251 and 255. Text that is not base64 makes `atob` throw.
 */
export const decodeVapidKey = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text.replace(/-/g, '+').replace(/_/g, '/').replace(/=+$/, '')), (char) => char.charCodeAt(0));

/** Whether a push subscription was made for the gateway's current key. A gateway that was set up again has a new key. */
export function isSameVapidKey(serverKey: ArrayBuffer | null | undefined, base64urlKey: string): boolean {
  // A subscription without a key becomes an empty array, which the length test below counts as a
  // different key.
  const [mine, theirs] = [new Uint8Array(serverKey ?? []), decodeVapidKey(base64urlKey)];
  // The lengths must be compared too, because `every` only walks through `mine` and would accept a
  // key that is just the beginning of the other.
  return mine.length > 0 && mine.length === theirs.length && mine.every((byte, i) => byte === theirs[i]);
}

/**
 * Collects the push subscriptions of all service worker registrations of this origin, not only
 * that of the current worker, so `disable` can end each of them.
 */
async function subscriptions(): Promise<PushSubscription[]> {
  if (!isSupported()) return [];
  const registrations = await navigator.serviceWorker.getRegistrations();
  // The `catch` sits on each single lookup, so one failing registration counts as having no
  // subscription instead of making `Promise.all` reject.
  const found = registrations.map(({ pushManager }) => pushManager?.getSubscription().catch(() => null));
  return (await Promise.all(found)).filter((one) => one != null);
}

/**
 * Push needs an active worker. An active one is used at once; otherwise this waits for the one
 * that is being installed, or briefly for one to appear, and then turns what it finds into an
 * error that the user can read.
 */
async function activeWorker(): Promise<ServiceWorkerRegistration> {
  const registration = await installWorker();
  if (registration.active) return registration;
  const worker = registration.installing ?? registration.waiting;
  if (worker) await workerSettled(worker, SERVICE_WORKER_START_TIMEOUT_MS);
  else await new Promise((resolve) => setTimeout(resolve, WAIT_FOR_MISSING_SERVICE_WORKER_MS));
  // This must come before the next test: a redundant worker is not 'activated' either, and would
  // be reported as a timeout.
  if (worker?.state === 'redundant') throw new ErrorForUser('push.swReplaced');
  if (worker && worker.state !== 'activated') throw new ErrorForUser('push.swTimeout');
  if (!registration.active) throw new ErrorForUser(worker ? 'push.swFail' : 'push.swMissing');
  return registration;
}

/**
 * Turns a refusal by the gateway into a text for the user. The status codes 401 and 429 have texts
 * of their own; for others the body's `hint` goes before its `error`. A body that is not JSON
 * leads to the general text.
 */
async function explainRefusal(answer: Response): Promise<PushEnableResult> {
  if (answer.status === 401) return refuse('push.needOnline');
  if (answer.status === 429) return refuse('push.rateLimited');
  const body = readFields(await answer.json().catch(() => null));
  const detail = readFilledText(body?.hint, 200) ?? readFilledText(body?.error, 200);
  return detail ? refuse('push.subscribeFailDetail', detail) : refuse('push.subscribeFail');
}

/** Subscribes to pushes and registers the subscription at the gateway. The user must have allowed notifications before. */
async function subscribe(account: Account): Promise<PushEnableResult> {
  const keyAddress = `${account.httpBase}/push/vapid-public-key`;
  // The key must come fresh from the gateway, because the comparison below decides by it whether
  // the present subscription can stay.
  const answer = await withTimeout(
    fetchWithTimeout(keyAddress, { cache: 'no-store' }, 0),
    ENABLE_PUSH_GATEWAY_REQUEST_TIMEOUT_MS,
    'push.vapidTimeout',
  );
  if (!answer.ok) return refuse('push.noVapid');
  const said: UncheckedAnswer<'GET /push/vapid-public-key'> | null = readFields(await answer.json());
  const key = readText(said?.publicKey);
  if (!key) return refuse('push.emptyVapid');

  const { pushManager } = await activeWorker();
  let subscription = await pushManager.getSubscription();
  // A subscription is bound to the key it was made with, and a browser refuses to subscribe with
  // another key while the old subscription exists. So the old one is ended first. If that fails,
  // the attempt below still runs and reports the error.
  if (subscription && !isSameVapidKey(subscription.options.applicationServerKey, key)) {
    console.info('[PushClient] VAPID applicationServerKey changed, re-subscribing...');
    await subscription.unsubscribe().catch(() => false);
    subscription = null;
  }
  const options = { userVisibleOnly: true, applicationServerKey: decodeVapidKey(key) };
  // A subscription with the right key is kept and only sent to the gateway again, so a resync does
  // not normally change the endpoint.
  subscription ??= await withTimeout(
    pushManager.subscribe(options),
    PUSH_SUBSCRIBE_TIMEOUT_MS,
    'push.browserSubTimeout',
  );

  const taken = await withTimeout(
    postSubscription(account, subscription.toJSON()),
    ENABLE_PUSH_GATEWAY_REQUEST_TIMEOUT_MS,
    'push.registerTimeout',
  );
  // Only an answer from the gateway changes the entry for a refusal. A timeout or network error
  // throws before this and leaves the entry as it was.
  if (!taken.ok) {
    writeLocal(PUSH_REFUSED_STORAGE_KEY, '1');
    return explainRefusal(taken);
  }
  removeLocal(PUSH_REFUSED_STORAGE_KEY);
  writeLocal(PUSH_ENABLED_STORAGE_KEY, '1');
  return { ok: true, status: translate('push.on') };
}

async function enable(account: Account | null): Promise<PushEnableResult> {
  switchOn();
  if (!isSupported()) return refuse('push.unsupported');
  // On iOS, web push works only for a web app that was added to the home screen.
  if (isIosDevice() && !isStandaloneDisplay()) return refuse('push.iosHome');
  // There is no timeout for the browser's question to the user, who may take any time to answer.
  const permission = await Notification.requestPermission();
  // A question that was closed without an answer gives 'default', which has a different text from
  // 'denied'.
  if (permission !== 'granted') return refuse(permission === 'denied' ? 'push.permDenied' : 'push.permMissing');
  if (!account) return refuse('push.needOnline');
  return withTimeout(subscribe(account), ENABLE_PUSH_TIMEOUT_MS, 'push.enableTimeout');
}

type Part = Pick<NotificationBackend, 'enable' | 'getStatus' | 'disable' | 'resyncIfGranted'>;

/**
 * One timer is shared by all that is returned here: a resync or a new retry replaces the pending
 * one, and `disable` stops it.
 */
export function createBrowserPush(account: () => Account | null): Part {
  let retry: ReturnType<typeof setTimeout> | undefined;

  // The browser is only asked for its subscriptions if the storage entry is missing. An existing
  // subscription then still counts as the user's wish.
  const isWanted = async () =>
    Notification.permission === 'granted' &&
    !isSwitchedOff() &&
    (readLocal(PUSH_ENABLED_STORAGE_KEY) === '1' || (await subscriptions()).length > 0);

  /** Registers the push subscription at the gateway, and retries until that works. Without it, nothing wakes this browser. */
  async function resync(retryMs = FIRST_RETRY_DELAY_MS): Promise<void> {
    // A resync at login may come while a retry is pending. Clearing the timer keeps a single chain
    // of retries.
    clearTimeout(retry);
    const current = account();
    // Returning here schedules nothing, so the chain of retries ends without an account or the
    // user's wish. The next call of `resyncIfGranted` can start it again.
    if (!current || !isSupported() || !(await isWanted())) return;
    const { ok } = await subscribe(current).catch(() => ({ ok: false }));
    if (!ok) tryAgain(retryMs);
  }

  function tryAgain(ms = FIRST_RETRY_DELAY_MS) {
    clearTimeout(retry);
    // The wait doubles with each failure: 30 seconds, then 60, 120 and so on to 1,920. The next
    // would be 3,840 and is cut to 3,600, where it stays.
    retry = setTimeout(() => void resync(Math.min(2 * ms, MAX_RETRY_DELAY_MS)), ms);
  }

  return {
    async enable() {
      const result = await enable(account()).catch((error) => ({
        ok: false,
        status: errorMessageFor(error, 'push.enableFail'),
      }));
      // This is also reached when the user refused permission. The retry then stops at `isWanted`
      // without asking the gateway.
      if (!result.ok) tryAgain();
      return result;
    },

    async getStatus() {
      const off = (key: TextKey) => ({ enabled: false, label: translate(key) });
      if (!isSupported()) return off('push.unsupportedShort');
      if (isIosDevice() && !isStandaloneDisplay()) return off('push.needHome');
      if (Notification.permission === 'denied') return { ...off('push.systemOff'), isBlocked: true };
      if (!(await isWanted())) return off('push.off');
      // The browser may hold a valid subscription while the gateway refuses it. No push would
      // arrive then, so this counts as not enabled.
      return readLocal(PUSH_REFUSED_STORAGE_KEY) ? off('push.refused') : { enabled: true, label: translate('push.on') };
    },

    resyncIfGranted: () => resync(),

    async disable() {
      switchOff();
      clearTimeout(retry);
      // The list is read before unsubscribing, because the browser no longer returns a
      // subscription afterwards and the gateway needs its endpoint below.
      const gone = await subscriptions();
      await Promise.all(gone.map((subscription) => subscription.unsubscribe().catch(() => false)));
      removeLocal(PUSH_ENABLED_STORAGE_KEY);
      removeLocal(PUSH_REFUSED_STORAGE_KEY);
      const current = account();
      // Without an account only the browser's side is ended. The requests come last, so a slow
      // gateway does not delay the local changes.
      if (current) await Promise.all(gone.map(({ endpoint }) => postUnsubscribe(current, endpoint)));
    },
  };
}
