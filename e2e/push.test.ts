/** People hear of messages while the app is closed: from the gateway's push to the tap on the notification. */
import { type Browser, type BrowserContext, chromium } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchOptions } from '../scripts/chromium.mjs';
import { runPushService } from '../server/testing/runPushService';
import { message, openThread, write } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

let browser: Browser;
let app: TestApp;
let service: Awaited<ReturnType<typeof runPushService>>;
/** The browser behind each endpoint. */
const deliver = new Map<string, (text: string) => Promise<unknown>>();

beforeAll(async () => {
  browser = await chromium.launch(launchOptions({ whole: true }));
  app = await startTestApp({ pushToLoopback: true }, browser);
  service = await runPushService(({ to, text }) => void deliver.get(to)?.(text));
});
afterAll(async () => {
  await app?.stop();
  service?.stop();
  await browser?.close();
});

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
  const [ada, ben] = await app.twoUsers();
  await connectToService(ben, 'ben');
  await ben.page.evaluate(() => localStorage.removeItem('halvex_push_prompt_done'));
  await ben.page.reload();
  const offer = ben.page.getByRole('dialog', { name: 'Enable notifications' });
  await offer.waitFor();
  await ben.context.grantPermissions(['notifications']);
  await offer.getByRole('button', { name: 'Enable', exact: true }).click();
  await offer.waitFor({ state: 'detached' });
  await ben.page.close();

  await openThread(ada.page, ben.name);
  await write(ada.page, 'Meet at six');
  await expect.poll(() => shown(ben.context)).toMatchObject([{ title: 'Tillwick', body: 'You have a new message' }]);
  const { publicKey } = await (await fetch(`${app.origin}/push/vapid-public-key`)).json();
  expect(service.pushes.map(({ to, key }) => ({ to, key }))).toEqual([{ to: 'ben', key: publicKey }]);
  expect(JSON.stringify([service.pushes, await shown(ben.context)])).not.toMatch(/six|ada/i);

  const address = await tapNotification(ben.context);
  ben.page = await ben.context.newPage();
  await ben.page.goto(app.origin + address);
  await message(ben.page, 'Meet at six').waitFor();
  await expect.poll(() => shown(ben.context)).toEqual([]);
});
