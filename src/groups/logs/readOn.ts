/** A few more commits of a group's log. */
import { applyCommit, type Judgement, type NextCommit } from '../../protocol/groups/applyCommit';
import {
  completeEntry,
  type GroupEntry,
  isSettled,
  type OwnChange,
  startAgain,
  withCommit,
  withSorted,
} from './groupEntry';
import { type Handing, isKnown, weigh } from './missing';

/** `top` recognises it when it comes again, `id` is known to whoever made it. */
export type ReadCommit = NextCommit & { top: string; id?: string; payload?: string };
export type Applied = {
  commit: ReadCommit;
  verdict: Judgement;
  /** Made on this device. */
  own?: OwnChange;
  /** Nothing that happened before this device knew the group. */
  isNews: boolean;
};
export type Reading = { entry: GroupEntry; applied: Applied[]; state: 'read' | 'more' | 'unknown' };

/** A removal that was read before takes whom it took then, though it did not say whom its maker knew of. */
function asRead({ missing }: GroupEntry, commit: ReadCommit): ReadCommit {
  const { id, by, change } = commit;
  if (change?.kind !== 'kick' || change.known) return commit;
  const old = missing.find((one) => one.id === id && one.by === by.did)?.change;
  return old?.kind === 'kick' && old.did === change.did
    ? { ...commit, change: { ...change, known: old.known } }
    : commit;
}

/** `latest` is the last one that the gateway has for this person, if it said so. */
export function readOn(
  entry: GroupEntry,
  { commits, latest }: { commits: readonly ReadCommit[]; latest?: number },
  handing: Handing,
  now: number,
): Reading {
  const { me } = handing;
  const again = (): Reading => ({ entry: startAgain(entry, me, now), applied: [], state: 'more' });
  if (latest !== undefined && latest < entry.log.seq) return again();
  const applied: Applied[] = [];
  let next = entry;
  for (const commit of commits) {
    const { seq } = next.log;
    // Older versions noted no time.
    const isSame = commit.top === next.top || commit.top.startsWith(`${next.top} `);
    if (commit.seq === seq && !isSame) return again();
    if (commit.seq <= seq) continue;
    if (commit.seq > seq + 1) return { entry: next, applied, state: 'more' };
    const { log, verdict } = applyCommit(next.id, next.log, asRead(next, commit));
    const isOld = isKnown(next.missing, commit);
    const { isVoid, missing } = isOld ? { isVoid: false, missing: next.missing } : weigh(next, commit);
    const after = withCommit({ ...next, missing }, { ...commit, log, verdict, isVoid }, me);
    // Whoever asked to join reads the log only once they are in: what was before that was not for them.
    const wasOut = after.entry.standing === 'asked';
    const isNews = next.isWhole && next.log.record !== undefined && !isOld && !isVoid && !wasOut;
    applied.push({ commit, verdict, own: after.own, isNews });
    next = after.entry;
    // The user has left: the rest is none of theirs.
    if (next.goneAt !== undefined && !next.due.length) return { entry: next, applied, state: 'read' };
  }
  if (latest === undefined) {
    return { entry: next.isWhole ? withSorted(next, handing).entry : next, applied, state: 'unknown' };
  }
  if (next.log.seq < latest) return { entry: next, applied, state: 'more' };
  // As at nearly every login.
  if (!applied.length && isSettled(next, me)) return { entry, applied, state: 'read' };
  return { entry: completeEntry(next, handing, now), applied, state: 'read' };
}
