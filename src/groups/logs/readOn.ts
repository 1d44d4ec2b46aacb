/** A few more commits of a group's log. */
import { normalizeDid } from '../../foundation/did';
import type { Did, Time } from '../../foundation/records';
import { applyCommit, type Judgement, type NextCommit } from '../../protocol/groups/applyCommit';
import { completeEntry, isSettled, startAgain, withCommit, withSorted } from './followLog';
import { dueLeave, type GroupEntry, isActive, needsUpdate, type OwnChange } from './groupEntry';
import { isKnown, weigh } from './missing';
import { goneEntry } from './standing';

export type ReadCommit = NextCommit & {
  /** By this the app recognises the commit when it comes again. The time at which the gateway took it stands at the end. */
  top: string;
  /** When the gateway took the commit before this one, if it says so. */
  formerAt?: Time;
  /** Given by the app that made the commit. */
  id?: string;
  payload?: string;
  /** The version of the app that can read it. */
  needs?: number;
};

/** The gateway's log has another commit where this app has read its last one. */
function isOfOtherLog({ seq, top, formerAt }: ReadCommit, { log, top: last = '' }: GroupEntry): boolean {
  if (seq === log.seq) return top !== last;
  return seq === log.seq + 1 && formerAt !== undefined && !last.endsWith(` ${formerAt}`);
}

export type Applied = {
  commit: ReadCommit;
  verdict: Judgement;
  /** Made on this device. */
  own?: OwnChange;
  /** Nothing that happened before this device knew the group. */
  isNews: boolean;
};
/** "stopped": the app is too old for the next commit. */
export type Reading = { entry: GroupEntry; applied: Applied[]; state: 'read' | 'more' | 'unknown' | 'stopped' };

/** `latest` is the last one that the gateway has for this person, if it said so. */
export function readOn(
  entry: GroupEntry,
  { commits, latest }: { commits: readonly ReadCommit[]; latest?: number },
  me: Did,
  now: number,
): Reading {
  const again = (): Reading => ({ entry: startAgain(entry, now), applied: [], state: 'more' });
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
    // What lies between is what this app cannot read, if it is too old.
    if (commit.seq > seq + 1) return { entry: next, applied, state: needsUpdate(next) ? 'stopped' : 'more' };
    if (commit.needs) return { entry: { ...next, needs: commit.needs }, applied, state: 'stopped' };
    const { log, verdict } = applyCommit(next.id, next.log, commit);
    const isOld = isKnown(next.missing, commit);
    const { isVoid, missing } = isOld ? { isVoid: false, missing: next.missing } : weigh(next, commit);
    const after = withCommit({ ...next, missing, needs: undefined }, { ...commit, log, verdict, isVoid }, me);
    // Whoever asked to join reads the log only once they are in: what was before that was not for them.
    const wasOut = after.entry.user.is === 'asking';
    const isNews = next.isWhole && next.log.record !== undefined && !isOld && !isVoid && !wasOut;
    applied.push({ commit, verdict, own: after.own, isNews });
    next = after.entry;
    // The user has left: the rest is none of theirs.
    if (!isActive(next)) return { entry: next, applied, state: 'read' };
  }
  if (latest === undefined) {
    return { entry: next.isWhole ? withSorted(next, me).entry : next, applied, state: 'unknown' };
  }
  if (next.log.seq < latest) return { entry: next, applied, state: 'more' };
  if (next.needs) next = { ...next, needs: undefined };
  // As at nearly every login.
  if (!applied.length && isSettled(next, me)) return { entry: next, applied, state: 'read' };
  return { entry: completeEntry(next, me, now), applied, state: 'read' };
}
