/** The identity keys of other people. A DID is the hash of its key, so a wrong key is noticed. */
import { type Bytes, fromHex, toHex } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { parseJson } from './codec';

export type PeerKeys = ReadonlyMap<Did, Bytes>;

export function keyOf(did: Did, keyHex: string): Bytes | null {
  const key = fromHex(keyHex.trim());
  return key?.length === 32 && didFromIdentityKey(key) === did ? key : null;
}

export const printPeerKeys = (keys: PeerKeys): string =>
  JSON.stringify({ version: 1, keys: Object.fromEntries(Array.from(keys, ([did, key]) => [did, toHex(key)])) });

/**
 * Reads the stored identity keys of other people. Unreadable ones are skipped, because each person's key bundle
 * contains the key again.
 */
export function readPeerKeys(text: string): PeerKeys {
  const found = new Map<Did, Bytes>();
  try {
    const { keys } = parseJson(text) as { keys?: Record<string, unknown> };
    for (const [did, keyHex] of Object.entries(keys ?? {})) {
      const key = typeof keyHex === 'string' ? keyOf(did, keyHex) : null;
      if (key) found.set(did, key);
    }
  } catch {}
  return found;
}
