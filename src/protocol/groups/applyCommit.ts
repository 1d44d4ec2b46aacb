/**
 * A group as its log makes it, commit by commit. Every member's app and the gateway go through here, so that whoever has read the
 * same commits has the same group.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import type { GroupChange } from './groupChange';
import type { Actor, Verdict } from './reduceGroup';
import { foundGroup, reduceGroup } from './reduceGroup';

export type LoggedGroup = {
  /** Nothing before the first commit. */
  record?: GroupRecord;
  /** The last commit that was read. */
  seq: number;
  /** The highest number of each sender. */
  numbers: Readonly<Record<Did, number>>;
  /** Who is out again: the commit that did it, and when the gateway took that. */
  went: Readonly<Record<Did, { at: number; seq: number }>>;
};

export const emptyLog: LoggedGroup = { seq: 0, numbers: {}, went: {} };

/** `change` and `number` are missing where no valid signature stands under them: then it only counts as read. */
export type NextCommit = { seq: number; by: Actor; at: number; change?: GroupChange; number?: number };

export function applyCommit(
  groupId: GroupId,
  log: LoggedGroup,
  next: NextCommit,
): { log: LoggedGroup; verdict: Verdict } {
  const { seq, by, at, change, number = 0 } = next;
  const sender = normalizeDid(by.did);
  if (!change || number <= (log.numbers[sender] ?? 0)) return { log: { ...log, seq }, verdict: 'refused' };
  const numbers = { ...log.numbers, [sender]: number };
  const founds = !log.record && seq === 1;
  const verdict = founds
    ? (foundGroup(groupId, change, by, at) ?? 'refused')
    : log.record
      ? reduceGroup(log.record, change, by, at)
      : 'refused';
  if (typeof verdict === 'string') return { log: { ...log, seq, numbers }, verdict };

  const { record } = verdict;
  return { log: { record, seq, numbers, went: wentAfter(log, record, { at, seq }) }, verdict };
}

/** Looks at the members alone: thousands may have gone before them. */
function wentAfter({ record: before, went }: LoggedGroup, after: GroupRecord, now: { at: number; seq: number }) {
  const members = new Set(after.isClosed ? [] : after.members);
  const came = after.members.filter((did) => members.has(did) && Object.hasOwn(went, did));
  const left = (before?.members ?? []).filter((did) => !members.has(did));
  if (!came.length && !left.length) return went;
  const next = { ...went };
  for (const did of came) delete next[did];
  for (const did of left) next[did] = now;
  return next;
}
