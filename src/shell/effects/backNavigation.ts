/** The browser's and the phone's Back close what is open, then leave the conversation. */
import { nativeBridge } from '../../foundation/nativeBridge';
import { dropThreadHistoryState, isThreadHistoryState } from '../../thread/threadHistory';
import type { App } from '../services';

export function followBackNavigation({ store, services }: App): () => void {
  const leave = () => {
    if (store.get().inThread && !isThreadHistoryState(history.state)) services.threads.exitThreadView();
  };
  // Without an open thread, a thread mark left in the current history entry would be wrong, so it
  // is dropped before listening starts.
  if (!store.get().inThread) dropThreadHistoryState();
  addEventListener('popstate', leave);
  const stop = nativeBridge.listen('App', 'backButton', () => {
    // One press does one thing: if an overlay was closed, the thread stays open.
    if (services.overlays.closeTop() || !store.get().inThread) return;
    // Going back in the history fires "popstate", and that handler then leaves the thread. Without
    // a thread entry there is nothing to go back from, so the thread is left directly.
    if (isThreadHistoryState(history.state)) history.back();
    else services.threads.exitThreadView();
  });
  return () => {
    removeEventListener('popstate', leave);
    stop();
  };
}
