/** The friend requests and the blocklist. Each change of them is stored immediately, separately from conversations and contacts. */
import type { AppState, Store } from '../../foundation/app';
import { saveBlocklist } from './blocklist';
import { saveFriendRequests } from './friendRequests';

export const keptLists = { friendReqs: saveFriendRequests, blockedPeers: saveBlocklist } as const;
export type KeptList = keyof typeof keptLists;

/** Changes and stores the friend requests or the blocklist. Returns false and changes nothing if the device has no space for the change. */
export function changeKeptList<K extends KeptList>(
  store: Store,
  name: K,
  change: (list: AppState[K]) => AppState[K],
): boolean {
  const before = store.get()[name];
  const next = change(before);
  const save = keptLists[name] as (list: AppState[K], before: AppState[K]) => boolean;
  if (next !== before && !save(next, before)) return false;
  store.set(name, next);
  return true;
}
