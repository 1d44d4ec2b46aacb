/** The number of unread messages, in the title and on the app's icon. */
import { setTitleUnread } from '../../foundation/documentTitle';
import type { App } from '../services';
import { selectTotalUnread } from '../state/selectTotalUnread';
import { watch } from './watch';

export function showUnreadCount({ store }: App): () => void {
  const stop = watch(store, selectTotalUnread, (total) => {
    setTitleUnread(total);
    const badge = total ? navigator.setAppBadge?.(total) : navigator.clearAppBadge?.();
    badge?.catch(() => undefined);
  });
  return () => {
    stop();
    setTitleUnread(null);
  };
}
