/** The bearer tokens for HTTPS requests, which each gateway issues for each account. */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { normalizeDid } from './did';
import { normalizeGatewayOrigin, resolveHttpBase } from './origin';
import { type Fields, readFields, readText } from './readers';
import type { Did } from './records';
import { dispatchWindowEvent } from './windowEvents';

const TOKENS_KEY: LocalKey = 'halvex_daemon_tokens_v2';

/**
 * The name under which an access token is stored. `gateway` is an origin or a WebSocket address. Without it, the current gateway is meant.
 */
const tokenKey = (did: Did, gateway = '') =>
  `${normalizeGatewayOrigin(gateway.replace(/^ws/i, 'http')) ?? resolveHttpBase()}::${normalizeDid(did)}`;

const readTokens = (): Fields => readFields(readLocalJson(TOKENS_KEY)) ?? {};

/** Stores a bearer token. `gateway` is the one that issued it, which may not be the current one any more. */
export function saveDaemonToken(did: Did, token: string, gateway?: string): void {
  if (!did.trim() || !token.trim()) return;
  writeLocalJson(TOKENS_KEY, { ...readTokens(), [tokenKey(did, gateway)]: token.trim() });
  dispatchWindowEvent('halvex:daemon-token:saved');
}

/** All stored access tokens. Signing out needs them to end push notifications at each gateway. */
export const listDaemonTokens = (): { gateway: string; did: Did; token: string }[] =>
  Object.entries(readTokens()).flatMap(([key, value]) => {
    const end = key.lastIndexOf('::');
    const token = readText(value);
    return token && end > 0 ? [{ gateway: key.slice(0, end), did: key.slice(end + 2), token }] : [];
  });

export const getDaemonToken = (did: Did, gateway?: string): string | null =>
  (did.trim() && readText(readTokens()[tokenKey(did, gateway)])) || null;

export function authHeadersForDid(did: Did, gateway?: string): Record<string, string> {
  const token = getDaemonToken(did, gateway);
  return token ? { Authorization: `Bearer ${token}` } : {};
}
