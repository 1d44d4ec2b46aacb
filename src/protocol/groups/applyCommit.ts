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
  const isIn = (did: Did) => !record.isClosed && record.members.includes(did);
  const stillOut = Object.entries(log.went).filter(([did]) => !isIn(did));
  const nowOut = (log.record?.members ?? []).filter((did) => !isIn(did)).map((did) => [did, { at, seq }] as const);
  return { log: { record, seq, numbers, went: Object.fromEntries([...stillOut, ...nowOut]) }, verdict };
}
