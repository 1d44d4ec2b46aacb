/** How the user's relation to a group changes: asking to join, withdrawing the request, leaving. */
import { randomHex } from '../../foundation/bytes';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import { getEntry } from '../../protocol/groups/immutableMap';
import { type GroupEntry, hasLeft, isIn, isUnanswered, loggedRecord, newEntry, provisional } from './groupEntry';

/**
 * If the log of a stranger's group is longer than this, the rest is only loaded if the user agrees. The log of an honest group with 200
 * members has some hundred kilobytes, and each byte takes two hex digits.
 */
const MAX_LOG_CHARACTERS_LOADED_WITHOUT_CONSENT_PER_STRANGERS_GROUP = 10_000_000;

/**
 * Returns what this device stores at first about a group that another person has mentioned, or that the user asks to join. If the user had
 * left the group, its log is read again, because only the log says whether the user was added since.
 */
export function beginEntry(
  entry: GroupEntry | undefined,
  id: GroupId,
  known?: Partial<GroupRecord>,
  isSpokenOf?: true,
): GroupEntry {
  const asks = known?.standing === 'asked';
  // The user repeats the request to join, with another link, which may name other members to ask.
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
  // If the user asks to join a group whose log this device has already read, they have been removed from the group since. So read the log
  // again from its beginning.
  return hasWithdrawn(entry) || (!hasLeft(entry) && entry.log.record !== undefined);
}

/** Notes why the user's request to join has failed: the link is no longer valid, or the group is full. The chat then says so. */
export function withFailedRequest(entry: GroupEntry, isFull: boolean): GroupEntry {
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

/**
 * Whether no member has let the user into the group yet, as far as this device knows. The user may have asked to join on another device.
 */
export const isAwaited = ({ user, isWhole, due, missing, log }: GroupEntry): boolean =>
  user.is === 'asking' || (user.is === 'member' && isWhole && !due.length && !missing.length && !log.record);

/** Whether a stranger's group has a longer log than any honest one, and the user has not agreed to load it. */
export const isTooLong = (entry: GroupEntry): boolean =>
  isUnanswered(entry) &&
  !entry.isWhole &&
  entry.digits > MAX_LOG_CHARACTERS_LOADED_WITHOUT_CONSENT_PER_STRANGERS_GROUP &&
  !(entry.user.is === 'member' && entry.user.mayBeLong);

/** Notes that the user no longer wants to join. If another member has added the user since, the user stays in the group. */
export function withdrawnEntry(id: GroupId, me: Did, entry = newEntry(id)): GroupEntry {
  if (hasWithdrawn(entry) || entry.broughtBy || entry.due.length) return entry;
  const next: GroupEntry = { ...entry, user: { is: 'withdrawn' } };
  return next.log.record ? next : goneEntry(next, me);
}

/** Whether a member has let the user in although the request to join was already withdrawn. */
export const isUnwanted = (entry: GroupEntry | undefined, me: Did): boolean =>
  entry?.user.is === 'withdrawn' && entry.isWhole && !entry.broughtBy && isIn(loggedRecord(entry), me);

/** Notes that the user leaves the group. From now on the group is hidden, and the change waits until it is in the group's log. */
export const withLeave = (entry: GroupEntry, now: number): GroupEntry => ({
  ...entry,
  due: [{ id: randomHex(8), change: { kind: 'leave' }, byName: '', at: now }],
  user: { is: 'leaving', wasWithdrawn: hasWithdrawn(entry) || undefined },
});

/**
 * Called when the user has left the group or deleted it. Changes that still wait are sent all the same, above all the one by which the user
 * leaves. Returns undefined if nothing has to be stored about the group any more.
 */
export function forgetEntry(entry: GroupEntry, me: Did): GroupEntry | undefined {
  const { user, log, leftWith } = entry;
  if (hasLeft(entry) || user.is === 'withdrawn' || user.is === 'undecided') return entry;
  const isSpokenOf = user.is === 'spokenOf';
  if (entry.due.length && !isSpokenOf) return { ...entry, user: { is: 'leaving' } };
  // If a group was never shown, this device need not remember that the user left it.
  return leftWith !== undefined || (log.seq && !isSpokenOf) ? goneEntry(entry, me) : undefined;
}
