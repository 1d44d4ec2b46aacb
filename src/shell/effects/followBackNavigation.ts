/** The browser's and the phone's Back close what is open, then leave the conversation. */
import { nativeBridge } from '../../foundation/nativeBridge';
import { dropThreadHistoryState, isThreadHistoryState, pushThreadHistoryState } from '../../thread/threadHistory';
import type { App } from '../services';

export function followBackNavigation({ store, services }: App): () => void {
  const leave = () => {
    if (!store.get().inThread || isThreadHistoryState(history.state)) return;
    if (!services.overlays.layers.isCovering()) return services.threads.exitThreadView();
    services.overlays.closeTop();
    pushThreadHistoryState();
  };
  if (!store.get().inThread) dropThreadHistoryState();
  addEventListener('popstate', leave);
  const stop = nativeBridge.listen('App', 'backButton', () => {
    if (services.overlays.closeTop() || !store.get().inThread) return;
    if (isThreadHistoryState(history.state)) history.back();
    else services.threads.exitThreadView();
  });
  return () => {
    removeEventListener('popstate', leave);
    stop();
  };
}
