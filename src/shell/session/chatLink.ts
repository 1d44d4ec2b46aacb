import { isGroupDid, isPersonDid, normalizeDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';

export type ChatLink = { kind: 'chat'; did: Did; focusMsgId?: MessageId };

/**
 * Returns the value for `openingLink` in the state that makes the app open this chat. Null if `chatWith` is neither the DID of a person nor
 * that of a group.
 */
export function chatLink(chatWith: string, focusMsgId?: MessageId): ChatLink | null {
  const did = normalizeDid(chatWith);
  return isPersonDid(did) || isGroupDid(did) ? { kind: 'chat', did, focusMsgId } : null;
}
