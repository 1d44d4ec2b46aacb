import { normalizeDid } from '../../foundation/did';
import type { Contact, Did } from '../../foundation/records';
import { meetContacts } from './contactFields';

/** Joins contacts with the same DID and leaves out invalid ones. */
export function mergeContacts(list: readonly unknown[]): Contact[] {
  const byDid = new Map<Did, Contact>();
  for (const entry of list as readonly (Contact | null | undefined)[]) {
    if (typeof entry?.did !== 'string') continue;
    const did = normalizeDid(entry.did);
    const old = byDid.get(did);
    const contact = entry.did === did ? entry : { ...entry, did };
    if (did) byDid.set(did, old ? meetContacts(old, contact) : contact);
  }
  return [...byDid.values()];
}
