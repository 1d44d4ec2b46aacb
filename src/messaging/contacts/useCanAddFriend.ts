import { useApp } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Contact } from '../../foundation/records';
import { conversationKind } from '../conversationKind';
import { isBlocked } from './blocklist';

/**
 * True if this conversation is with a person who is no friend, for example after the user unblocked them. If there is a friend request, the
 * chat shows that instead.
 */
export function useCanAddFriend(contact: Contact): boolean {
  const isUnderway = useApp((state) => state.friendReqs.some(({ did }) => sameDid(did, contact.did)));
  const isBlockedHere = useApp((state) => isBlocked(state.blockedPeers, contact.did));
  return conversationKind(contact) === 'person' && contact.unconfirmed === true && !isUnderway && !isBlockedHere;
}
