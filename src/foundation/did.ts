/** Compares and shortens DIDs, and tells their kinds apart. */
import { sha256 } from '@noble/hashes/sha2.js';
import { fromHex, toHex } from './bytes';
import type { Did } from './records';

export const QUOR_DID_PREFIX = 'did:quor:';

/** Normalises a DID, so that it can be compared with others or used as a key. */
export const normalizeDid = (did: Did): Did => did.trim().toLowerCase();

/** Whether two DIDs are the same. False if both are empty. */
export function sameDid(a: string | null | undefined, b: string | null | undefined): boolean {
  const did = normalizeDid(a ?? '');
  return did !== '' && did === normalizeDid(b ?? '');
}

export const includesDid = (dids: readonly string[] | undefined, did: string): boolean =>
  dids?.some((entry) => sameDid(entry, did)) ?? false;

export const toDidSet = (dids: readonly string[] = []): Set<Did> => new Set(dids.map(normalizeDid).filter(Boolean));

export const withoutDid = (dids: readonly string[] = [], did = ''): Did[] =>
  dids.filter((entry) => normalizeDid(entry) !== normalizeDid(did));

/** A DID without "did:quor:". That of a person then has 32 hex digits. */
export function didShortCode(did: string): string {
  const normal = normalizeDid(did);
  return normal.startsWith(QUOR_DID_PREFIX) ? normal.slice(QUOR_DID_PREFIX.length) : normal;
}

export const isGroupDid = (did: string): boolean => normalizeDid(did).startsWith('did:quor:group:');
export const isChannelDid = (did: string): boolean => normalizeDid(did).startsWith('did:quor:channel:');

/** Whether a DID is that of an assistant. This has to be fast, because it is called for every message of a long conversation. */
export const isAgentDid = (did: string): boolean => /^\s*did:quor:agent:/i.test(did);

/** When a channel was created, as its DID says. 0 for other DIDs. */
export const channelCreatedAt = (did: string): number =>
  Number(/^did:quor:channel:(\d{1,15})_/.exec(normalizeDid(did))?.[1] ?? 0);

/** Whether the DID belongs to a person or a broadcast channel, and not to a group or an assistant. */
export function isUserDid(did: string): boolean {
  const normal = normalizeDid(did);
  return normal.startsWith(QUOR_DID_PREFIX) && !normal.includes(':agent:') && !isGroupDid(normal);
}

/** Matches only a complete and normalised DID of a person, for strict checks such as those of friend requests. */
export const PERSON_DID_PATTERN = /^did:quor:[0-9a-f]{32}$/;

/** Whether the DID belongs to a person, who has keys, presence and a profile, and not to a group, channel or assistant. */
export const isPersonDid = (did: string): boolean => isUserDid(did) && !isChannelDid(did);

/** Completes a DID that was typed without "did:quor:", perhaps with "@" before it. */
export function handleToDid(text: string): Did {
  const rest = text.trim().replace(/^@+/, '');
  return !rest || /^did:/i.test(rest) ? normalizeDid(rest) : QUOR_DID_PREFIX + rest.toLowerCase();
}

/** A person's DID is the first half of the hash of their Ed25519 key, so everybody can check which key belongs to a DID. */
export const didFromIdentityKey = (identityKey: Uint8Array): Did =>
  QUOR_DID_PREFIX + toHex(sha256(identityKey).subarray(0, 16));

export function bundleMatchesDid(did: string, bundle: { identity_key?: unknown } | null | undefined): boolean {
  const text = bundle?.identity_key;
  const key = typeof text === 'string' ? fromHex(text.trim()) : null;
  return key?.length === 32 && didFromIdentityKey(key) === normalizeDid(did);
}
