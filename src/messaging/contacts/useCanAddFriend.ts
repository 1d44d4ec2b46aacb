import { useApp } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Contact } from '../../foundation/records';
import { conversationKind } from '../conversationKind';
import { isBlocked } from './blocklist';

/**
 * Whether the chat offers to add this person as a friend, for example after the user has unblocked them. If there is a friend request
 * already, the chat shows that request instead.
 */
export function useCanAddFriend(contact: Contact): boolean {
  const isUnderway = useApp((state) => state.friendReqs.some(({ did }) => sameDid(did, contact.did)));
  const isBlockedHere = useApp((state) => isBlocked(state.blockedPeers, contact.did));
  return conversationKind(contact) === 'person' && contact.unconfirmed === true && !isUnderway && !isBlockedHere;
}
