import { normalizeDid, toDidSet, withoutDid } from '../../foundation/did';
import type { ChatMessage, Did } from '../../foundation/records';
import { parsePayload } from '../../protocol/groups/parseGroupPayload';

/** The members of a group besides the sender, by whether they have read a message. Whoever has left is in neither list. */
export function readersOf(message: ChatMessage, memberDids: readonly Did[] = []): { read: Did[]; unread: Did[] } {
  const readers = toDidSet(message.readByDids);
  const others = withoutDid(memberDids, message.senderDid);
  const hasRead = (did: Did) => readers.has(normalizeDid(did));
  return { read: others.filter(hasRead), unread: others.filter((did) => !hasRead(did)) };
}

/** Who came into the group after a message, as its notices say. Whoever had been there before, left and came back is none of them. */
export function cameAfter(message: ChatMessage, messages: readonly ChatMessage[]): ReadonlySet<Did> {
  const came = new Map<Did, boolean>();
  const note = (dids: readonly Did[], isNew: boolean) => {
    for (const did of dids.map(normalizeDid)) if (!came.has(did)) came.set(did, isNew);
  };
  for (const { id, isSystem, text } of messages) {
    if (!isSystem || id <= message.id) continue;
    const event = parsePayload(text);
    if (event.kind === 'group_add') note(event.added, true);
    else if (event.kind === 'group_join') note([event.memberDid], true);
    else if (event.kind === 'group_leave') note([event.leaverDid], false);
    else if (event.kind === 'group_kick') note([event.kickedDid], false);
  }
  return new Set([...came].flatMap(([did, isNew]) => (isNew ? [did] : [])));
}
