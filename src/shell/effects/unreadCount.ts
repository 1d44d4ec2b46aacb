/** The number of unread messages, in the title and on the app's icon. Muted chats do not count. */
import type { AppState } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { setTitleUnread } from '../../foundation/documentTitle';
import type { App } from '../services';
import { watch } from './watch';

export function selectTotalUnread({ contacts, unreadByDid }: Pick<AppState, 'contacts' | 'unreadByDid'>): number {
  const muted = new Set(contacts.filter((contact) => contact.muted).map((contact) => normalizeDid(contact.did)));
  return Object.entries(unreadByDid).reduce(
    (sum, [did, count]) => (muted.has(did) ? sum : sum + Math.max(0, count)),
    0,
  );
}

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
