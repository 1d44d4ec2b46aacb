/** What came in while nobody could see the open conversation counts as read once somebody can. */
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';

export function readWhenSeenAgain({ store, services }: App): () => void {
  const read = () => {
    const { inThread, activeContactDid } = store.get();
    if (!inThread) return;
    services.conversationActions.clearUnread(activeContactDid);
    services.unread.maybeSendReceiptForThread(activeContactDid);
  };
  const whenSeen = () => void (document.hidden || store.get().appLocked || read());
  document.addEventListener('visibilitychange', whenSeen);
  const stop = watch(store, (state) => state.appLocked, whenSeen);
  return () => {
    document.removeEventListener('visibilitychange', whenSeen);
    stop();
  };
}
