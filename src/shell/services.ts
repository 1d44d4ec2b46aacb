/**
 * Creates the services that exist from the start of the page. The first screen waits for all of them, so services that are only needed
 * with an open account belong to the `sessionServices` of a feature. Services look each other up when they are called, so their order
 * here does not matter.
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
    // Services that the screens use directly, such as dialogs and toasts.
    overlays: createOverlays(),
    toast: createToast(store),
    unheard: createUnheard(app),
    shownMedia: createShownMedia({ load: (media, isWanted) => services.mediaFiles.load(media, isWanted) }),

    // The user's account. `session` has the services that exist only while the account is open.
    ...createKnownPeople({ kv, fetch: fetchWithTimeout }),
    ...createAccountServices(createAccountHost(app)),
    sessionRunner: createSessionRunner(app),
    session: null,

    ...addServices(app),
    features: addRooms(app),
  } satisfies Omit<Services, keyof SessionServices>);
}
