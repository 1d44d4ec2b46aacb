/**
 * Which gateway the app talks to: the one the user entered, else the one it was built for or served from, which is the first one
 * here. That one may name others that serve the same people; while one of them has the connection, it has everything else, too.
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

/** An origin from what a user types: https unless said otherwise, plain http only to this machine. Else null. */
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

/** Returns what was stored. Takes effect for every later question; what is connected already stays so. */
export function setCustomGatewayOrigin(text: string): string {
  const origin = normalizeGatewayOrigin(text);
  if (!origin) throw new ErrorForUser('gatewayNode.invalidAddress');
  localStorage.setItem(CUSTOM_ORIGIN_KEY, origin);
  return origin;
}

export const clearCustomGatewayOrigin = (): void => removeLocal(CUSTOM_ORIGIN_KEY);

/** Tells when another tab has chosen another gateway than `getCustomGatewayOrigin` says now. Returns the undo. */
export function onGatewayChosenElsewhere(tell: () => void): () => void {
  const here = getCustomGatewayOrigin();
  const look = () => void (getCustomGatewayOrigin() !== here && tell());
  // Only other tabs cause it.
  globalThis.addEventListener?.('storage', look);
  return () => globalThis.removeEventListener?.('storage', look);
}

/** The first gateway. The base of invite links: whoever gets one knows none of the others. */
export function resolvePublicOrigin(): string {
  const built = isNativeShell() ? buildSettings.prodGatewayOrigin : '';
  return getCustomGatewayOrigin() ?? (built || location.origin);
}

const MOST_SIBLINGS = 100;

/** `first` named these `siblings` itself. `current` has the connection. */
type KnownGateways = { first: string; siblings: readonly string[]; current: string };
const nobody: KnownGateways = { first: '', siblings: [], current: '' };

const readOrigin = (value: unknown) => normalizeGatewayOrigin(readText(value) ?? '');
/** All tabs read it, and hear of each change. */
const knownGateways = createDeviceSetting<KnownGateways>('halvex_sibling_gateways_v1', {
  read(text) {
    const fields = readFields(JSON.parse(text));
    const siblings = readList(fields?.siblings, MOST_SIBLINGS, readOrigin) ?? [];
    return { first: readOrigin(fields?.first) ?? '', siblings, current: readOrigin(fields?.current) ?? '' };
  },
  write: JSON.stringify,
  initial: () => nobody,
});

/** A gateway of the user's choice stands alone, and what another first one said is of no use. */
function currentGateways(): KnownGateways {
  const known = knownGateways.get();
  return known.first === resolvePublicOrigin() && !getCustomGatewayOrigin() ? known : nobody;
}

export const getSiblingGateways = (): readonly string[] => currentGateways().siblings;

/** What the first gateway says now; whom it no longer names is forgotten. The user may have left it since it was asked. */
export function setSiblingGateways(siblings: readonly string[], first = resolvePublicOrigin()): void {
  const { siblings: old, current } = currentGateways();
  if (getCustomGatewayOrigin() || first !== resolvePublicOrigin() || siblings.join() === old.join()) return;
  knownGateways.set({ first, siblings, current });
}

/** The connection is there now. Takes effect for the first gateway and those it named. */
export function setCurrentGateway(origin: string): void {
  const known = currentGateways();
  if (known !== nobody && known.current !== origin) knownGateways.set({ ...known, current: origin });
}

/** The base of every HTTPS request to the gateway. */
export function resolveHttpBase(): string {
  const { siblings, current } = currentGateways();
  return siblings.includes(current) ? current : resolvePublicOrigin();
}

/** Tells when the connection has moved, whichever tab has it. Returns the undo. */
export const onHttpBaseChange = (tell: (base: string) => void): (() => void) =>
  knownGateways.subscribe(() => tell(resolveHttpBase()));

/** The base of attachment downloads; `base` is where this page's gateway was found at start-up. */
export function resolveBlobHttpBase(base?: string): string {
  if (getCustomGatewayOrigin() || isNativeShell()) return resolveHttpBase();
  return withoutSlash(base ?? resolveHttpBase()) || buildSettings.prodGatewayOrigin || location.origin;
}

/** Where every connection begins. */
export function resolveWsUrl(): string {
  const url = new URL('/ws', resolvePublicOrigin());
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback(url)))
    throw new Error('Insecure gateway WebSocket scheme forbidden outside localhost');
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  return url.href;
}
