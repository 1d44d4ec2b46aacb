/**
 * What this device has read stays true when the gateway shows another log: whatever that one lacks counts on top of it, whoever
 * signed it, and is handed in until it is there again. Nobody who was put out comes back by it.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { applyCommit, type Judgement, type LoggedGroup } from '../../protocol/groups/applyCommit';
import { type Group, isBanned, withBan } from '../../protocol/groups/bans';
import type { GroupChange } from '../../protocol/groups/groupChange';
import {
  isLastWord,
  isNew,
  silencedBy,
  withoutAddedBy,
  withoutKnown,
  withReturned,
} from '../../protocol/groups/lastWord';
import { noteOf, toPlain } from '../../protocol/groups/notes';
import { ownedBy, reduceGroup, withoutMember } from '../../protocol/groups/reduceGroup';

/** A change as the log had it. */
export type ReadChange = {
  id: string;
  by: Did;
  byName?: string;
  at: number;
  seq: number;
  number: number;
  change: GroupChange;
  /** How long the signed payload is that proves to others who made it. It lies beside the entry; of old changes it is not kept. */
  digits?: number;
};

const MOST_CHANGES = 1_000;
const MOST_HEX_DIGITS = 500_000;
const MOST_KNOWN = 5_000;

/** Who went by this change. */
export const wentBy = ({ by, change }: Pick<ReadChange, 'by' | 'change'>): Did | undefined => {
  if (change.kind === 'kick') return normalizeDid(change.did);
  return change.kind === 'leave' ? by : undefined;
};

/** It happened before, as everybody saw. Somebody else may have removed the same person once more. */
export const isKnown = (
  missing: readonly ReadChange[],
  { id, by, change }: { id?: string; by: { did: Did }; change?: GroupChange },
): boolean => {
  const did = normalizeDid(by.did);
  const gone = change && wentBy({ by: did, change });
  return missing.some((one) => (one.id === id && one.by === did) || (gone !== undefined && wentBy(one) === gone));
};

/** What is kept of all changes together is limited: beyond `most` the oldest lose theirs. */
const LIMITS: readonly { most: number; sizeOf(one: ReadChange): number; slim(one: ReadChange): ReadChange }[] = [
  { most: MOST_HEX_DIGITS, sizeOf: ({ digits = 0 }) => digits, slim: ({ digits: _, ...bare }) => bare },
  {
    most: MOST_KNOWN,
    sizeOf: ({ change }) => ('known' in change && change.known?.length) || 0,
    slim: (one) => ({ ...one, change: withoutKnown(one.change) }),
  },
];
/** How much of each a list has, so that the next one need not count again: thousands may follow one another. */
const sums = new WeakMap<readonly ReadChange[], readonly number[]>();

/** When there are too many, the first that put nobody out goes. A notice is kept until the next one. */
export function withRead(all: readonly ReadChange[], next: ReadChange): readonly ReadChange[] {
  const replaced = next.change.kind === 'notice' ? all.filter(({ change }) => change.kind === 'notice') : [];
  const kept = [...(replaced.length ? all.filter((one) => !replaced.includes(one)) : all), next];
  const first = () => kept.findIndex(({ change }) => change.kind !== 'kick' && change.kind !== 'leave');
  const surplus = kept.length > MOST_CHANGES ? kept.splice(Math.max(0, first()), 1) : [];
  const gone = [...replaced, ...surplus];
  const former = sums.get(all);
  const present = LIMITS.map(({ most, sizeOf, slim }, which) => {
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

/** Departures that the log notes, but whose changes are no longer kept: `withRead` keeps only the last `MOST_CHANGES`. */
export function olderDepartures(
  { record, went, numbers }: LoggedGroup,
  known: readonly ReadChange[],
  members: readonly Did[],
): ReadChange[] {
  const told = new Set(known.map(wentBy));
  return Object.entries(toPlain(went)).flatMap(([did, { at, seq }]) => {
    if (!record || told.has(did) || members.includes(did)) return [];
    const number = noteOf(numbers, did) ?? 0;
    const isOut = isBanned(record.bannedDids, did);
    const change: GroupChange = isOut
      ? { kind: 'kick', did, name: '', known: record.members, link: record.link }
      : { kind: 'leave' };
    return [{ id: randomHex(8), by: isOut ? record.createdBy : did, at, seq, number, change }];
  });
}

/** What it would make of the log, whatever its number. */
const applied = (log: LoggedGroup, { change, by, byName, at }: ReadChange): { log: LoggedGroup; verdict: Judgement } =>
  applyCommit(log.record?.id ?? '', log, {
    ...{ seq: log.seq, by: { did: by, name: byName }, at, change, number: (noteOf(log.numbers, by) ?? 0) + 1 },
  });

const heirOf = ({ change }: ReadChange): Did | undefined =>
  change.kind === 'transfer' ? normalizeDid(change.did) : undefined;

/** Whoever went has gone, and who was made the owner is, whatever this log says of those who did it. */
function asDecided({ record: logged, ...log }: LoggedGroup, one: ReadChange): Group {
  const { change, by } = one;
  let { record } = withReturned({ ...log, record: logged! }, change, by);
  const heir = heirOf(one);
  if (heir && heir !== record.createdBy && record.members.includes(heir))
    return { ...ownedBy(record, heir), isClosed: undefined };
  const gone = wentBy(one);
  if (!gone) return logged!;
  if (record.members.includes(gone)) record = withoutMember(record, gone);
  if (change.kind !== 'kick') return record;
  if (!isBanned(record.bannedDids, gone)) record = { ...record, bannedDids: withBan(record.bannedDids, gone) };
  return change.known ? withoutAddedBy(record, log.added, gone, change.known) : record;
}

/** Several ask for the same, and hundreds may be missing. */
const lastAnswers = new WeakMap<readonly ReadChange[], { log: LoggedGroup; record?: Group }>();

/** The group as the log has it, with what it lacks. */
export function withMissing(log: LoggedGroup, missing: readonly ReadChange[]): Group | undefined {
  if (!log.record || !missing.length) return log.record;
  const known = lastAnswers.get(missing);
  if (known?.log === log) return known.record;
  let next = log;
  for (const one of missing) {
    const { verdict, log: after } = applied(next, one);
    next = typeof verdict === 'string' ? { ...next, record: asDecided(next, one) } : after;
  }
  lastAnswers.set(missing, { log, record: next.record });
  return next.record;
}

/** Without what somebody did behind the back of whoever ends their say now. */
export function withoutVoided(
  all: readonly ReadChange[],
  { record }: LoggedGroup,
  change: GroupChange,
  by: Did,
): readonly ReadChange[] {
  const known = isLastWord(change) && change.known;
  if (!record || !known) return all;
  const silenced = silencedBy(record, change, by);
  if (!silenced.length) return all;
  const isVoided = (one: ReadChange) =>
    one.change.kind === 'kick' && silenced.includes(one.by) && known.includes(normalizeDid(one.change.did));
  return all.some(isVoided) ? all.filter((one) => !isVoided(one)) : all;
}

/** A change that is new here: void where its maker has no say in it any more, by what was read before and is missing. */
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
 * What is still missing, and which of it can be handed in next. What cannot come back is `lost`, but for departures: these hold
 * here, and whoever may removes the person once more. So does a handover.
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
    by === me || (digits !== undefined && isNew(log, change, by, number));
  if (!record) {
    const next = missing.find((one) => one.change.kind === 'create' && canHandIn(one));
    return { missing, next, lost };
  }
  const isIn = record.members.includes(me);
  const owner = missing.map(heirOf).findLast(Boolean);
  let kept: ReadChange[] = [];
  for (const [i, one] of missing.entries()) {
    const { change, by, at } = one;
    const { verdict } = applied(log, one);
    if (verdict === 'repeat') {
      // They had left and come back.
      if (change.kind === 'add')
        kept = kept.filter((old) => old.change.kind !== 'leave' || !change.dids.includes(old.by));
      continue;
    }
    const rest = missing.slice(i + 1);
    if (verdict !== 'refused' && canHandIn(one)) {
      // The gateway takes nothing else from somebody who is out by its log.
      if (isIn || verdict.record.members.includes(me))
        return { missing: kept.length === i ? missing : [...kept, one, ...rest], next: one, lost };
      kept.push(one);
      continue;
    }
    if (change.kind === 'kick' && by !== me && typeof reduceGroup(record, change, { did: me }, at) !== 'string') {
      // Of an old removal its known members are not kept. Those are in the group now whom it left there, and who came later.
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
