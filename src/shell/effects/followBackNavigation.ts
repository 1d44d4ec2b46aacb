/** The browser's and the phone's Back close what is open, then leave the conversation. Forward opens it again. */
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { findContact } from '../../messaging/contactList';
import { dropThreadHistoryState, isThreadHistoryState, pushThreadHistoryState } from '../../thread/threadHistory';

export function followBackNavigation({ store, services }: App): () => void {
  const follow = () => {
    const { inThread, activeContactDid, contacts } = store.get();
    if (inThread === isThreadHistoryState(history.state)) return;
    if (!inThread)
      return findContact(contacts, activeContactDid)
        ? services.threads.openThread(activeContactDid)
        : dropThreadHistoryState();
    if (!services.overlays.layers.isCovering()) return services.threads.exitThreadView();
    services.overlays.closeTop();
    pushThreadHistoryState();
  };
  if (!store.get().inThread) dropThreadHistoryState();
  addEventListener('popstate', follow);
  const stop = nativeBridge.listen('App', 'backButton', () => {
    if (services.overlays.closeTop() || !store.get().inThread) return;
    if (isThreadHistoryState(history.state)) history.back();
    else services.threads.exitThreadView();
  });
  return () => {
    removeEventListener('popstate', follow);
    stop();
  };
}
