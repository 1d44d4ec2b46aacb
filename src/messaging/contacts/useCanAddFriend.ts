import { useApp } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Contact } from '../../foundation/records';
import { conversationKind } from '../conversationKind';
import { isBlocked } from './blocklist';

/** Whether a conversation is with a person who is no friend, such as after unblocking them. A request under way has its own strip there. */
export function useCanAddFriend(contact: Contact): boolean {
  const isUnderway = useApp((state) => state.friendReqs.some(({ did }) => sameDid(did, contact.did)));
  const isBlockedHere = useApp((state) => isBlocked(state.blockedPeers, contact.did));
  return conversationKind(contact) === 'person' && contact.unconfirmed === true && !isUnderway && !isBlockedHere;
}
