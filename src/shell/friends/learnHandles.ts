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
  const asked = new Set<Did>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function askForSome(): void {
    if (timer) return;
    const { byDid } = quorIdService.loadRegistry();
    const friends = store
      .get()
      .contacts.filter(({ did, isAi, unconfirmed }) => isPersonDid(did) && !isAi && !unconfirmed);
    const unknown = friends
      .map(({ did }) => normalizeDid(did))
      .filter((did) => !asked.has(did) && !entryOf(byDid, did));
    if (!unknown.length) return;
    timer = setTimeout(() => {
      timer = undefined;
      askForSome();
    }, PAUSE_MS);
    for (const did of unknown.slice(0, AT_ONCE)) {
      asked.add(did);
      void quorIdService.askForHandle(did);
    }
  }

  const unwatch = watch(store, (state) => state.contacts, askForSome);
  return () => {
    unwatch();
    clearTimeout(timer);
  };
}
