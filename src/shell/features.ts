/** Everything that comes in by the one door, in the order in which menus show what it adds and a session begins. */

import { account } from '../accounts';
import { backup } from '../accounts/backup';
import { devices } from '../accounts/devices';
import { faceToFace } from '../accounts/facetoface';
import { onboarding } from '../accounts/onboarding';
import { transfer } from '../accounts/transfer';
import { assistant } from '../assistant';
import { assistantKey } from '../assistant/cloud';
import { calls } from '../calls';
import { meetings } from '../calls/meeting';
import type { App } from '../foundation/app';
import { addedTo, type Feature, type Life, type Rooms } from '../foundation/features';
import type { SheetLoaders } from '../foundation/sheets';
import { groups } from '../groups';
import { install } from '../install';
import { messaging } from '../messaging';
import { files } from '../messaging/files';
import { receiving } from '../messaging/receiving';
import type { ControlTakers } from '../messaging/receiving/inboundPorts';
import { moments } from '../moments';
import { live } from '../moments/live';
import { notifications } from '../notifications';
import { outbox } from '../outbox';
import { safety } from '../safety';
import { schedule } from '../schedule';
import { settings } from '../settings';
import { keepAlive } from '../settings/keepAlive';
import { lab } from '../settings/lab';
import { conversation } from '../thread';
import { guidance } from './actions';
import { chatMenu } from './chatMenu';
import { friends } from './friends';
import { nearfield } from './friends/nearfield';
import { withTexts } from './withTexts';

const list = [
  messaging,
  guidance,
  receiving,
  files,
  conversation,
  chatMenu,
  friends,
  nearfield,
  groups,
  calls,
  meetings,
  moments,
  live,
  assistant,
  safety,
  schedule,
  outbox,
  onboarding,
  transfer,
  backup,
  devices,
  faceToFace,
  account,
  settings,
  keepAlive,
  lab,
  assistantKey,
  notifications,
  install,
] as const;

export const features: readonly Feature[] = list;

/** Each room asks here for what features add to it. */
export const addRooms = (app: App): Rooms => ({
  inbound: addedTo('inbound', features, app),
  controls: addedTo('controls', features, app) as Whole<Required<ControlTakers>, All<ControlsOf<Union>>>,
  outbound: addedTo('outbound', features, app),
  thread: addedTo('thread', features, app),
  bodies: addedTo('bodies', features, app),
  chatMenu: addedTo('chatMenu', features, app),
  backups: addedTo('backups', features, app),
});

type Union = (typeof list)[number];
type StateOf<F> = F extends { state(): infer S } ? S : never;
type ServicesOf<F> = F extends { services(app: App): infer S } ? S : never;
type SheetsOf<F> = F extends { sheets: infer S } ? S : never;
type ControlsOf<F> = F extends { controls(app: App): infer C } ? C : never;
type All<T> = (T extends unknown ? (each: T) => void : never) extends (all: infer A) => void ? A : never;
/** What is declared, some feature has to bring. One that is forgotten, or whose feature is not in the list, does not compile. */
type Whole<Declared, Brought extends Declared> = Brought;

export type EverySheet = Whole<SheetLoaders, All<SheetsOf<Union>>>;

/** Before anything was loaded. */
export const addState = (): All<StateOf<Union>> => Object.assign({}, ...features.map(({ state }) => state?.()));

/** The compiler knows which services these are, so that a forgotten one is missed. */
export const addServices = (app: App): All<ServicesOf<Union>> =>
  Object.assign({}, ...features.map(({ services }) => services?.(app)));

type SessionServicesOf<F> = F extends { sessionServices(): Promise<(app: App) => infer S> } ? S : never;
export type SessionServices = All<SessionServicesOf<Union>>;

/** Its menu entries and signal handlers speak to the user before one of its sheets has brought its texts. */
const needsTexts = (feature: Feature, { services }: App) =>
  Object.keys(services.features).some((room) => room in feature);

export async function addSessionServices(app: App): Promise<void> {
  const makers = await Promise.all(
    features.map((feature) => {
      const load = async () => feature.sessionServices?.();
      return needsTexts(feature, app) ? withTexts(feature, load) : load();
    }),
  );
  for (const make of makers) Object.assign(app.services, make?.(app));
}

/** Makes what features do during one session. Their services have to be there. */
export async function addLives(app: App): Promise<readonly Life[]> {
  const makers = await Promise.all(features.map((feature) => feature.life?.()));
  return makers.flatMap((make) => make?.(app) ?? []);
}
