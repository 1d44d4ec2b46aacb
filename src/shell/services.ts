/**
 * Every service of the app, built once and in one place. A service gets what it needs as dependencies and reads the other
 * services when it is called, so the order below is no more than an order of reading.
 */
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { kv } from '../device/kv';
import type { Services, Store } from '../foundation/app';
import { sharedNow as now, sharedClock } from '../foundation/clock';
import { getDaemonToken } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { createBackgroundNotices } from '../gateway/backgroundNotices';
import { createMessaging } from '../messaging/createMessaging';
import { nextMessageId } from '../messaging/messageClock';
import type { ConnectionInfo } from '../messaging/sending/networkWatchdog';
import { createOverlays, createShownMedia } from '../ui';
import { createAccountServices } from '../vault/accountServices';
import { createIncoming } from './actions/incoming';
import { createMayInterrupt } from './actions/mayInterrupt';
import { createThreads } from './actions/threads';
import { createToast } from './actions/toast';
import { createUnfinished } from './actions/unfinished';
import { addRooms, addServices, type SessionServices } from './features';
import { createAccountHost } from './session/accountHost';
import { createOfflineCatchUp } from './session/offlineCatchUp';
import { createSessionRunner } from './session/sessionRunner';
import { createUnheard } from './unheard';

export function createServices(store: Store): Services {
  const services = {} as Services;
  const app = { store, services };
  return Object.assign(services, {
    ...createMessaging({
      ...app,
      kv,
      now,
      clock: sharedClock,
      nextMessageId,
      fetch: fetchWithTimeout,
      locks: navigator.locks,
      network: {
        isOnline: () => navigator.onLine,
        connection: (navigator as { connection?: ConnectionInfo }).connection,
        page: window,
      },
    }),

    // What the screens ask and tell.
    overlays: createOverlays(),
    toast: createToast(store),
    threads: createThreads(app),
    incoming: createIncoming(app),
    mayInterrupt: createMayInterrupt(app),
    unfinished: createUnfinished(app),
    unheard: createUnheard(app),

    // The account, and the session that runs on it: filled by each start-up.
    ...createAccountServices(createAccountHost(app)),
    sessionRunner: createSessionRunner(app),
    session: null,
    offlineCatchUp: createOfflineCatchUp(),
    backgroundNotices: createBackgroundNotices({
      now,
      getToken: getDaemonToken,
      keepAlive: KeepAliveBridge,
      toast: (...line) => services.toast(...line),
    }),

    shownMedia: createShownMedia({ load: (media, isWanted) => services.mediaFiles.load(media, isWanted) }),

    ...addServices(app),
    features: addRooms(app),
  } satisfies Omit<Services, keyof SessionServices>);
}
