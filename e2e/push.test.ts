/** People hear of messages while the app is closed: from the gateway's push to the tap on the notification. */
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
/** The browser behind each endpoint. */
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
// Whoever has a page open elsewhere needs no push.
afterEach(() => app.closeDevices());
afterAll(async () => {
  await app?.stop();
  service?.stop();
  await browser?.close();
});

/** Is never notified, so a browser without windows will do. */
const sender = async (name: string) => app.newUser(name, { browser: await sharedBrowser() });

/**
 * Browsers of tests have no line to any push service. This one answers in its place, and hands what comes for `endpoint` to the
 * browser's worker.
 */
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

  // Stays in front when the app is closed: a page of tests counts as seen.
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

/** What takes longer than some seconds the app gives up, and says so: on a busy machine it is asked again. */
const turnOn = (page: Page, button: Locator) =>
  expect
    .poll(async () => {
      const isOn = await page.evaluate(() => localStorage.getItem('halvex_push_enabled_v1') !== null);
      if (!isOn) await button.click({ timeout: 1_000 }).catch(() => undefined);
      return isOn;
    })
    .toBe(true);

/**
 * Chromium forgets a notification when somebody asks for all of them in the moment in which it is shown. These tests ask again and
 * again, so both wait for each other. Runs in the worker of a browser.
 */
function askInTurn(): void {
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

/** The gateway notices at once: otherwise it waits for some seconds whether the page still reads what came while it closed. */
async function closeApp({ context, page }: Person): Promise<void> {
  await worker(context).evaluate(askInTurn);
  const did = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity?.did);
  await page.close();
  app.gateway.cut(did);
}

/** Runs in the worker of a browser, which lives on without a page. */
const worker = (context: BrowserContext) => context.serviceWorkers()[0]!;
const shown = (context: BrowserContext) =>
  worker(context).evaluate(async () => {
    const { registration } = globalThis as unknown as { registration: ServiceWorkerRegistration };
    return (await registration.getNotifications()).map(({ title, body, data }) => ({ title, body, data }));
  });

/** As the system does it. Only a real finger may open a window, so the answer is the address. */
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

test('a message rings at a friend who closed the app, tells nothing to anybody else, and a tap opens it', async () => {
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

/** Alerts wait for this long here, so that a busy machine has time to say that somebody reads. */
const PAUSE_MS = 10_000;

/** Counts what the page raises. `isHidden` as for a tab behind another one. */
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
    [isHidden, PAUSE_MS] as const,
  );
  return () => page.evaluate(() => (globalThis as unknown as { counts: object }).counts);
}

test('with several tabs only what nobody reads in any of them alerts, and once', async () => {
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
  // Later than an alert would come.
  await reading.waitForTimeout(PAUSE_MS + 500);
  expect(await total()).toEqual([0, 0]);

  await openThread(cal.page, ben.name);
  await write(cal.page, 'and this?');
  await expect.poll(total).toEqual([1, 1]);
  await reading.waitForTimeout(1_000);
  expect(await total()).toEqual([1, 1]);
});

test('one browser is switched off, the other still rings; whoever signs in there next hears nothing', async () => {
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
