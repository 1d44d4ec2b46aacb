import type { AppState } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';

/** All unread messages but those of muted chats. */
export function selectTotalUnread({ contacts, unreadByDid }: Pick<AppState, 'contacts' | 'unreadByDid'>): number {
  const muted = new Set(contacts.filter((contact) => contact.muted).map((contact) => normalizeDid(contact.did)));
  return Object.entries(unreadByDid).reduce(
    (sum, [did, count]) => (muted.has(did) ? sum : sum + Math.max(0, count)),
    0,
  );
}
