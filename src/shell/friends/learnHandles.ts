/**
 * Asks the directory for the handles of friends who came from another device or from the gateway's copy of the account. Without the
 * handles, lists would show parts of their DIDs.
 */
import type { App } from '../../foundation/app';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import { entryOf } from '../../foundation/entryOf';
import type { Did } from '../../foundation/records';
import { watch } from '../../foundation/watch';

/**
 * Look up only a few handles at a time: the directory answers 300 lookups a minute, and the names of strangers in groups need most of them.
 */
const FRIEND_HANDLE_LOOKUPS_PER_BATCH = 8;
const FRIEND_HANDLE_LOOKUP_BATCH_INTERVAL_MS = 6_000;

/**
 * Looks up the handles of new friends until the returned function is called. If the directory does not answer for a friend, that friend is
 * looked up again after the next login.
 */
export function learnHandles({ store, services: { quorIdService } }: App): () => void {
  /** Friends who need no lookup: their handle is known, or the directory was asked since the last login. */
  const settled = new Set<Did>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function askForSome(): void {
    if (timer) return;
    const friends = store.get().contacts.flatMap(({ did, isAi, unconfirmed }) => {
      const isFriend = isPersonDid(did) && !isAi && !unconfirmed;
      return isFriend && !settled.has(normalizeDid(did)) ? normalizeDid(did) : [];
    });
    // This runs at every change of the contacts. Most changes bring no new friend, so stop here.
    if (!friends.length) return;
    const { byDid } = quorIdService.loadRegistry();
    const unknown: Did[] = [];
    for (const did of friends) {
      if (unknown.length === FRIEND_HANDLE_LOOKUPS_PER_BATCH) break;
      settled.add(did);
      if (!entryOf(byDid, did)) unknown.push(did);
    }
    if (!unknown.length) return;
    timer = setTimeout(() => {
      timer = undefined;
      askForSome();
    }, FRIEND_HANDLE_LOOKUP_BATCH_INTERVAL_MS);
    for (const did of unknown) void quorIdService.askForHandle(did);
  }

  const unwatch = watch(store, (state) => state.contacts, askForSome);
  return () => {
    unwatch();
    clearTimeout(timer);
  };
}
