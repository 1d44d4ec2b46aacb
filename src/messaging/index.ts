import { kv } from '../device/kv';
import type { App } from '../foundation/app';
import { sharedClock, sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import { addTexts } from '../foundation/texts/catalogs';
import { nextMessageId } from './messageClock';
import type { ConnectionInfo } from './sending/networkWatchdog';

/** The feature for messages and contacts, and their storage. Its services are loaded when an account is open. */
export const messaging = {
  sessionServices: async () => {
    const [{ createMessaging }, { sessionTexts }] = await Promise.all([
      import('./createMessaging'),
      import('../foundation/texts/sessionTexts'),
    ]);
    addTexts(sessionTexts);
    return (app: App) =>
      createMessaging({
        ...app,
        kv,
        contactStore: app.services.contactStore,
        now: sharedNow,
        clock: sharedClock,
        nextMessageId,
        locks: navigator.locks,
        network: {
          isOnline: () => navigator.onLine,
          connection: (navigator as { connection?: ConnectionInfo }).connection,
          page: window,
        },
      });
  },
} satisfies Feature;
