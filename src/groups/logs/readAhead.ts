/** Applies the commits of a long log in memory while the log is still loading, because it is only stored now and then. */
import type { Did } from '../../foundation/records';
import { toRecord } from '../../protocol/groups/bans';
import type { GroupEntry } from './groupEntry';
import { type Applied, type ReadCommit, readOn } from './readOn';

/**
 * The stored group (`base`), and what it becomes by further commits. The result can only be used if the stored group has not changed
 * meanwhile.
 */
export type Ahead = { base: GroupEntry; entry: GroupEntry; applied: readonly Applied[] };

/**
 * Applies the next commits. Returns undefined if they do not simply continue the group's log. Then they are applied when the group is
 * stored.
 */
export function readAhead(
  { base, entry, applied }: Ahead,
  page: { commits: readonly ReadCommit[]; latest: number },
  me: Did,
  now: number,
): Ahead | undefined {
  const next = readOn(entry, page, me, now);
  const isLonger = next.state === 'more' && next.entry.log.seq === page.commits.at(-1)?.seq;
  return isLonger ? { base, entry: next.entry, applied: [...applied, ...next.applied] } : undefined;
}

/**
 * Returns the parts of a stored group that are compared to find out whether it has changed. Only the last commit is compared instead of the
 * whole log, to save time.
 */
const partsOf = ({ log, read, numbersBefore, standIn, ...rest }: GroupEntry): Record<string, unknown> => ({
  ...rest,
  seq: log.seq,
  read: [read.length, read.at(-1)?.id],
  isAgain: numbersBefore !== undefined,
  standIn: standIn && toRecord(standIn),
});

export function isUnchanged(before: GroupEntry, after: GroupEntry): boolean {
  const [old, present] = [partsOf(before), partsOf(after)];
  return Object.keys({ ...old, ...present }).every((key) => JSON.stringify(old[key]) === JSON.stringify(present[key]));
}
