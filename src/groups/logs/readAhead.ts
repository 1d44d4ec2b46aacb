/** A long log is judged while it comes in, and stored only now and then. */
import type { Did } from '../../foundation/records';
import { toRecord } from '../../protocol/groups/bans';
import type { GroupEntry } from './groupEntry';
import { type Applied, type ReadCommit, readOn } from './readOn';

/** What would follow from `base`, if nobody changes that meanwhile. */
export type Ahead = { base: GroupEntry; entry: GroupEntry; applied: readonly Applied[] };

/** Nothing where the log is not simply longer: that is judged by what is stored then. */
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

/** The log and what was read of it follow from its last commit. */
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
