/** What was typed and not sent, kept per conversation. */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { removeDidEntry } from '../../messaging/conversations';

const SAVE_DELAY_MS = 350;

export type Drafts = ReturnType<typeof createDrafts>;

declare module '../../foundation/app' {
  interface Services {
    drafts: Drafts;
  }
}

export function createDrafts({ store }: { store: Store }) {
  let waiting: { did: Did; text: string; timer: ReturnType<typeof setTimeout> } | null = null;

  function keep(did: Did, text: string) {
    const { drafts } = store.get();
    const others = removeDidEntry(drafts, did);
    const next = text.trim() ? { ...others, [normalizeDid(did) || did]: text } : others;
    store.set('drafts', next);
  }

  function stopWaiting() {
    clearTimeout(waiting?.timer);
    waiting = null;
    globalThis.removeEventListener?.('pagehide', settle);
  }

  function settle() {
    if (!waiting) return;
    const { did, text } = waiting;
    stopWaiting();
    keep(did, text);
  }

  return {
    /** Keeps it now. An empty text removes the draft. */
    flushDraftForDid(did: Did, text: string): void {
      if (waiting && normalizeDid(waiting.did) === normalizeDid(did)) stopWaiting();
      settle();
      if (did) keep(did, text);
    },
    /** Keeps it once typing pauses, or the page is closed. */
    scheduleDraftSave(did: Did, text: string): void {
      if (waiting && normalizeDid(waiting.did) !== normalizeDid(did)) settle();
      stopWaiting();
      waiting = { did, text, timer: setTimeout(settle, SAVE_DELAY_MS) };
      globalThis.addEventListener?.('pagehide', settle);
    },
    /** For a session that is about to end. */
    settle,
  };
}
