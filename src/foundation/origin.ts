/**
 * The addresses of the gateways. The first gateway is the one that the user has chosen, otherwise the one that the app was built for or
 * loaded from. It can name sibling gateways that serve the same people. If the app is connected to one of them, it also sends all HTTPS
 * requests there.
 */
import { buildSettings } from '../device/buildSettings';
import { createDeviceSetting } from '../device/deviceSetting';
import { readLocal, removeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { LocalKey } from '../device/persistedNames';
import { ErrorForUser } from './ErrorForUser';
import { readFields, readList, readText } from './readers';

const CUSTOM_ORIGIN_KEY: LocalKey = 'halvex_custom_gateway_origin_v1';

const isLoopback = (url: URL) => ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
const withoutSlash = (origin: string) => origin.replace(/\/$/, '');

/**
 * Reads the address of a gateway that a user has typed. Uses https unless the address says otherwise, and allows plain http only for this
 * machine. Null if the address is not valid.
 */
export function normalizeGatewayOrigin(text: string): string | null {
  const typed = text.trim();
  if (!typed) return null;
  try {
    const url = new URL(/^https?:\/\//i.test(typed) ? typed : `https://${typed}`);
    return url.hostname && (url.protocol === 'https:' || isLoopback(url)) ? url.origin : null;
  } catch {
    return null;
  }
}

export const getCustomGatewayOrigin = (): string | null => normalizeGatewayOrigin(readLocal(CUSTOM_ORIGIN_KEY) ?? '');

/** Stores the gateway that the user has chosen, and returns its origin. An open connection stays as it is. */
export function setCustomGatewayOrigin(text: string): string {
  const origin = normalizeGatewayOrigin(text);
  if (!origin) throw new ErrorForUser('gatewayNode.invalidAddress');
  localStorage.setItem(CUSTOM_ORIGIN_KEY, origin);
  return origin;
}

export const clearCustomGatewayOrigin = (): void => removeLocal(CUSTOM_ORIGIN_KEY);

/** Calls `tell` when the user chooses another gateway in another tab. Returns a function that unsubscribes. */
export function onGatewayChosenElsewhere(tell: () => void): () => void {
  const here = getCustomGatewayOrigin();
  const look = () => void (getCustomGatewayOrigin() !== here && tell());
  // Browsers send the "storage" event only to other tabs, so `tell` is not called when the user chooses a gateway in this tab.
  globalThis.addEventListener?.('storage', look);
  return () => globalThis.removeEventListener?.('storage', look);
}

/**
 * The address of the first gateway: the one that the user has chosen, or else the one that the app was built for or loaded from. Invite
 * links begin with it, because the people who get them do not know the other gateways.
 */
export function resolvePublicOrigin(): string {
  const built = isNativeShell() ? buildSettings.prodGatewayOrigin : '';
  return getCustomGatewayOrigin() ?? (built || location.origin);
}

const MAX_STORED_GATEWAYS_WITH_SAME_USERS = 100;

/**
 * `siblings`: other gateways that serve the same people, as the gateway `first` has named them. `current`: the gateway to which the app is
 * connected.
 */
type KnownGateways = { first: string; siblings: readonly string[]; current: string };
const noKnownGateways: KnownGateways = { first: '', siblings: [], current: '' };

const readOrigin = (value: unknown) => normalizeGatewayOrigin(readText(value) ?? '');
/** The known gateways. All tabs share them, and are told about changes. */
const knownGateways = createDeviceSetting<KnownGateways>('halvex_sibling_gateways_v1', {
  read(text) {
    const fields = readFields(JSON.parse(text));
    const siblings = readList(fields?.siblings, MAX_STORED_GATEWAYS_WITH_SAME_USERS, readOrigin) ?? [];
    return { first: readOrigin(fields?.first) ?? '', siblings, current: readOrigin(fields?.current) ?? '' };
  },
  write: JSON.stringify,
  initial: () => noKnownGateways,
});

/**
 * The known gateways, if the app may use them. Empty if the user has chosen a gateway, or if the list came from a gateway that this app no
 * longer uses.
 */
function currentGateways(): KnownGateways {
  const known = knownGateways.get();
  return known.first === resolvePublicOrigin() && !getCustomGatewayOrigin() ? known : noKnownGateways;
}

export const getSiblingGateways = (): readonly string[] => currentGateways().siblings;

/**
 * Stores the addresses of other gateways that serve the same people. The gateway `first` has named them. Does nothing if the user has
 * chosen another gateway since the app asked for them.
 */
export function setSiblingGateways(siblings: readonly string[], first = resolvePublicOrigin()): void {
  const { siblings: old, current } = currentGateways();
  if (getCustomGatewayOrigin() || first !== resolvePublicOrigin() || siblings.join() === old.join()) return;
  knownGateways.set({ first, siblings, current });
}

/**
 * Stores the address of the gateway to which the app is connected. Does nothing if the app knows no other gateways that serve the same
 * people.
 */
export function setCurrentGateway(origin: string): void {
  const known = currentGateways();
  if (known !== noKnownGateways && known.current !== origin) knownGateways.set({ ...known, current: origin });
}

/** The address to which HTTPS requests go. It can change while the app runs. */
export function resolveHttpBase(): string {
  const { siblings, current } = currentGateways();
  return siblings.includes(current) ? current : resolvePublicOrigin();
}

/** Calls `tell` when the app has connected to another gateway, in this tab or another one. Returns a function that unsubscribes. */
export const onHttpBaseChange = (tell: (base: string) => void): (() => void) =>
  knownGateways.subscribe(() => tell(resolveHttpBase()));

/** The address from which attachments are downloaded. `base` is the address for HTTPS requests (`httpBase`) in the app's state. */
export function resolveBlobHttpBase(base?: string): string {
  if (getCustomGatewayOrigin() || isNativeShell()) return resolveHttpBase();
  return withoutSlash(base ?? resolveHttpBase()) || buildSettings.prodGatewayOrigin || location.origin;
}

/** The WebSocket address to which the app connects first. */
export function resolveWsUrl(): string {
  const url = new URL('/ws', resolvePublicOrigin());
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback(url)))
    throw new Error('Insecure gateway WebSocket scheme forbidden outside localhost');
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  return url.href;
}
