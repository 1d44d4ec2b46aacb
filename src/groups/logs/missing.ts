/**
 * Commits that this device has read and that the gateway's present log lacks. They still count, on top of that log, and members hand them
 * in again. So nobody who was removed comes back.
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

/** A commit as it was in the log. */
export type ReadChange = {
  id: string;
  by: Did;
  byName?: string;
  at: number;
  seq: number;
  number: number;
  change: GroupChange;
  /**
   * The length of the signed payload, which proves to others who made the commit. It is stored separately, and not kept for old commits.
   */
  digits?: number;
};

const MAX_KEPT_COMMITS = 1_000;
const MAX_SIGNED_COMMITS_HEX_DIGITS = 500_000;
const MAX_KEPT_KNOWN_MEMBERS = 5_000;

/** The person who left or was removed by this change. */
export const departedBy = ({ by, change }: Pick<ReadChange, 'by' | 'change'>): Did | undefined => {
  if (change.kind === 'kick') return normalizeDid(change.did);
  return change.kind === 'leave' ? by : undefined;
};

/** Whether this commit was read before, or removes a person whose departure was. Such a commit is no news to the user. */
export const isKnown = (
  missing: readonly ReadChange[],
  { id, by, change }: { id?: string; by: { did: Did }; change?: GroupChange },
): boolean => {
  const did = normalizeDid(by.did);
  const gone = change && departedBy({ by: did, change });
  return missing.some((one) => (one.id === id && one.by === did) || (gone !== undefined && departedBy(one) === gone));
};

/** Limits for the details that are kept of all commits together. Beyond a limit, the oldest commits lose theirs. */
const KEPT_DETAIL_LIMITS: readonly {
  most: number;
  sizeOf(one: ReadChange): number;
  slim(one: ReadChange): ReadChange;
}[] = [
  { most: MAX_SIGNED_COMMITS_HEX_DIGITS, sizeOf: ({ digits = 0 }) => digits, slim: ({ digits: _, ...bare }) => bare },
  {
    most: MAX_KEPT_KNOWN_MEMBERS,
    sizeOf: ({ change }) => ('known' in change && change.known?.length) || 0,
    slim: (one) => ({ ...one, change: withoutKnownMembers(one.change) }),
  },
];
/** The sums of these details for each list, cached because thousands of commits may follow one another. */
const sums = new WeakMap<readonly ReadChange[], readonly number[]>();

/**
 * Adds a commit to the list. If there are too many, the oldest one that removed nobody is dropped. Of all notices, only the latest is kept.
 */
export function withRead(all: readonly ReadChange[], next: ReadChange): readonly ReadChange[] {
  const replaced = next.change.kind === 'notice' ? all.filter(({ change }) => change.kind === 'notice') : [];
  const kept = [...(replaced.length ? all.filter((one) => !replaced.includes(one)) : all), next];
  const first = () => kept.findIndex(({ change }) => change.kind !== 'kick' && change.kind !== 'leave');
  const surplus = kept.length > MAX_KEPT_COMMITS ? kept.splice(Math.max(0, first()), 1) : [];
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

/** Departures that the log still notes, but whose commits are no longer kept, because the list of commits is limited. */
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

/** The result of applying this commit to the log now, whatever its number is. */
const applied = (log: LoggedGroup, { change, by, byName, at }: ReadChange): { log: LoggedGroup; verdict: Judgement } =>
  applyCommit(log.record?.id ?? '', log, {
    ...{ seq: log.seq, by: { did: by, name: byName }, at, change, number: (getEntry(log.numbers, by) ?? 0) + 1 },
  });

const newOwnerOf = ({ change }: ReadChange): Did | undefined =>
  change.kind === 'transfer' ? normalizeDid(change.did) : undefined;

/** Applies a departure or a change of the owner even if the present log would not allow its author to do this. */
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

/** A cache, because several functions need the same result and hundreds of commits may be missing. */
const lastAnswers = new WeakMap<readonly ReadChange[], { log: LoggedGroup; record?: Group }>();

/** The group as the log defines it, with the missing commits applied. */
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

/** Drops removals by people who lose their rights with this change, if the change still lists the removed person as a member. */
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
 * Judges a commit that is new to this device. It is void if a commit that is missing in this log had already taken the necessary rights
 * from its author.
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
 * Returns which commits are still missing, and which of them can be handed in next. Those that cannot come back are counted as `lost`,
 * except departures and changes of the owner: these stay in effect on this device, and a member with the right removes the person again.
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
      // The person had left and was added again, so their leave is no longer missing.
      if (change.kind === 'add')
        kept = kept.filter((old) => old.change.kind !== 'leave' || !change.dids.includes(old.by));
      continue;
    }
    const rest = missing.slice(i + 1);
    if (verdict !== 'refused' && canHandIn(one)) {
      // The user is no member by the gateway's log. From such a person, it only accepts a commit that makes them a member.
      if (isIn || verdict.record.members.includes(me))
        return { missing: kept.length === i ? missing : [...kept, one, ...rest], next: one, lost };
      kept.push(one);
      continue;
    }
    if (change.kind === 'kick' && by !== me && typeof reduceGroup(record, change, { did: me }, at) !== 'string') {
      // For an old removal, its list of known members is not kept. The present members take its place: the people who stayed after the
      // removal, and those who joined later.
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
