/**
 * Calls ring and alerts appear in the leading tab, so the tab that the user is looking at takes the lead. A call or a file transfer in
 * the leading tab would be interrupted by that: then the lead stays there.
 */
import type { App } from '../../foundation/app';
import { isTransferring } from '../../messaging/files/transferProgress';

/** Each change of the lead is a new login, so a glance at a tab is not enough. */
const LOOKED_AT_MS = 1_000;

export function leadWhereSeen({ store, services }: App): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  const shouldLead = () => {
    const state = store.get();
    return document.hasFocus() && !state.isCryptoLeader && !state.isCallElsewhere && !isTransferring(state);
  };
  const takeLead = () => {
    timer = undefined;
    if (shouldLead())
      services.session?.crypto.stealLeadership().catch((error) => console.warn('[Tabs] lead not taken', error));
  };
  const whenUsed = () => {
    if (shouldLead()) timer ??= setTimeout(takeLead, LOOKED_AT_MS);
  };

  whenUsed();
  const ending = new AbortController();
  // Touches as well: a call in the other tab may have ended since this one got the focus.
  for (const event of ['focus', 'pointerdown', 'keydown'])
    addEventListener(event, whenUsed, { signal: ending.signal, passive: true, capture: true });
  return () => {
    ending.abort();
    clearTimeout(timer);
  };
}
