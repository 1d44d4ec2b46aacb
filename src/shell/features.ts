/** All features. Their order is the order of their menu entries, and the order in which they start when an account is opened. */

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
import { collectExtensions, type ExtensionPoints, type Feature, type Life } from '../foundation/features';
import type { SheetLoaders } from '../foundation/sheets';
import { groups } from '../groups';
import { install } from '../install';
import { messaging } from '../messaging';
import { files } from '../messaging/files';
import { receiving } from '../messaging/receiving';
import type { ControlHandlers } from '../messaging/receiving/inboundPorts';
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

/** What all features add to places outside them, such as menu entries and message bubbles. */
export const addRooms = (app: App): ExtensionPoints => ({
  inbound: collectExtensions('inbound', features, app),
  controls: collectExtensions('controls', features, app) as Complete<Required<ControlHandlers>, All<ControlsOf<Union>>>,
  outbound: collectExtensions('outbound', features, app),
  thread: collectExtensions('thread', features, app),
  bodies: collectExtensions('bodies', features, app),
  chatMenu: collectExtensions('chatMenu', features, app),
  backups: collectExtensions('backups', features, app),
});

type Union = (typeof list)[number];
type StateOf<F> = F extends { state(): infer S } ? S : never;
type ServicesOf<F> = F extends { services(app: App): infer S } ? S : never;
type SheetsOf<F> = F extends { sheets: infer S } ? S : never;
type ControlsOf<F> = F extends { controls(app: App): infer C } ? C : never;
type All<T> = (T extends unknown ? (each: T) => void : never) extends (all: infer A) => void ? A : never;
/** Fails to compile if a feature has declared something, such as a sheet, that no feature in the list provides. */
type Complete<Declared, Brought extends Declared> = Brought;

export type EverySheet = Complete<SheetLoaders, All<SheetsOf<Union>>>;

/** Creates the part of the state that belongs to features, with its initial values. */
export const addState = (): All<StateOf<Union>> => Object.assign({}, ...features.map(({ state }) => state?.()));

/** Creates the features' services. The return type names each of them, so the compiler reports a missing one. */
export const addServices = (app: App): All<ServicesOf<Union>> =>
  Object.assign({}, ...features.map(({ services }) => services?.(app)));

type SessionServicesOf<F> = F extends { sessionServices(): Promise<(app: App) => infer S> } ? S : never;
export type SessionServices = All<SessionServicesOf<Union>>;

/**
 * Whether the feature needs its texts before any of its sheets has loaded them. That is so if it has menu entries or signal handlers,
 * because these show texts.
 */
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

/** Collects what features do while an account is open. Call this after the features' services were created. */
export async function addLives(app: App): Promise<readonly Life[]> {
  const makers = await Promise.all(features.map((feature) => feature.life?.()));
  return makers.flatMap((make) => make?.(app) ?? []);
}
