/** Tests push notifications while the app is closed: from the gateway to the tap on the notification. */
import { type Browser, type BrowserContext, chromium, type Locator, type Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { launchOptions } from '../scripts/chromium.mjs';
import { runPushService } from '../server/testing/runPushService';
import { appIn } from './appInPage';
import { sharedBrowser } from './browser';
import { befriend, message, openSettings, openThread, restoreByHandle, signOut, write } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

let browser: Browser;
let app: TestApp;
let service: Awaited<ReturnType<typeof runPushService>>;
/** For each push endpoint, a function that delivers a push to the browser with this endpoint. */
const deliver = new Map<string, (text: string) => Promise<unknown>>();

beforeAll(async () => {
  browser = await chromium.launch(launchOptions({ whole: true }));
  app = await startTestApp({ pushToLoopback: true }, browser);
  service = await runPushService(
    ({ to, text }) =>
      void deliver
        .get(to)?.(text)
        .catch(() => undefined),
  );
});
// Close all pages, because a user with an open page gets no push.
afterEach(() => app.closeDevices());
afterAll(async () => {
  await app?.stop();
  service?.stop();
  await browser?.close();
});

/** Returns a user who only sends messages, so their browser need not support notifications. */
const sender = async (name: string) => app.newUser(name, { browser: await sharedBrowser() });

/** Replaces the push service, which test browsers cannot reach. Pushes for `endpoint` go to the browser's service worker. */
async function connectToService({ context, page }: Person, endpoint: string): Promise<void> {
  await context.addInitScript((subscription) => {
    const KEY = 'subscribed-with';
    const current = () => {
      const key = localStorage.getItem(KEY);
      return (
        key && {
          ...subscription,
          options: { applicationServerKey: Uint8Array.from(JSON.parse(key)).buffer },
          toJSON: () => subscription,
          unsubscribe: async () => localStorage.removeItem(KEY),
        }
      );
    };
    Object.assign(PushManager.prototype, {
      getSubscription: async () => current() || null,
      async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
        localStorage.setItem(KEY, JSON.stringify([...applicationServerKey]));
        return current();
      },
    });
  }, service.subscription(endpoint));
  await page.reload();

  // Leave this empty page open, because the browser has to keep running when the app is closed.
  const blank = await context.newPage();
  const devTools = await context.newCDPSession(blank);
  let registrationId = '';
  devTools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
    registrationId = registrations.find((one) => !one.isDeleted)?.registrationId ?? registrationId;
  });
  await devTools.send('ServiceWorker.enable');
  deliver.set(endpoint, (data) =>
    devTools.send('ServiceWorker.deliverPushMessage', { origin: app.origin, registrationId, data }),
  );
  await page.bringToFront();
}

/** Clicks until notifications are on. The app gives up after a few seconds, which may be too short on a busy machine. */
const turnOn = (page: Page, button: Locator) =>
  expect
    .poll(async () => {
      const isOn = await page.evaluate(() => localStorage.getItem('halvex_push_enabled_v1') !== null);
      if (!isOn) await button.click({ timeout: 1_000 }).catch(() => undefined);
      return isOn;
    })
    .toBe(true);

/**
 * Runs in the service worker, and makes showing and listing notifications wait for each other. Chromium loses a notification if both happen
 * at the same time.
 */
function serializeNotificationCalls(): void {
  let last: Promise<unknown> = Promise.resolve();
  const { prototype } = ServiceWorkerRegistration;
  for (const name of ['showNotification', 'getNotifications'] as const) {
    const ask = prototype[name] as (...values: unknown[]) => Promise<unknown>;
    const askAfterTheLast = function (this: ServiceWorkerRegistration, ...values: unknown[]) {
      const answer = last.then(() => ask.apply(this, values));
      last = answer.catch(() => undefined);
      return answer;
    };
    Object.assign(prototype, { [name]: askAfterTheLast });
  }
}

/** Closes the page and its connection. Otherwise the gateway would wait some seconds before it sends a push. */
async function closeApp({ context, page }: Person): Promise<void> {
  await worker(context).evaluate(serializeNotificationCalls);
  const did = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity?.did);
  await page.close();
  app.gateway.cut(did);
}

/** The browser's service worker, which also runs without a page. */
const worker = (context: BrowserContext) => context.serviceWorkers()[0]!;
const shown = (context: BrowserContext) =>
  worker(context).evaluate(async () => {
    const { registration } = globalThis as unknown as { registration: ServiceWorkerRegistration };
    return (await registration.getNotifications()).map(({ title, body, data }) => ({ title, body, data }));
  });

/** Simulates a tap on the notification. Returns the address to open, because only a real tap may open a window. */
const tapNotification = (context: BrowserContext) =>
  worker(context).evaluate(async () => {
    const scope = globalThis as unknown as {
      registration: ServiceWorkerRegistration;
      clients: { openWindow(address: string): Promise<null> };
      NotificationEvent: new (type: string, init: object) => Event;
    };
    const [notification] = await scope.registration.getNotifications();
    return new Promise<string>((resolve) => {
      scope.clients.openWindow = async (address) => {
        resolve(address);
        return null;
      };
      dispatchEvent(new scope.NotificationEvent('notificationclick', { notification }));
    });
  });

test('a friend whose app is closed gets a notification that shows neither the text nor the sender, and tapping it opens the message', async () => {
  const [ada, ben] = await Promise.all([sender('ada_l'), app.newUser('ben_k')]);
  await connectToService(ben, 'ben');
  await ben.page.evaluate(() => localStorage.removeItem('halvex_push_prompt_done'));
  await ben.page.reload();
  const offer = ben.page.getByRole('dialog', { name: 'Enable notifications' });
  await offer.waitFor();
  await ben.context.grantPermissions(['notifications']);
  await turnOn(ben.page, offer.getByRole('button', { name: 'Enable', exact: true }));
  await offer.waitFor({ state: 'detached' });
  await closeApp(ben);

  await openThread(ada.page, ben.name);
  await write(ada.page, 'Meet at six');
  await expect.poll(() => shown(ben.context)).toMatchObject([{ title: 'Tillwick', body: 'You have a new message' }]);
  const { publicKey } = await (await fetch(`${app.origin}/push/vapid-public-key`)).json();
  expect(service.pushes.map(({ to, key }) => ({ to, key }))).toEqual([{ to: 'ben', key: publicKey }]);
  expect(JSON.stringify([service.pushes, await shown(ben.context)])).not.toMatch(/at six|ada_l/i);

  const address = await tapNotification(ben.context);
  ben.page = await ben.context.newPage();
  await ben.page.goto(app.origin + address);
  await message(ben.page, 'Meet at six').waitFor();
  await expect.poll(() => shown(ben.context)).toEqual([]);
});

/** Delays the page's alerts, so that other tabs have time to report that the message is being read, even on a busy machine. */
const TIME_FOR_OTHER_TABS_TO_CANCEL_ALERT_IN_TEST_MS = 10_000;

/** Counts the notifications and sounds of a page. `isHidden` simulates a background tab. */
async function watchAlerts(page: Page, isHidden: boolean) {
  await page.evaluate(
    ([hidden, pauseMs]) => {
      const { setTimeout } = globalThis;
      const patiently = (run: TimerHandler, ms?: number) => setTimeout(run, ms === 500 ? pauseMs : ms);
      globalThis.setTimeout = patiently as typeof setTimeout;
      const counts = { notifications: 0, sounds: 0 };
      Object.assign(globalThis, { counts });
      const { showNotification } = ServiceWorkerRegistration.prototype;
      ServiceWorkerRegistration.prototype.showNotification = function (...args) {
        counts.notifications++;
        return showNotification.apply(this, args);
      };
      navigator.vibrate = () => Boolean(++counts.sounds);
      Object.defineProperty(document, 'hidden', { get: () => hidden });
      document.dispatchEvent(new Event('visibilitychange'));
    },
    [isHidden, TIME_FOR_OTHER_TABS_TO_CANCEL_ALERT_IN_TEST_MS] as const,
  );
  return () => page.evaluate(() => (globalThis as unknown as { counts: object }).counts);
}

test('with several tabs open, a message raises one alert, and none if it is being read in one of the tabs', async () => {
  const [ada, ben, cal] = await Promise.all([sender('ada_l'), app.newUser('ben_k'), sender('cal_m')]);
  await befriend(cal, ben);
  await ben.context.grantPermissions(['notifications']);
  const tabs = [ben.page, await ben.context.newPage(), await ben.context.newPage()];
  for (const page of tabs.slice(1)) await page.goto(app.origin);
  const reading = tabs[1]!;
  await reading.bringToFront();
  await openThread(reading, ada.name);
  const counts = await Promise.all(tabs.map((page) => watchAlerts(page, page !== reading)));
  const total = async () => {
    const all = (await Promise.all(counts.map((count) => count()))) as { notifications: number; sounds: number }[];
    return [all.reduce((sum, one) => sum + one.notifications, 0), all.reduce((sum, one) => sum + one.sounds, 0)];
  };

  await openThread(ada.page, ben.name);
  await write(ada.page, 'are you reading this?');
  await message(reading, 'are you reading this?').waitFor();
  await ada.page.getByRole('img', { name: 'Read' }).first().waitFor();
  // Wait longer than the delay of notifications and sounds, so that a superfluous one would be counted.
  await reading.waitForTimeout(TIME_FOR_OTHER_TABS_TO_CANCEL_ALERT_IN_TEST_MS + 500);
  expect(await total()).toEqual([0, 0]);

  await openThread(cal.page, ben.name);
  await write(cal.page, 'and this?');
  await expect.poll(total).toEqual([1, 1]);
  await reading.waitForTimeout(1_000);
  expect(await total()).toEqual([1, 1]);
});

test("notifications can be turned off in one browser and stay on in another; the next user of a browser gets none of the former user's notifications", async () => {
  const [ada, one, two] = await Promise.all([sender('ada_l'), app.newUser('ben_k'), app.newUser('ben_k')]);
  const browsers = { one, two };
  for (const [name, person] of Object.entries(browsers)) {
    await person.context.grantPermissions(['notifications']);
    await connectToService(person, name);
    await person.page.getByRole('button', { name: 'Me', exact: true }).click();
    await person.page.getByRole('button', { name: /^Notifications/ }).click();
    await turnOn(person.page, person.page.getByRole('button', { name: 'Turn on notifications' }));
    await person.page.getByRole('button', { name: 'Turn off notifications' }).waitFor();
  }
  await one.page.reload();
  await openSettings(one.page, 'Notifications On · Sound on');
  await one.page.getByRole('button', { name: 'Turn off notifications' }).click();
  await one.page.getByRole('button', { name: 'Turn on notifications' }).waitFor();
  await Promise.all([closeApp(one), closeApp(two)]);
  const pushed = () => service.pushes.map(({ to }) => to).filter((to) => to in browsers);

  await openThread(ada.page, 'ben_k');
  await write(ada.page, 'hello?');
  await expect.poll(() => shown(two.context)).toHaveLength(1);
  expect(pushed()).toEqual(['two']);

  two.page = await two.context.newPage();
  await two.page.goto(app.origin);
  await signOut(two.page);
  expect(await shown(two.context)).toEqual([]);
  await two.page.getByRole('button', { name: 'Switch account or restore' }).click();
  await restoreByHandle(two.page, 'cal_m');
  await two.page.getByRole('alertdialog').getByRole('button', { name: 'Open @cal_m' }).click();
  await two.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await closeApp(two);
  await write(ada.page, 'still there?');
  await ada.page.getByRole('img', { name: 'Sent' }).last().waitFor();
  await ada.page.waitForTimeout(1_000);
  expect([pushed(), await shown(two.context)]).toEqual([['two'], []]);
});
