/**
 * The services that are there from the page's beginning, built in one place. The first screen waits for all that is named here:
 * what nobody asks for before an account is open comes as the `sessionServices` of a feature. A service gets what it needs as
 * dependencies and reads the other services when it is called, so the order below is no more than an order of reading.
 */
import { kv } from '../device/kv';
import type { Services, Store } from '../foundation/app';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { createKnownPeople } from '../messaging/contacts/knownPeople';
import { createOverlays, createShownMedia } from '../ui';
import { createAccountServices } from '../vault/accountServices';
import { createToast } from './actions/toast';
import { addRooms, addServices, type SessionServices } from './features';
import { createAccountHost } from './session/accountHost';
import { createSessionRunner } from './session/sessionRunner';
import { createUnheard } from './unheard';

export function createServices(store: Store): Services {
  const services = {} as Services;
  const app = { store, services };
  return Object.assign(services, {
    // What the screens ask and tell.
    overlays: createOverlays(),
    toast: createToast(store),
    unheard: createUnheard(app),
    shownMedia: createShownMedia({ load: (media, isWanted) => services.mediaFiles.load(media, isWanted) }),

    // The account, and the session that runs on it: filled by each start-up.
    ...createKnownPeople({ kv, fetch: fetchWithTimeout }),
    ...createAccountServices(createAccountHost(app)),
    sessionRunner: createSessionRunner(app),
    session: null,

    ...addServices(app),
    features: addRooms(app),
  } satisfies Omit<Services, keyof SessionServices>);
}
