/**
 * Friends who came with the account, from its copy or another device: their handles stand in the directory alone, and lists would show
 * codes in their place.
 */
import type { App } from '../../foundation/app';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import { entryOf } from '../../foundation/entryOf';
import type { Did } from '../../foundation/records';
import { watch } from '../../foundation/watch';

/** A gateway answers 300 questions a minute, and whoever names strangers in groups has most of them. */
const AT_ONCE = 8;
const PAUSE_MS = 6_000;

/** Returns what ends it. Whom the directory said nothing about is asked for again after the next login. */
export function learnHandles({ store, services: { quorIdService } }: App): () => void {
  /** Whose handle is known, or was asked for. */
  const settled = new Set<Did>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function askForSome(): void {
    if (timer) return;
    const friends = store.get().contacts.flatMap(({ did, isAi, unconfirmed }) => {
      const isFriend = isPersonDid(did) && !isAi && !unconfirmed;
      return isFriend && !settled.has(normalizeDid(did)) ? normalizeDid(did) : [];
    });
    // Contacts change with many a message, and hardly ever by a new friend.
    if (!friends.length) return;
    const { byDid } = quorIdService.loadRegistry();
    const unknown: Did[] = [];
    for (const did of friends) {
      if (unknown.length === AT_ONCE) break;
      settled.add(did);
      if (!entryOf(byDid, did)) unknown.push(did);
    }
    if (!unknown.length) return;
    timer = setTimeout(() => {
      timer = undefined;
      askForSome();
    }, PAUSE_MS);
    for (const did of unknown) void quorIdService.askForHandle(did);
  }

  const unwatch = watch(store, (state) => state.contacts, askForSome);
  return () => {
    unwatch();
    clearTimeout(timer);
  };
}
