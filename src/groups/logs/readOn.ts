/** Applies the next commits of a group's log to what this device stores about the group. */
import { normalizeDid } from '../../foundation/did';
import type { Did, Time } from '../../foundation/records';
import { applyCommit, type Judgement, type NextCommit } from '../../protocol/groups/applyCommit';
import { completeEntry, isSettled, restartLog, withCommit, withSorted } from './followLog';
import { dueLeave, type GroupEntry, isActive, needsUpdate, type OwnChange } from './groupEntry';
import { isKnown, weigh } from './missing';
import { goneEntry } from './standing';

export type ReadCommit = NextCommit & {
  /**
   * Identifies the commit, and ends with the time at which the gateway accepted it. The app requests the last commit that it has read once
   * more. If its `top` has changed, the gateway's log is not the same as before, and is read again from the beginning.
   */
  top: string;
  /** When the gateway accepted the preceding commit of the log. Undefined if the gateway has not said so. */
  formerAt?: Time;
  /** The commit's own id, which was chosen by the app that made it. */
  id?: string;
  payload?: string;
  /** The protocol version that is needed to read this commit, if this app is too old for it. */
  needs?: number;
};

/** Whether the gateway's log has another commit in the place of the last one that this app has read. */
function isOfOtherLog({ seq, top, formerAt }: ReadCommit, { log, top: last = '' }: GroupEntry): boolean {
  if (seq === log.seq) return top !== last;
  return seq === log.seq + 1 && formerAt !== undefined && !last.endsWith(` ${formerAt}`);
}

export type Applied = {
  commit: ReadCommit;
  verdict: Judgement;
  /** Only set if the commit was made on this device: the user's change, as it was stored here while it waited. */
  own?: OwnChange;
  /** Whether the user is shown a notice about this commit. False, for example, if it was made before this device knew the group. */
  isNews: boolean;
};
/**
 * `state` says how far the group's log was read. "read": to its end. "more": more commits follow. "unknown": the gateway has not said
 * where the log ends. "stopped": the app is too old to read the next commit.
 */
export type Reading = { entry: GroupEntry; applied: Applied[]; state: 'read' | 'more' | 'unknown' | 'stopped' };

/**
 * Applies the next commits of a group's log. `latest`: the number of the last commit in the log, if the gateway has named it. For former
 * members, this is the commit by which they left or were removed, because they cannot read later ones.
 */
export function readOn(
  entry: GroupEntry,
  { commits, latest }: { commits: readonly ReadCommit[]; latest?: number },
  me: Did,
  now: number,
): Reading {
  const again = (): Reading => ({ entry: restartLog(entry, now), applied: [], state: 'more' });
  if (latest !== undefined && latest < entry.log.seq) return again();
  const leave = dueLeave(entry);
  const left = leave && commits.find(({ id, by }) => id === leave.id && normalizeDid(by.did) === me);
  if (left) return { entry: goneEntry({ ...entry, leftWith: left.number }, me), applied: [], state: 'read' };
  const applied: Applied[] = [];
  let next = entry;
  for (const commit of commits) {
    const { seq } = next.log;
    if (isOfOtherLog(commit, next)) return again();
    if (commit.seq <= seq) continue;
    // The commits before this one are missing: they have not arrived, or the app is too old to read them.
    if (commit.seq > seq + 1) return { entry: next, applied, state: needsUpdate(next) ? 'stopped' : 'more' };
    if (commit.needs) return { entry: { ...next, needs: commit.needs }, applied, state: 'stopped' };
    const { log, verdict } = applyCommit(next.id, next.log, commit);
    const isOld = isKnown(next.missing, commit);
    const { isVoid, missing } = isOld ? { isVoid: false, missing: next.missing } : weigh(next, commit);
    const after = withCommit({ ...next, missing, needs: undefined }, { ...commit, log, verdict, isVoid }, me);
    // A user who asked to join reads the group's log only after they were let in. What happened before is no news to them.
    const wasOut = after.entry.user.is === 'asking';
    const isNews = next.isWhole && next.log.record !== undefined && !isOld && !isVoid && !wasOut;
    applied.push({ commit, verdict, own: after.own, isNews });
    next = after.entry;
    // The user has left, so the rest of the group's log does not concern them.
    if (!isActive(next)) return { entry: next, applied, state: 'read' };
  }
  if (latest === undefined) {
    return { entry: next.isWhole ? withSorted(next, me).entry : next, applied, state: 'unknown' };
  }
  if (next.log.seq < latest) return { entry: next, applied, state: 'more' };
  if (next.needs) next = { ...next, needs: undefined };
  // The usual case after a login: the group's log has no new commits, so nothing changes in what this device stores about the group.
  if (!applied.length && isSettled(next, me)) return { entry: next, applied, state: 'read' };
  return { entry: completeEntry(next, me, now), applied, state: 'read' };
}
