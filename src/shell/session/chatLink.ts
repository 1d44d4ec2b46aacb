import { isGroupDid, isPersonDid, normalizeDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';

export type ChatLink = { kind: 'chat'; did: Did; focusMsgId?: MessageId };

/** Null if `chatWith` is the DID of neither a person nor a group. */
export function chatLink(chatWith: string, focusMsgId?: MessageId): ChatLink | null {
  const did = normalizeDid(chatWith);
  return isPersonDid(did) || isGroupDid(did) ? { kind: 'chat', did, focusMsgId } : null;
}
