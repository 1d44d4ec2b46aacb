/** Decides which messages are sent again to a reader who lacks them, and what this app answers about messages that it does not have. */
import { includesDid } from '../foundation/did';
import { hasBeenSent } from '../foundation/expiry';
import type { ChatMessage, Did, GroupId } from '../foundation/records';
import { encodeGapClosedControl } from '../protocol/controlMessage';
import { type Gap, isInGap } from '../protocol/controls/messageControls';
import { absencesFrom } from './absences';
import { sharedIdOf } from './messageReducers';

type Thread = readonly ChatMessage[];

/**
 * The user's messages in these gaps that the reader has not received, oldest first. `memberDid` is the reader, if this is a group. They get
 * no messages from times when they were not a member. A reader's new device reports a gap that begins at 0, and gets no messages that they
 * have already read on another device.
 */
export function messagesToResend(thread: Thread, gaps: readonly Gap[], memberDid?: Did): ChatMessage[] {
  const absences = memberDid ? absencesFrom(thread)(memberDid) : undefined;
  const sinceThen = gaps.filter(([after]) => after > 0);
  const isMissing = (row: ChatMessage) =>
    isInGap(includesDid(row.readByDids, memberDid ?? '') ? sinceThen : gaps, sharedIdOf(row));
  // A friend's device also reports messages as missing that were delivered to the friend's other device. These are not sent again.
  const isFor = ({ id, status }: ChatMessage) =>
    memberDid ? (status === 'sent' || status === 'read') && !isInGap(absences, id) : status === 'sent';
  return thread.filter((row) => row.isSelf && !row.isSystem && !row.recalled && isMissing(row) && isFor(row));
}

/**
 * The signal that tells a reader which missing messages this app cannot send them any more. Undefined if it can send all of them. If this
 * app has lost a message, the reader's app shows that, except in conversations with disappearing messages.
 */
export function answerToGaps(
  thread: Thread,
  gaps: readonly Gap[],
  { memberDid, groupId, disappear }: { memberDid?: Did; groupId?: GroupId; disappear: boolean },
): string | undefined {
  const own = thread.filter(({ isSelf, isSystem }) => isSelf && !isSystem);
  // Do not report these messages as lost, because they may still reach the reader: a waiting one is sent later, a failed one may be sent
  // again by the user, and an unsending that waits may come too late and be undone.
  const coming = [
    ...messagesToResend(thread, gaps, memberDid),
    ...own.filter((row) => (row.recalled ? row.isChangeWaiting : !hasBeenSent(row))),
  ];
  const closed = gaps.filter((gap) => !coming.some((row) => isInGap([gap], sharedIdOf(row))));
  const lost = disappear ? undefined : closed.findLast(([, last]) => !own.some((row) => sharedIdOf(row) === last));
  return closed.length ? encodeGapClosedControl(closed, groupId, lost?.[1]) : undefined;
}
