/** Shows the number of unread messages in the page's title and on the app's icon. */
import { showBadge } from '../../device/appBadge';
import type { App } from '../../foundation/app';
import { setTitleUnread } from '../../foundation/documentTitle';
import { watch } from '../../foundation/watch';
import { selectTotalUnread } from '../state/selectTotalUnread';

export function showUnreadCount({ store }: App): () => void {
  const stop = watch(store, selectTotalUnread, (total) => {
    setTitleUnread(total);
    showBadge(total);
  });
  return () => {
    stop();
    setTitleUnread(null);
  };
}
