/** The people whom the user has blocked: pure functions over the list in the state. */
import type { LocalKey } from '../../device/persistedNames';
import { isUserDid, normalizeDid } from '../../foundation/did';
import { newerFields, readDid, readFields, readList, readText, readTime } from '../../foundation/readers';
import type { BlockedPeer, Did } from '../../foundation/records';
import { mergeableList } from '../stored/mergeableList';

export const BLOCKLIST_KEY: LocalKey = 'halvex_blocked_v1';

type Blocklist = readonly BlockedPeer[];

export const isBlocked = (list: Blocklist, did: Did): boolean => {
  const wanted = normalizeDid(did);
  return list.some((peer) => peer.did === wanted);
};

/** When the user blocked this person; infinity if the person is not blocked. */
export const blockedSince = (list: Blocklist, did: Did): number =>
  list.find((peer) => peer.did === normalizeDid(did))?.updatedAt ?? Number.POSITIVE_INFINITY;

/** Adds a person to the blocklist. If they are there already, updates their name, unless the new one is empty. Groups cannot be blocked. */
export function blockPeer(list: Blocklist, did: Did, name: string, updatedAt?: number): Blocklist {
  const peer = { did: normalizeDid(did), name: name.trim(), ...(updatedAt && { updatedAt }) };
  if (!isUserDid(peer.did)) return list;
  if (!isBlocked(list, peer.did)) return [...list, peer];
  return list.map((entry) => (entry.did === peer.did ? { ...entry, name: peer.name || entry.name } : entry));
}

export const unblockPeer = (list: Blocklist, did: Did): Blocklist =>
  list.filter((peer) => peer.did !== normalizeDid(did));

function readBlocklist(value: unknown): Blocklist {
  const list = new Map<Did, BlockedPeer>();
  for (const fields of readList(value, Number.POSITIVE_INFINITY, readFields) ?? []) {
    const did = normalizeDid(readDid(fields.did) ?? '');
    if (!isUserDid(did) || list.has(did)) continue;
    const name = (readText(fields.name) ?? '').trim();
    const peer = {
      did,
      name,
      updatedAt: readTime(fields.updatedAt),
      isDeleted: fields.isDeleted === true || undefined,
    };
    list.set(did, { ...peer, ...newerFields(fields, peer) });
  }
  return [...list.values()];
}

export const storedBlocklist = mergeableList<BlockedPeer>({
  key: BLOCKLIST_KEY,
  read: readBlocklist,
  keyOf: (peer) => peer.did,
  bare: ({ did }) => ({ did, name: '' }),
});
export const { load: loadBlocklist, save: saveBlocklist } = storedBlocklist;
