/** How the user gets into a group and out of it. */
import { randomHex } from '../../foundation/bytes';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import { getEntry } from '../../protocol/groups/immutableMap';
import { type GroupEntry, hasLeft, isIn, isUnanswered, loggedRecord, newEntry, provisional } from './groupEntry';

/** The log of an honest group with 200 members has some hundred kilobytes, with two hex digits for each byte. */
const LONG_LOG_HEX_DIGITS = 10_000_000;

/**
 * The entry for a group that somebody has mentioned. If the user has left it, the log is read again, because only the log says whether they
 * were added since.
 */
export function beginEntry(
  entry: GroupEntry | undefined,
  id: GroupId,
  known?: Partial<GroupRecord>,
  isSpokenOf?: true,
): GroupEntry {
  const asks = known?.standing === 'asked';
  // This link may name other members who can let the user in.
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
  // A user only asks to join a group whose log they have read if they were removed from it.
  return hasWithdrawn(entry) || (!hasLeft(entry) && entry.log.record !== undefined);
}

/** Ends the user's request to join, because the link is no longer valid or the group is full. */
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
    leftWith: entry.log.record ? Math.max(getEntry(entry.log.numbers, me) ?? 0, entry.leftWith ?? 0) : entry.leftWith,
    user: { is: hasWithdrawn(entry) ? 'withdrawn' : 'left' },
  });

/** Whether nobody has let the user in yet, as far as this device knows. They may have asked to join on another device. */
export const isAwaited = ({ user, isWhole, due, missing, log }: GroupEntry): boolean =>
  user.is === 'asking' || (user.is === 'member' && isWhole && !due.length && !missing.length && !log.record);

/** Whether a stranger's group has a longer log than any honest one, and the user has not agreed to load it. */
export const isTooLong = (entry: GroupEntry): boolean =>
  isUnanswered(entry) &&
  !entry.isWhole &&
  entry.digits > LONG_LOG_HEX_DIGITS &&
  !(entry.user.is === 'member' && entry.user.mayBeLong);

/** The user no longer wants to join. If somebody else has added them since, they stay in the group. */
export function withdrawnEntry(id: GroupId, me: Did, entry = newEntry(id)): GroupEntry {
  if (hasWithdrawn(entry) || entry.broughtBy || entry.due.length) return entry;
  const next: GroupEntry = { ...entry, user: { is: 'withdrawn' } };
  return next.log.record ? next : goneEntry(next, me);
}

/** Whether a member has let the user in by a request that was already withdrawn. */
export const isUnwanted = (entry: GroupEntry | undefined, me: Did): boolean =>
  entry?.user.is === 'withdrawn' && entry.isWhole && !entry.broughtBy && isIn(loggedRecord(entry), me);

/** The user leaves the group. It stays hidden until the log says so. */
export const withLeave = (entry: GroupEntry, now: number): GroupEntry => ({
  ...entry,
  due: [{ id: randomHex(8), change: { kind: 'leave' }, byName: '', at: now }],
  user: { is: 'leaving', wasWithdrawn: hasWithdrawn(entry) || undefined },
});

/**
 * The user has left or deleted the group. Changes that wait, such as the leave itself, are still sent. Undefined if there is nothing to
 * remember.
 */
export function forgetEntry(entry: GroupEntry, me: Did): GroupEntry | undefined {
  const { user, log, leftWith } = entry;
  if (hasLeft(entry) || user.is === 'withdrawn' || user.is === 'undecided') return entry;
  const isSpokenOf = user.is === 'spokenOf';
  if (entry.due.length && !isSpokenOf) return { ...entry, user: { is: 'leaving' } };
  // The user cannot have left a group that was never shown.
  return leftWith !== undefined || (log.seq && !isSpokenOf) ? goneEntry(entry, me) : undefined;
}
