/**
 * Commits that this device has read, but that the gateway has lost. On this device they still count: the app applies them after those of
 * the gateway's log, and members hand them in to the gateway again. Otherwise people who were removed could come back.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { applyCommit, type Judgement, type LoggedGroup } from '../../protocol/groups/applyCommit';
import { type Group, isBanned, withBan } from '../../protocol/groups/bans';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { getEntry, toPlainObject } from '../../protocol/groups/immutableMap';
import { ownedBy, reduceGroup, withoutMember } from '../../protocol/groups/reduceGroup';
import {
  isNewCommit,
  isRevocation,
  losingRightsBy,
  withoutKnownMembers,
  withoutMembersAddedBy,
  withRemovalsUndone,
} from '../../protocol/groups/revocations';

/** A commit as it was in the group's log when this device read it. */
export type ReadChange = {
  id: string;
  by: Did;
  byName?: string;
  at: number;
  seq: number;
  number: number;
  change: GroupChange;
  /**
   * The length of the commit's signed form, which proves to others who made the commit. The signed form is stored separately. Undefined
   * for old commits, whose signed form is deleted.
   */
  digits?: number;
};

const DELETE_OLD_COMMITS_EXCEPT_REMOVALS_AND_DEPARTURES_ABOVE_NUMBER = 1_000;
/**
 * How many hexadecimal digits the signed forms of a group's stored commits may have in total. Beyond that, the oldest signed forms are
 * deleted, but their commits stay.
 */
const DELETE_OLDEST_SIGNED_COMMIT_TEXTS_ABOVE_CHARACTERS_PER_GROUP = 500_000;
/** How many members the stored commits of a group may list together. */
const DELETE_OLDEST_COMMIT_MEMBER_LISTS_ABOVE_TOTAL_MEMBERS = 5_000;

/** Returns the person who leaves or is removed by this change. Undefined for all other changes. */
export const departedBy = ({ by, change }: Pick<ReadChange, 'by' | 'change'>): Did | undefined => {
  if (change.kind === 'kick') return normalizeDid(change.did);
  return change.kind === 'leave' ? by : undefined;
};

/**
 * Whether this device has read this commit before, or another one by which the same person left or was removed. Such a commit is no news
 * to the user.
 */
export const isKnown = (
  missing: readonly ReadChange[],
  { id, by, change }: { id?: string; by: { did: Did }; change?: GroupChange },
): boolean => {
  const did = normalizeDid(by.did);
  const gone = change && departedBy({ by: did, change });
  return missing.some((one) => (one.id === id && one.by === did) || (gone !== undefined && departedBy(one) === gone));
};

/**
 * Two separate limits for the stored commits of a group: one for the total length of their signed forms, and one for the total number of
 * members that the commits list. If one limit is exceeded, the oldest commits lose their signed forms or their lists of members.
 */
const KEPT_DETAIL_LIMITS: readonly {
  most: number;
  sizeOf(one: ReadChange): number;
  slim(one: ReadChange): ReadChange;
}[] = [
  {
    most: DELETE_OLDEST_SIGNED_COMMIT_TEXTS_ABOVE_CHARACTERS_PER_GROUP,
    sizeOf: ({ digits = 0 }) => digits,
    slim: ({ digits: _, ...bare }) => bare,
  },
  {
    most: DELETE_OLDEST_COMMIT_MEMBER_LISTS_ABOVE_TOTAL_MEMBERS,
    sizeOf: ({ change }) => ('known' in change && change.known?.length) || 0,
    slim: (one) => ({ ...one, change: withoutKnownMembers(one.change) }),
  },
];
/**
 * For each list of stored commits: how much space the signed forms of these commits take in all, and how many members the commits list.
 * Cached, because thousands of commits may be added one after the other.
 */
const sums = new WeakMap<readonly ReadChange[], readonly number[]>();

/**
 * Adds a commit to the stored commits of a group. If there are too many, drops the oldest one by which nobody left or was removed. Of all
 * commits that changed the group's announcement, only the latest is kept.
 */
export function withRead(all: readonly ReadChange[], next: ReadChange): readonly ReadChange[] {
  const replaced = next.change.kind === 'notice' ? all.filter(({ change }) => change.kind === 'notice') : [];
  const kept = [...(replaced.length ? all.filter((one) => !replaced.includes(one)) : all), next];
  const first = () => kept.findIndex(({ change }) => change.kind !== 'kick' && change.kind !== 'leave');
  const surplus =
    kept.length > DELETE_OLD_COMMITS_EXCEPT_REMOVALS_AND_DEPARTURES_ABOVE_NUMBER
      ? kept.splice(Math.max(0, first()), 1)
      : [];
  const gone = [...replaced, ...surplus];
  const former = sums.get(all);
  const present = KEPT_DETAIL_LIMITS.map(({ most, sizeOf, slim }, which) => {
    const count = (some: readonly ReadChange[]) => some.reduce((sum, one) => sum + sizeOf(one), 0);
    let sum = former ? former[which]! + sizeOf(next) - count(gone) : count(kept);
    for (let i = 0; sum > most; i++) {
      const size = sizeOf(kept[i]!);
      if (size) kept[i] = slim(kept[i]!);
      sum -= size;
    }
    return sum;
  });
  sums.set(kept, present);
  return kept;
}

/**
 * If people left or were removed long ago, this device may have deleted the commits by which that happened. Returns substitutes for these
 * commits, made from the list of everybody who has left or was removed (`went`).
 */
export function olderDepartures(
  { record, went, numbers }: LoggedGroup,
  known: readonly ReadChange[],
  members: readonly Did[],
): ReadChange[] {
  const told = new Set(known.map(departedBy));
  return Object.entries(toPlainObject(went)).flatMap(([did, { at, seq }]) => {
    if (!record || told.has(did) || members.includes(did)) return [];
    const number = getEntry(numbers, did) ?? 0;
    const isOut = isBanned(record.bannedDids, did);
    const change: GroupChange = isOut
      ? { kind: 'kick', did, name: '', known: record.members, link: record.link }
      : { kind: 'leave' };
    return [{ id: randomHex(8), by: isOut ? record.createdBy : did, at, seq, number, change }];
  });
}

/** Applies a commit as if its author had just added it to the end of the log. */
const applied = (log: LoggedGroup, { change, by, byName, at }: ReadChange): { log: LoggedGroup; verdict: Judgement } =>
  applyCommit(log.record?.id ?? '', log, {
    ...{ seq: log.seq, by: { did: by, name: byName }, at, change, number: (getEntry(log.numbers, by) ?? 0) + 1 },
  });

const newOwnerOf = ({ change }: ReadChange): Did | undefined =>
  change.kind === 'transfer' ? normalizeDid(change.did) : undefined;

/**
 * Applies a commit that the gateway has lost, and by which somebody left, was removed or became the owner. Applies it even if its author
 * has no right to make it by the gateway's present log.
 */
function withDecisionOf({ record: logged, ...log }: LoggedGroup, one: ReadChange): Group {
  const { change, by } = one;
  let { record } = withRemovalsUndone({ ...log, record: logged! }, change, by);
  const heir = newOwnerOf(one);
  if (heir && heir !== record.createdBy && record.members.includes(heir))
    return { ...ownedBy(record, heir), isClosed: undefined };
  const gone = departedBy(one);
  if (!gone) return logged!;
  if (record.members.includes(gone)) record = withoutMember(record, gone);
  if (change.kind !== 'kick') return record;
  if (!isBanned(record.bannedDids, gone)) record = { ...record, bannedDids: withBan(record.bannedDids, gone) };
  return change.known ? withoutMembersAddedBy(record, log.added, gone, change.known) : record;
}

/**
 * For each list of commits that the gateway has lost: the group with these commits, as `withMissing` last returned it. Cached, because
 * several functions need it, and hundreds of commits may be missing.
 */
const lastAnswers = new WeakMap<readonly ReadChange[], { log: LoggedGroup; record?: Group }>();

/** Returns the group after all commits of the gateway's log and the `missing` ones, which the gateway has lost. */
export function withMissing(log: LoggedGroup, missing: readonly ReadChange[]): Group | undefined {
  if (!log.record || !missing.length) return log.record;
  const known = lastAnswers.get(missing);
  if (known?.log === log) return known.record;
  let next = log;
  for (const one of missing) {
    const { verdict, log: after } = applied(next, one);
    next = typeof verdict === 'string' ? { ...next, record: withDecisionOf(next, one) } : after;
  }
  lastAnswers.set(missing, { log, record: next.record });
  return next.record;
}

/**
 * Called when `change` takes away a member's rights. Such a change lists who is in the group. If the list contains somebody whom that
 * member had removed, the removal is dropped, and the person is back in the group.
 */
export function withoutVoided(
  all: readonly ReadChange[],
  { record }: LoggedGroup,
  change: GroupChange,
  by: Did,
): readonly ReadChange[] {
  const known = isRevocation(change) && change.known;
  if (!record || !known) return all;
  const silenced = losingRightsBy(record, change, by);
  if (!silenced.length) return all;
  const isVoided = (one: ReadChange) =>
    one.change.kind === 'kick' && silenced.includes(one.by) && known.includes(normalizeDid(one.change.did));
  return all.some(isVoided) ? all.filter((one) => !isVoided(one)) : all;
}

/**
 * Decides whether a commit that is new to this device has an effect. It has none (`isVoid`) if an earlier commit, which the gateway has
 * lost, had taken away its author's right to make it.
 */
export function weigh(
  { log, missing }: { log: LoggedGroup; missing: readonly ReadChange[] },
  { change, by }: { change?: GroupChange; by: { did: Did } },
): { isVoid: boolean; missing: readonly ReadChange[] } {
  if (!change || !log.record || !missing.length) return { isVoid: false, missing };
  const did = normalizeDid(by.did);
  const left = withoutVoided(missing, log, change, did);
  const isVoid = reduceGroup(withMissing(log, left)!, change, { did }, 0) === 'refused';
  return { isVoid, missing: isVoid ? missing : left };
}

/**
 * Returns the commits that the gateway's log still lacks, and the one that this device can hand in next, if there is one. Commits that the
 * gateway would not accept any more are counted as `lost`. Most of them are dropped, but this device still remembers who left, who was
 * removed, and who became the owner. If somebody's removal is among the lost commits, and the user has the right to remove people, the
 * user's app removes that person again.
 */
export function sortMissing(
  log: LoggedGroup,
  missing: readonly ReadChange[],
  me: Did,
): { missing: readonly ReadChange[]; next?: ReadChange; lost: number } {
  let lost = 0;
  if (!missing.length) return { missing, lost };
  const { record } = log;
  const canHandIn = ({ by, digits, number, change }: ReadChange) =>
    by === me || (digits !== undefined && isNewCommit(log, change, by, number));
  if (!record) {
    const next = missing.find((one) => one.change.kind === 'create' && canHandIn(one));
    return { missing, next, lost };
  }
  const isIn = record.members.includes(me);
  const owner = missing.map(newOwnerOf).findLast(Boolean);
  let kept: ReadChange[] = [];
  for (const [i, one] of missing.entries()) {
    const { change, by, at } = one;
    const { verdict } = applied(log, one);
    if (verdict === 'repeat') {
      // If this commit adds a person again, the lost commit by which they had left does not have to be restored.
      if (change.kind === 'add')
        kept = kept.filter((old) => old.change.kind !== 'leave' || !change.dids.includes(old.by));
      continue;
    }
    const rest = missing.slice(i + 1);
    if (verdict !== 'refused' && canHandIn(one)) {
      // If the gateway's log does not name the user as a member, the gateway refuses every commit from this device, except one that makes
      // the user a member. So look for such a commit first.
      if (isIn || verdict.record.members.includes(me))
        return { missing: kept.length === i ? missing : [...kept, one, ...rest], next: one, lost };
      kept.push(one);
      continue;
    }
    if (change.kind === 'kick' && by !== me && typeof reduceGroup(record, change, { did: me }, at) !== 'string') {
      // A commit that removes somebody also lists the members of whom its author knew. If this device has deleted that list to save space,
      // use the present members instead: the people who stayed after the removal, and those who joined later.
      const known = change.known ?? withMissing(log, missing)?.members.slice();
      const next = { ...one, change: { ...change, known }, by: me, byName: undefined, digits: undefined };
      return { missing: [...kept, next, ...rest], next, lost };
    }
    const holds = {
      kick: true,
      leave: record.members.includes(by),
      transfer: owner !== record.createdBy,
    };
    if (holds[change.kind as keyof typeof holds]) kept.push(one);
    else lost++;
  }
  return { missing: kept, lost };
}
