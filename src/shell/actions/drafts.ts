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
    store.set('drafts', (drafts) => {
      const others = removeDidEntry(drafts, did);
      return text.trim() ? { ...others, [normalizeDid(did) || did]: text } : others;
    });
  }

  function settle() {
    if (!waiting) return;
    const { did, text, timer } = waiting;
    clearTimeout(timer);
    waiting = null;
    keep(did, text);
  }

  return {
    /** Keeps it now. An empty text removes the draft. */
    flushDraftForDid(did: Did, text: string): void {
      if (waiting && normalizeDid(waiting.did) === normalizeDid(did)) {
        clearTimeout(waiting.timer);
        waiting = null;
      }
      settle();
      if (did) keep(did, text);
    },
    /** Keeps it once typing pauses. */
    scheduleDraftSave(did: Did, text: string): void {
      if (waiting && normalizeDid(waiting.did) !== normalizeDid(did)) settle();
      if (waiting) clearTimeout(waiting.timer);
      waiting = { did, text, timer: setTimeout(settle, SAVE_DELAY_MS) };
    },
    /** A session that is about to end stores the draft that still waits. */
    settle,
  };
}
