/** The rules by which identifiers are compared, shortened and told apart. */
import { sha256 } from '@noble/hashes/sha2.js';
import { fromHex, toHex } from './bytes';
import type { Did } from './records';

export const QUOR_DID_PREFIX = 'did:quor:';

/** Every identifier passes through here before it is compared or used as a key. */
export const normalizeDid = (did: Did): Did => did.trim().toLowerCase();

/** False for two empty ones. */
export function sameDid(a: string | null | undefined, b: string | null | undefined): boolean {
  const did = normalizeDid(a ?? '');
  return did !== '' && did === normalizeDid(b ?? '');
}

export const includesDid = (dids: readonly string[] | undefined, did: string): boolean =>
  dids?.some((entry) => sameDid(entry, did)) ?? false;

export const toDidSet = (dids: readonly string[] = []): Set<Did> => new Set(dids.map(normalizeDid).filter(Boolean));

export const withoutDid = (dids: readonly string[] = [], did = ''): Did[] =>
  dids.filter((entry) => normalizeDid(entry) !== normalizeDid(did));

/** 32 hex digits for a person. */
export function didShortCode(did: string): string {
  const normal = normalizeDid(did);
  return normal.startsWith(QUOR_DID_PREFIX) ? normal.slice(QUOR_DID_PREFIX.length) : normal;
}

export const isGroupDid = (did: string): boolean => normalizeDid(did).startsWith('did:quor:group:');
export const isChannelDid = (did: string): boolean => normalizeDid(did).startsWith('did:quor:channel:');

/**
 * An assistant is known by this alone: nobody has its keys, and it is in no list. Asked of every message of a long
 * history.
 */
export const isAgentDid = (did: string): boolean => /^\s*did:quor:agent:/i.test(did);

/** The id of a channel says when it was made; 0 for everybody else. */
export const channelCreatedAt = (did: string): number =>
  Number(/^did:quor:channel:(\d{1,15})_/.exec(normalizeDid(did))?.[1] ?? 0);

/** Neither a group nor an assistant; broadcast channels pass. */
export function isUserDid(did: string): boolean {
  const normal = normalizeDid(did);
  return normal.startsWith(QUOR_DID_PREFIX) && !normal.includes(':agent:') && !isGroupDid(normal);
}

/** A person's DID in full, already normalised: for what must not be guessed, such as who asks to be a friend. */
export const PERSON_DID = /^did:quor:[0-9a-f]{32}$/;

/** Somebody with keys, presence and a profile. */
export const isPersonDid = (did: string): boolean => isUserDid(did) && !isChannelDid(did);

/** A DID typed without its beginning, perhaps with "@" before it. */
export function handleToDid(text: string): Did {
  const rest = text.trim().replace(/^@+/, '');
  return !rest || /^did:/i.test(rest) ? normalizeDid(rest) : QUOR_DID_PREFIX + rest.toLowerCase();
}

/** A person's DID is the first half of the hash of their Ed25519 key, so a key proves itself. */
export const didFromIdentityKey = (identityKey: Uint8Array): Did =>
  QUOR_DID_PREFIX + toHex(sha256(identityKey).subarray(0, 16));

export function bundleMatchesDid(did: string, bundle: { identity_key?: unknown } | null | undefined): boolean {
  const text = bundle?.identity_key;
  const key = typeof text === 'string' ? fromHex(text.trim()) : null;
  return key?.length === 32 && didFromIdentityKey(key) === normalizeDid(did);
}
