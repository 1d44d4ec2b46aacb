/**
 * Makes the tab that the user looks at the leading tab, because calls ring and alerts appear there. A call or a file transfer in the
 * present leading tab would be interrupted by that, so then it keeps the lead.
 */
import type { App } from '../../foundation/app';
import { isTransferring } from '../../messaging/files/transferProgress';

/**
 * Each change of the leading tab causes a new login. So a tab does not become the leading one if the user only looks at it for a moment.
 */
const BECOME_LEADING_TAB_AFTER_FOCUS_MS = 1_000;

export function leadInFocusedTab({ store, services }: App): () => void {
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
    if (shouldLead()) timer ??= setTimeout(takeLead, BECOME_LEADING_TAB_AFTER_FOCUS_MS);
  };

  whenUsed();
  const ending = new AbortController();
  // Check after taps and keys, too, whether this tab can take the lead: a call in the leading tab, which must not be interrupted, may have
  // ended since this tab got the focus.
  for (const event of ['focus', 'pointerdown', 'keydown'])
    addEventListener(event, whenUsed, { signal: ending.signal, passive: true, capture: true });
  return () => {
    ending.abort();
    clearTimeout(timer);
  };
}
