import { normalizeDid } from '../foundation/did';
import { hasLeft } from '../foundation/expiry';
import type { ChatMessage, Did, MessageId, Time } from '../foundation/records';
import type { Gap } from '../protocol/controls/messageControls';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import { MOST_NOTICES } from './conversations';

/**
 * The id of a notice about members, by the time at which the gateway says it took the change. Own texts that have left stand before it: a
 * gateway that names an earlier time could otherwise have them handed to somebody who came later.
 */
export function noticeIdOf(messages: readonly ChatMessage[], takenAt: Time): MessageId {
  const left = messages.filter((row) => row.isSelf && !row.isSystem && hasLeft(row));
  return left.reduce((latest, { id }) => Math.max(latest, id + 1), takenAt);
}

/**
 * When each member of a group was not in it, until they came or came back, as its notices say. What left then was not for them. The oldest
 * notices of a busy group are gone, so nobody can say who was in it before the first that is left: nothing from before that is for anybody.
 */
export function absencesFrom(messages: readonly ChatMessage[]): (did: Did) => readonly Gap[] {
  const absences = new Map<Did, Gap[]>();
  /** Since ever until their first coming; whoever is there has infinity. */
  const outSince = new Map<Did, MessageId>();
  const come = (did: Did, id: MessageId) => {
    const since = outSince.get(did) ?? 0;
    if (since < id) absences.set(did, [...(absences.get(did) ?? []), [since, id]]);
    outSince.set(did, Number.POSITIVE_INFINITY);
  };
  const notices = messages.filter(({ isSystem }) => isSystem);
  const unknown: readonly Gap[] = notices.length < MOST_NOTICES ? [] : [[0, notices[0]!.id]];
  for (const { id, text } of notices) {
    const event = parsePayload(text);
    if (event.kind === 'group_add') for (const did of event.added) come(normalizeDid(did), id);
    else if (event.kind === 'group_join') come(normalizeDid(event.memberDid), id);
    else if (event.kind === 'group_leave') outSince.set(normalizeDid(event.leaverDid), id);
    else if (event.kind === 'group_kick') outSince.set(normalizeDid(event.kickedDid), id);
  }
  return (did) => [...unknown, ...(absences.get(normalizeDid(did)) ?? [])];
}
