import { normalizeDid, toDidSet, withoutDid } from '../../foundation/did';
import type { ChatMessage, Did } from '../../foundation/records';

/** The members of a group besides the sender, by whether they have read a message. Whoever has left is in neither list. */
export function readersOf(message: ChatMessage, memberDids: readonly Did[] = []): { read: Did[]; unread: Did[] } {
  const readers = toDidSet(message.readByDids);
  const others = withoutDid(memberDids, message.senderDid);
  const hasRead = (did: Did) => readers.has(normalizeDid(did));
  return { read: others.filter(hasRead), unread: others.filter((did) => !hasRead(did)) };
}
