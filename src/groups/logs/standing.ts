/** How the user comes to a group, and how they leave it. */
import { randomHex } from '../../foundation/bytes';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import { noteOf } from '../../protocol/groups/notes';
import { type GroupEntry, hasGone, isIn, isUnanswered, loggedRecord, newEntry, provisional } from './groupEntry';

/** An honest group of 200 has some hundred kilobytes. In hex digits, two for each byte. */
const LONG_LOG_DIGITS = 10_000_000;

/** A group that somebody speaks of. If the user has left it, only its log says whether they were added again. */
export function beginEntry(
  entry: GroupEntry | undefined,
  id: GroupId,
  known?: Partial<GroupRecord>,
  isSpokenOf?: true,
): GroupEntry {
  const asks = known?.standing === 'asked';
  // Another link may name others whom to ask.
  if (entry?.user.is === 'asking' && asks) return { ...entry, standIn: provisional(id, known) };
  if (entry && !isBegunAnew(entry, asks)) return entry;
  const isUnanswered = known?.standing === 'unconfirmed' || undefined;
  return newEntry(id, {
    user: asks ? { is: 'asking' } : { is: isSpokenOf ? 'spokenOf' : 'member', isUnanswered },
    epoch: (entry?.epoch ?? 0) + 1,
    leftWith: entry?.leftWith,
    standIn: known && provisional(id, known),
  });
}

function isBegunAnew(entry: GroupEntry, asks: boolean): boolean {
  if (entry.user.is === 'left' || !asks) return entry.user.is === 'left';
  // Only somebody who was put out asks to be let into a group that they have read.
  return hasWithdrawn(entry) || (!hasGone(entry) && entry.log.record !== undefined);
}

/** The link by which the user asked to be let in is over, or the group is full. */
export function withoutRequest(entry: GroupEntry, isFull: boolean): GroupEntry {
  const { user, standIn } = entry;
  if (user.is !== 'asking' || !standIn?.link) return entry;
  if (isFull) return { ...entry, standIn: { ...standIn, isFull } };
  return { ...entry, standIn: { ...standIn, link: { ...standIn.link, expiresAt: 1 } } };
}

export const hasWithdrawn = ({ user }: GroupEntry): boolean =>
  user.is === 'withdrawn' || (user.is === 'leaving' && user.wasWithdrawn === true);

export const goneEntry = (entry: GroupEntry, me: Did): GroupEntry =>
  newEntry(entry.id, {
    epoch: entry.epoch,
    leftWith: entry.log.record ? Math.max(noteOf(entry.log.numbers, me) ?? 0, entry.leftWith ?? 0) : entry.leftWith,
    user: { is: hasWithdrawn(entry) ? 'withdrawn' : 'left' },
  });

/** Nobody has let the user in yet, as far as this device knows. They may have asked on another one. */
export const isAwaited = ({ user, isWhole, due, missing, log }: GroupEntry): boolean =>
  user.is === 'asking' || (user.is === 'member' && isWhole && !due.length && !missing.length && !log.record);

/** A stranger's group has a longer log than any honest one, and the user has not said yet that they want it read to its end. */
export const isTooLong = (entry: GroupEntry): boolean =>
  isUnanswered(entry) &&
  !entry.isWhole &&
  entry.digits > LONG_LOG_DIGITS &&
  !(entry.user.is === 'member' && entry.user.mayBeLong);

/** The user no longer wants to be let in. Where somebody else has brought them in since, they stay. */
export function withdrawnEntry(id: GroupId, me: Did, entry = newEntry(id)): GroupEntry {
  if (hasWithdrawn(entry) || entry.broughtBy || entry.due.length) return entry;
  const next: GroupEntry = { ...entry, user: { is: 'withdrawn' } };
  return next.log.record ? next : goneEntry(next, me);
}

/** Somebody has read a request that no longer holds. */
export const isUnwanted = (entry: GroupEntry | undefined, me: Did): boolean =>
  entry?.user.is === 'withdrawn' && entry.isWhole && !entry.broughtBy && isIn(loggedRecord(entry), me);

/** Out again, and nothing is shown until the log says so. */
export const withLeave = (entry: GroupEntry, now: number): GroupEntry => ({
  ...entry,
  due: [{ id: randomHex(8), change: { kind: 'leave' }, byName: '', at: now }],
  user: { is: 'leaving', wasWithdrawn: hasWithdrawn(entry) || undefined },
});

/** What is due, such as the leave itself, still goes out. Nothing is left of a group that never was. */
export function forgetEntry(entry: GroupEntry, me: Did): GroupEntry | undefined {
  const { user, log, leftWith } = entry;
  if (hasGone(entry) || user.is === 'withdrawn' || user.is === 'undecided') return entry;
  const isSpokenOf = user.is === 'spokenOf';
  if (entry.due.length && !isSpokenOf) return { ...entry, user: { is: 'leaving' } };
  // What was never shown was not left.
  return leftWith !== undefined || (log.seq && !isSpokenOf) ? goneEntry(entry, me) : undefined;
}
