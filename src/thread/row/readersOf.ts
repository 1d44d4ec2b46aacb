import { normalizeDid, toDidSet, withoutDid } from '../../foundation/did';
import type { ChatMessage, Did } from '../../foundation/records';

/**
 * Splits the members of a group into those who have read a message and those who have not. The message's sender, and people who have left
 * the group, are in neither list.
 */
export function readersOf(message: ChatMessage, memberDids: readonly Did[] = []): { read: Did[]; unread: Did[] } {
  const readers = toDidSet(message.readByDids);
  const others = withoutDid(memberDids, message.senderDid);
  const hasRead = (did: Did) => readers.has(normalizeDid(did));
  return { read: others.filter(hasRead), unread: others.filter((did) => !hasRead(did)) };
}
