/** Which gateway the app talks to: the one the user entered, else the one it was built for or served from. */
import { buildSettings } from '../device/buildSettings';
import { readLocal, removeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { LocalKey } from '../device/persistedNames';
import { ErrorForUser } from './ErrorForUser';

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

/** The base of every HTTPS request to the gateway. */
export function resolveHttpBase(): string {
  const built = isNativeShell() ? buildSettings.prodGatewayOrigin : '';
  return getCustomGatewayOrigin() ?? (built || location.origin);
}

/** The base of invite links. */
export const resolvePublicOrigin = resolveHttpBase;

/** The base of attachment downloads; `base` is where this page's gateway was found at start-up. */
export function resolveBlobHttpBase(base?: string): string {
  if (getCustomGatewayOrigin() || isNativeShell()) return resolveHttpBase();
  return withoutSlash(base ?? resolveHttpBase()) || buildSettings.prodGatewayOrigin || location.origin;
}

export function resolveWsUrl(): string {
  const url = new URL('/ws', resolveHttpBase());
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback(url)))
    throw new Error('Insecure gateway WebSocket scheme forbidden outside localhost');
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  return url.href;
}
