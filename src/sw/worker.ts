/** The service worker: the only part of the app that runs while no page is open. It decrypts nothing and has no keys. */
import type { ToWorker } from '../device/workerMessages';
import { readFields } from '../foundation/readers';
import { type Build, createAppCache } from './appCache';
import { contacts } from './contacts';
import { inbox } from './inbox';
import { createNotifications, type NotificationsDeps } from './notifications';

declare const self: ServiceWorkerGlobalScope & { buildNotificationCopy?: NotificationsDeps['buildCopy'] };
/** The build of the app to which this service worker belongs. The bundler inserts it. */
declare const __BUILD__: Build;

/** How often the service worker tells a page how much of a new build is stored. */
const APP_UPDATE_PROGRESS_REPORT_INTERVAL_MS = 250;

try {
  self.importScripts('/sw-notify-copy.js');
} catch (error) {
  console.warn('[SW] no notification copy', error);
}

const { registration, clients, location } = self;
const build = __BUILD__;
const appCache = createAppCache({ build, origin: location.origin });
const notifications = createNotifications({
  show: (title, options) => registration.showNotification(title, options),
  shown: () => registration.getNotifications(),
  windows: () => clients.matchAll({ type: 'window', includeUncontrolled: true }),
  openWindow: (address) => clients.openWindow(address),
  fetch: self.fetch.bind(self),
  setBadge: () => self.navigator.setAppBadge?.(),
  ...{ contacts, inbox, buildCopy: self.buildNotificationCopy },
});

// A new service worker takes over immediately, without waiting until all pages of the app are closed.
self.addEventListener('install', () => void self.skipWaiting());
registration.addEventListener('updatefound', appCache.stopStoring);
self.addEventListener('activate', (event) => {
  event.waitUntil(appCache.clearForeign().finally(() => clients.claim()));
});

self.addEventListener('fetch', (event) => {
  const answer = appCache.answer(event.request, (work) => event.waitUntil(work));
  if (answer) event.respondWith(answer);
});

self.addEventListener('push', (event) => event.waitUntil(notifications.push(event.data?.text())));
self.addEventListener('notificationclick', (event) => {
  event.waitUntil(notifications.tap(event.notification, event.action));
});

const orders: { [T in ToWorker['type']]: (event: ExtendableMessageEvent) => unknown } = {
  SKIP_WAITING: () => self.skipWaiting(),
  CLEAR_CACHE: appCache.clear,
  STORE_BUILD: async ({ ports: [asker] }) => {
    const telling =
      asker &&
      setInterval(() => asker.postMessage({ share: appCache.storedShare() }), APP_UPDATE_PROGRESS_REPORT_INTERVAL_MS);
    const ok = await appCache.storeBuild();
    clearInterval(telling);
    asker?.postMessage({ ok, build: build.id });
  },
  CANCEL_CALL_NOTIFICATIONS: notifications.closeCalls,
  CLEAR_CHAT_NOTIFICATIONS: ({ data }) => notifications.closeMessages(data.peerDid),
  async DRAIN_INBOX({ ports, source }) {
    const items = await inbox.drain();
    ports[0]?.postMessage({ ok: true, items });
    source?.postMessage({ type: 'INBOX_DRAINED', items });
  },
  // A page sends this message when it has stored changed contacts. Nothing has to be done, because the service worker reads the contacts
  // from the database for every push.
  CONTACTS_UPDATED: () => undefined,
};

self.addEventListener('message', (event) => {
  const type = readFields(event.data)?.type;
  if (typeof type === 'string' && Object.hasOwn(orders, type))
    event.waitUntil(Promise.resolve(orders[type as ToWorker['type']](event)));
});
