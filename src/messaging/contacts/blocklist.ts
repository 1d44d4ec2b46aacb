/** The people whom the user blocked. Plain operations over the list; the state holds it. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { isUserDid, normalizeDid } from '../../foundation/did';
import { readFields, readList, readText } from '../../foundation/readers';
import type { BlockedPeer, Did } from '../../foundation/records';

export const BLOCKLIST_KEY: LocalKey = 'halvex_blocked_v1';

type Blocklist = readonly BlockedPeer[];

export const isBlocked = (list: Blocklist, did: Did): boolean => {
  const wanted = normalizeDid(did);
  return list.some((peer) => peer.did === wanted);
};

/** Only people can be blocked. A new name replaces the old one, a blank one does not. */
export function blockPeer(list: Blocklist, did: Did, name: string): Blocklist {
  const peer = { did: normalizeDid(did), name: name.trim() };
  if (!isUserDid(peer.did)) return list;
  if (!isBlocked(list, peer.did)) return [...list, peer];
  return list.map((entry) => (entry.did === peer.did ? { ...entry, name: peer.name || entry.name } : entry));
}

export const unblockPeer = (list: Blocklist, did: Did): Blocklist =>
  list.filter((peer) => peer.did !== normalizeDid(did));

export function loadBlocklist(): Blocklist {
  const stored = readList(readLocalJson(BLOCKLIST_KEY), Number.POSITIVE_INFINITY, readFields) ?? [];
  return stored.reduce<Blocklist>((list, { did, name }) => {
    const text = readText(did) ?? '';
    return isBlocked(list, text) ? list : blockPeer(list, text, readText(name) ?? '');
  }, []);
}

export const saveBlocklist = (list: Blocklist): void => void writeLocalJson(BLOCKLIST_KEY, list);
