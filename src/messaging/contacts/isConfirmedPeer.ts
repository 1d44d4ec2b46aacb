import { sameDid } from '../../foundation/did';
import type { Contact, Did, FriendRequest } from '../../foundation/records';
import { findContact } from '../contactList';

/**
 * Whether the user knows this person: a contact who did more than write to the user, or somebody whom the user has asked.
 * Profile, presence, Moments and direct links are for them alone; a stranger only gets a row in the chat list.
 */
export function isConfirmedPeer(
  { contacts, friendReqs }: { contacts: readonly Contact[]; friendReqs: readonly FriendRequest[] },
  did: Did,
): boolean {
  const contact = findContact(contacts, did);
  if (contact?.isAi || contact?.isGroup) return false;
  if (contact && !contact.unconfirmed) return true;
  return friendReqs.some((request) => request.direction === 'out' && sameDid(request.did, did));
}
