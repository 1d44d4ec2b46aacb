/** Marks messages in the open conversation as read once the user can see them: after unlocking, or when the page is visible again. */
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import { isBeingRead } from '../../messaging/isBeingRead';

export function markReadWhenVisible({ store, services }: App): () => void {
  const whenSeen = () => {
    const { activeContactDid } = store.get();
    if (!isBeingRead(store.get(), activeContactDid)) return;
    services.conversationActions.clearUnread(activeContactDid);
    services.unread.maybeSendReceiptForThread(activeContactDid);
  };
  document.addEventListener('visibilitychange', whenSeen);
  const { layers } = services.overlays;
  const follow = () => store.set('isCovered', layers.hidesScreens());
  follow();
  const undo = [
    layers.subscribe(follow),
    watch(store, ({ appLocked, isShielded, isCovered }) => appLocked || isShielded || isCovered, whenSeen),
  ];
  return () => {
    document.removeEventListener('visibilitychange', whenSeen);
    for (const stop of undo) stop();
  };
}
