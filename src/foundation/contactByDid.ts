import { normalizeDid } from './did';
import type { Did } from './records';

type Entry = { readonly did: Did };
const indexes = new WeakMap<readonly Entry[], ReadonlyMap<Did, Entry>>();

/**
 * Finds a contact by DID. Keeps an index for each list, because long conversations look up a sender for every row. If two contacts have the
 * same DID, the first one counts.
 */
export function contactByDid<C extends Entry>(contacts: readonly C[], did: Did): C | undefined {
  let index = indexes.get(contacts);
  if (!index) {
    index = new Map(contacts.map((contact) => [normalizeDid(contact.did), contact] as const).reverse());
    indexes.set(contacts, index);
  }
  return did ? (index.get(normalizeDid(did)) as C | undefined) : undefined;
}
