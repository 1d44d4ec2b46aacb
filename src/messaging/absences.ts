import { normalizeDid } from '../foundation/did';
import { hasBeenSent } from '../foundation/expiry';
import type { ChatMessage, Did, MessageId, Time } from '../foundation/records';
import type { Gap } from '../protocol/controls/messageControls';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import { MAX_SYSTEM_NOTICES_PER_CONVERSATION } from './conversations';

/**
 * The id of a new notice about members. It is the time at which the gateway says that it accepted the change of the group, but always later
 * than all messages that the user had already sent. Otherwise a gateway could name an earlier time, and this app would send those messages
 * to the new member.
 */
export function noticeIdOf(messages: readonly ChatMessage[], takenAt: Time): MessageId {
  const left = messages.filter((row) => row.isSelf && !row.isSystem && hasBeenSent(row));
  return left.reduce((latest, { id }) => Math.max(latest, id + 1), takenAt);
}

/**
 * For each member of a group, the periods in which they were not a member, taken from the notices in its conversation. Messages of these
 * periods are not sent to them again. The app deletes the old notices of a busy group, and then no longer knows who was a member at that
 * time. So messages that are older than the oldest notice are not sent again to anybody.
 */
export function absencesFrom(messages: readonly ChatMessage[]): (did: Did) => readonly Gap[] {
  const absences = new Map<Did, Gap[]>();
  /**
   * For each person, the id of the notice that says that they left the group. 0 if they have not joined yet, infinity while they are in it.
   */
  const outSince = new Map<Did, MessageId>();
  const come = (did: Did, id: MessageId) => {
    const since = outSince.get(did) ?? 0;
    if (since < id) absences.set(did, [...(absences.get(did) ?? []), [since, id]]);
    outSince.set(did, Number.POSITIVE_INFINITY);
  };
  const notices = messages.filter(({ isSystem }) => isSystem);
  const unknown: readonly Gap[] = notices.length < MAX_SYSTEM_NOTICES_PER_CONVERSATION ? [] : [[0, notices[0]!.id]];
  for (const { id, text } of notices) {
    const event = parsePayload(text);
    if (event.kind === 'group_add') for (const did of event.added) come(normalizeDid(did), id);
    else if (event.kind === 'group_join') come(normalizeDid(event.memberDid), id);
    else if (event.kind === 'group_leave') outSince.set(normalizeDid(event.leaverDid), id);
    else if (event.kind === 'group_kick') outSince.set(normalizeDid(event.kickedDid), id);
  }
  return (did) => [...unknown, ...(absences.get(normalizeDid(did)) ?? [])];
}
