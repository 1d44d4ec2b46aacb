import type { AppState } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';

type Counted = Pick<AppState, 'contacts' | 'unreadByDid'>;

const count = ({ contacts, unreadByDid }: Counted): number => {
  const muted = new Set(contacts.filter((contact) => contact.muted).map((contact) => normalizeDid(contact.did)));
  return Object.entries(unreadByDid).reduce(
    (sum, [did, count]) => (muted.has(did) ? sum : sum + Math.max(0, count)),
    0,
  );
};

let last: (Counted & { total: number }) | undefined;

/** All unread messages except those in muted chats. The sum is cached, because this runs at each change of the state. */
export function selectTotalUnread({ contacts, unreadByDid }: Counted): number {
  if (last?.contacts !== contacts || last.unreadByDid !== unreadByDid)
    last = { contacts, unreadByDid, total: count({ contacts, unreadByDid }) };
  return last.total;
}
