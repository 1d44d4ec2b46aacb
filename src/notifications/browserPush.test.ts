/*
 * Tests turning push notifications on and off against a fake browser and a fake gateway.
 * `stubBrowser` replaces the globals and records what is posted, and `enable` runs a whole attempt
 * on simulated time. Some tests stub the browser again while the same push object lives on, which
 * changes the gateway's answers under it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { addTexts } from '../foundation/texts/catalogs';
import { browserNotifications } from './browserNotifications';
import { createBrowserPush } from './browserPush';
import { pushTexts } from './texts';

const VAPID_PUBLIC_KEY_OF_TEST_GATEWAY = 'BAECAw';
const account = { httpBase: 'https://halvex.example', did: 'did:quor:A' };

/** A fake browser, whose user answers the question about notifications with `answer` after `thinkingMs`. */
function stubBrowser({
  answer = 'granted',
  thinkingMs = 0,
  status = 200,
  body = {} as object,
  subscribedWith = '',
} = {}) {
  // Leaves out requests for the public key, so tests can count registrations and sign-offs alone.
  const posted: { path: string; body: unknown }[] = [];
  const subscribe = vi.fn(async ({ applicationServerKey }: { applicationServerKey: Uint8Array }) => {
    current = subscription(applicationServerKey);
    return current;
  });
  const subscription = (key: Uint8Array) => ({
    endpoint: 'https://push.example/1',
    options: { applicationServerKey: key.buffer },
    toJSON: () => ({ endpoint: 'https://push.example/1' }),
    unsubscribe: async () => {
      current = null;
      return true;
    },
  });
  // Shared by the functions above: subscribing fills it and unsubscribing empties it, so
  // `getSubscription` always gives the latest state.
  let current: ReturnType<typeof subscription> | null = null;
  // `Uint8Array.from` copies the bytes into a buffer of their own. A small `Buffer` can lie in a
  // larger shared pool, and `key.buffer` would then contain more than the key.
  if (subscribedWith) current = subscription(Uint8Array.from(Buffer.from(subscribedWith, 'base64url')));
  const registration = { active: {}, pushManager: { getSubscription: async () => current, subscribe } };
  const requestPermission = async () => {
    await new Promise((resolve) => setTimeout(resolve, thinkingMs));
    Notification.permission = answer;
    return answer;
  };
  // `requestPermission` changes this same object, so code that reads `Notification.permission`
  // later sees the user's answer.
  const Notification = { permission: 'default', requestPermission };
  vi.stubGlobal('Notification', Notification);
  vi.stubGlobal('PushManager', class {});
  vi.stubGlobal('navigator', {
    userAgent: 'Firefox',
    platform: 'Linux',
    serviceWorker: { getRegistrations: async () => [registration], register: async () => registration },
  });
  vi.stubGlobal('fetch', async (url: string, options: RequestInit) => {
    // The key is handed out whatever `status` says, so a refusing gateway refuses only the
    // requests that follow.
    if (url.endsWith('/push/vapid-public-key')) return Response.json({ publicKey: VAPID_PUBLIC_KEY_OF_TEST_GATEWAY });
    posted.push({ path: new URL(url).pathname, body: JSON.parse(String(options.body)) });
    return Response.json(body, { status });
  });
  return { posted, subscribe };
}

beforeEach(() => {
  stubPage();
  localStorage.setItem('halvex_locale_v1', 'en');
  addTexts({ push: pushTexts });
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The attempt must start before the clock moves and be awaited afterwards, because the fake timers
 * do not advance by themselves. The 60 simulated seconds also cover the user who thinks for 30.
 */
async function enable(browser: Parameters<typeof stubBrowser>[0]) {
  const { posted, subscribe } = stubBrowser(browser);
  const push = createBrowserPush(() => account);
  const enabling = push.enable();
  await vi.advanceTimersByTimeAsync(60_000);
  return { push, posted, subscribe, result: await enabling };
}

test.each<[what: string, browser: Parameters<typeof stubBrowser>[0], status: string]>([
  ['a user who needs half a minute to allow notifications', { thinkingMs: 30_000 }, 'On'],
  [
    'a user who refuses notifications',
    { answer: 'denied' },
    'Notification permission denied — enable it in system settings',
  ],
  ['a gateway that refuses the login', { status: 401 }, 'Connect to the network before enabling notifications'],
  ['a gateway with a rate limit', { status: 429 }, 'Push registration is rate-limited — try again shortly'],
  ['a gateway that gives a reason for refusing', { status: 500, body: { hint: 'full' } }, 'Subscription failed: full'],
  ['a gateway that refuses without a reason', { status: 500 }, 'Subscription failed'],
])('the user is told whether turning on notifications has worked: %s', async (_what, browser, status) => {
  const { push, result } = await enable(browser);
  expect(result).toEqual({ ok: status === 'On', status });
  // The stored mark is written only on success: a refusal by the user or the gateway leaves it at
  // null.
  expect(localStorage.getItem('halvex_push_enabled_v1')).toBe(status === 'On' ? '1' : null);
  if (status === 'On') expect(await push.getStatus()).toEqual({ enabled: true, label: 'On' });
});

test('notifications count as off while the gateway refuses the push subscription, which is sent again until the gateway accepts it', async () => {
  const { push } = await enable({});
  // The existing push object now meets a gateway that answers 429. A new stub starts with the
  // permission at `default`, so it has to be granted by hand.
  const busy = stubBrowser({ status: 429, subscribedWith: VAPID_PUBLIC_KEY_OF_TEST_GATEWAY });
  Object.assign(Notification, { permission: 'granted' });
  await push.resyncIfGranted();
  expect(await push.getStatus()).toEqual({ enabled: false, label: 'Refused by the gateway, trying again' });
  await vi.advanceTimersByTimeAsync(100_000);
  // Counts the request of the resync together with the repeated ones.
  expect(busy.posted).toHaveLength(3);

  // Nothing is called on `push` before the status is read, so only its own repetition can turn it
  // on again.
  stubBrowser({ subscribedWith: VAPID_PUBLIC_KEY_OF_TEST_GATEWAY });
  Object.assign(Notification, { permission: 'granted' });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await push.getStatus()).toEqual({ enabled: true, label: 'On' });
});

test('a push subscription is renewed when the gateway has a new key, and turning notifications off ends only the subscription of this browser', async () => {
  // A subscription with the gateway's current key is kept, while one with another key is replaced
  // exactly once.
  expect((await enable({ subscribedWith: VAPID_PUBLIC_KEY_OF_TEST_GATEWAY })).subscribe).not.toHaveBeenCalled();
  const { push, posted, subscribe } = await enable({ subscribedWith: 'BAEC' });
  expect(subscribe).toHaveBeenCalledTimes(1);
  // The plain object of the stub cannot be constructed, but a request with `onClick` is shown
  // through `new Notification`, so a class takes its place.
  vi.stubGlobal('Notification', Object.assign(class {}, { permission: 'granted' }));
  const show = () => browserNotifications.showNotification({ id: 7, title: 'Tillwick', body: 'New', onClick() {} });
  expect(await show()).toBe(7);
  await push.disable();
  // After the user has turned notifications off, an open page shows none either, although the browser would still allow it.
  expect(await show()).toBeUndefined();
  // The first request was the registration. The account's `did:quor:A` is expected in lower case
  // here.
  const [, off] = posted;
  expect(off).toEqual({ path: '/push/unsubscribe', body: { did: 'did:quor:a', endpoint: 'https://push.example/1' } });
  // Turning off twice sends nothing more, so the count stays at two.
  await push.disable();
  expect(posted).toHaveLength(2);
});
