/** What the user's app still has of texts that somebody else's app lacks, and what it answers about the others. */
import { includesDid } from '../foundation/did';
import { hasLeft } from '../foundation/expiry';
import type { ChatMessage, Did, GroupId } from '../foundation/records';
import { encodeGapClosedControl } from '../protocol/controlMessage';
import { type Gap, isInGap } from '../protocol/controls/messageControls';
import { absencesFrom } from './absences';
import { sharedIdOf } from './messageReducers';

type Thread = readonly ChatMessage[];

/**
 * The user's texts in these gaps that have yet to reach their reader, the oldest first. In a group `memberDid` is the reader: texts from
 * before they came are not for them. Those that they have read are missing on another of their devices, which may be new: then its gap begins
 * at 0, and is not filled with what they read before they had it.
 */
export function owedTexts(thread: Thread, gaps: readonly Gap[], memberDid?: Did): ChatMessage[] {
  const absences = memberDid ? absencesFrom(thread)(memberDid) : undefined;
  const sinceThen = gaps.filter(([after]) => after > 0);
  const isMissing = (row: ChatMessage) =>
    isInGap(includesDid(row.readByDids, memberDid ?? '') ? sinceThen : gaps, sharedIdOf(row));
  const isFor = ({ id, status }: ChatMessage) =>
    memberDid ? (status === 'sent' || status === 'read') && !isInGap(absences, id) : status === 'sent';
  return thread.filter((row) => row.isSelf && !row.isSystem && !row.recalled && isMissing(row) && isFor(row));
}

/**
 * Tells a reader in which of their gaps nothing more will come. Texts that are gone from this app are lost, and their reader's conversation
 * says so, unless messages disappear there. Nothing while all gaps can still be filled.
 */
export function answerToGaps(
  thread: Thread,
  gaps: readonly Gap[],
  { memberDid, groupId, disappear }: { memberDid?: Did; groupId?: GroupId; disappear: boolean },
): string | undefined {
  const own = thread.filter(({ isSelf, isSystem }) => isSelf && !isSystem);
  // One that waits leaves by itself, and one that failed may be sent again by the user.
  const coming = [...owedTexts(thread, gaps, memberDid), ...own.filter((row) => !row.recalled && !hasLeft(row))];
  const closed = gaps.filter((gap) => !coming.some((row) => isInGap([gap], sharedIdOf(row))));
  const lost = disappear ? undefined : closed.findLast(([, last]) => !own.some((row) => sharedIdOf(row) === last));
  return closed.length ? encodeGapClosedControl(closed, groupId, lost?.[1]) : undefined;
}
