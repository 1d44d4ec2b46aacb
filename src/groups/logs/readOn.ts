/** A few more commits of a group's log. */
import type { Did } from '../../foundation/records';
import { applyCommit, type NextCommit } from '../../protocol/groups/applyCommit';
import type { Verdict } from '../../protocol/groups/reduceGroup';
import { completeEntry, type GroupEntry, isSettled, type OwnChange, startAgain, withCommit } from './groupEntry';

/** `top` recognises it when it comes again, `id` is known to whoever made it. */
export type ReadCommit = NextCommit & { top: string; id?: string };
export type Applied = {
  commit: ReadCommit;
  verdict: Verdict;
  /** Made on this device. */
  own?: OwnChange;
  /** Nothing that happened before this device knew the group. */
  isNews: boolean;
};
export type Reading = { entry: GroupEntry; applied: Applied[]; state: 'read' | 'more' | 'unknown' };

/** `latest` is the last one that the gateway has for this person, if it said so. */
export function readOn(
  entry: GroupEntry,
  { commits, latest }: { commits: readonly ReadCommit[]; latest?: number },
  me: Did,
  now: number,
): Reading {
  const again = (): Reading => ({ entry: startAgain(entry), applied: [], state: 'more' });
  if (latest !== undefined && latest < entry.log.seq) return again();
  const applied: Applied[] = [];
  let next = entry;
  for (const commit of commits) {
    const { seq } = next.log;
    if (commit.seq === seq && commit.top !== next.top) return again();
    if (commit.seq <= seq) continue;
    if (commit.seq > seq + 1) return { entry: next, applied, state: 'more' };
    const { log, verdict } = applyCommit(next.id, next.log, commit);
    const isNews = next.isWhole && next.log.record !== undefined;
    const after = withCommit(next, { ...commit, log, verdict }, me);
    applied.push({ commit, verdict, own: after.own, isNews });
    next = after.entry;
    // The user has left: the rest is none of theirs.
    if (next.goneAt !== undefined && !next.due.length) return { entry: next, applied, state: 'read' };
  }
  if (latest === undefined) return { entry: next, applied, state: 'unknown' };
  if (next.log.seq < latest) return { entry: next, applied, state: 'more' };
  // As at nearly every login.
  if (!applied.length && isSettled(next, me)) return { entry, applied, state: 'read' };
  return { entry: completeEntry(next, me, now), applied, state: 'read' };
}
