/**
 * What this device has read stays true when the gateway shows another log: whatever that one lacks counts on top of it, whoever
 * signed it, and is handed in until it is there again. Nobody who was put out comes back by it.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { applyCommit, type Judgement, type LoggedGroup } from '../../protocol/groups/applyCommit';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { isLastWord, isNew, silencedBy, withoutAddedBy, withReturned } from '../../protocol/groups/lastWord';
import { ownedBy, reduceGroup, withoutMember } from '../../protocol/groups/reduceGroup';

/** A change as the log had it. The payload proves to others who made it; of old ones only the change is kept. */
export type ReadChange = {
  id: string;
  by: Did;
  byName?: string;
  at: number;
  seq: number;
  number: number;
  change: GroupChange;
  payload?: string;
};

const MOST_CHANGES = 1_000;
const MOST_HEX_DIGITS = 500_000;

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
  const gone = change && wentBy({ by: normalizeDid(by.did), change });
  return missing.some((one) => one.id === id || (gone !== undefined && wentBy(one) === gone));
};

/** When there are too many, the oldest lose their payload, and the first that put nobody out goes. */
export function withRead(all: readonly ReadChange[], next: ReadChange): readonly ReadChange[] {
  const kept = [...all, next];
  if (kept.length > MOST_CHANGES)
    kept.splice(
      Math.max(
        0,
        kept.findIndex((one) => !wentBy(one)),
      ),
      1,
    );
  let surplus = kept.reduce((sum, { payload = '' }) => sum + payload.length, -MOST_HEX_DIGITS);
  for (let i = 0; surplus > 0; i++) {
    const { payload = '', ...bare } = kept[i]!;
    surplus -= payload.length;
    kept[i] = bare;
  }
  return kept;
}

/** A departure that was read before the changes themselves were kept. */
export function olderDepartures({ record, went, numbers }: LoggedGroup, known: readonly ReadChange[]): ReadChange[] {
  const told = new Set(known.map(wentBy));
  return Object.entries(went).flatMap(([did, { at, seq }]) => {
    if (!record || told.has(did)) return [];
    const number = numbers[did] ?? 0;
    const isBanned = record.bannedDids.includes(did);
    const change: GroupChange = isBanned
      ? { kind: 'kick', did, name: '', known: record.members, link: record.link }
      : { kind: 'leave' };
    return [{ id: randomHex(8), by: isBanned ? record.createdBy : did, at, seq, number, change }];
  });
}

/** What it would make of the log, whatever its number. */
const applied = (log: LoggedGroup, { change, by, byName, at }: ReadChange): { log: LoggedGroup; verdict: Judgement } =>
  applyCommit(log.record?.id ?? '', log, {
    ...{ seq: log.seq, by: { did: by, name: byName }, at, change, number: (log.numbers[by] ?? 0) + 1 },
  });

const heirOf = ({ change }: ReadChange): Did | undefined =>
  change.kind === 'transfer' ? normalizeDid(change.did) : undefined;

/** Whoever went has gone, and who was made the owner is, whatever this log says of those who did it. */
function asDecided({ record: logged, ...log }: LoggedGroup, one: ReadChange): GroupRecord {
  const { change, by } = one;
  let { record } = withReturned({ ...log, record: logged! }, change, by);
  const heir = heirOf(one);
  if (heir && heir !== record.createdBy && record.members.includes(heir))
    return { ...ownedBy(record, heir), isClosed: undefined };
  const gone = wentBy(one);
  if (!gone) return logged!;
  if (record.members.includes(gone)) record = withoutMember(record, gone);
  if (change.kind !== 'kick') return record;
  if (!record.bannedDids.includes(gone)) record = { ...record, bannedDids: [...record.bannedDids, gone] };
  return change.known ? withoutAddedBy(record, log.added, gone, change.known) : record;
}

/** The group as the log has it, with what it lacks. */
export function withMissing(log: LoggedGroup, missing: readonly ReadChange[]): GroupRecord | undefined {
  let next = log;
  for (const one of log.record ? missing : []) {
    const { verdict, log: after } = applied(next, one);
    next = typeof verdict === 'string' ? { ...next, record: asDecided(next, one) } : after;
  }
  return next.record;
}

/** Somebody does what they have no say in any more, by what was read before and is missing. */
export const isVoid = (log: LoggedGroup, missing: readonly ReadChange[], change: GroupChange, by: Did): boolean => {
  const record = missing.length ? withMissing(log, missing) : undefined;
  return record !== undefined && reduceGroup(record, change, { did: by }, 0) === 'refused';
};

/** Without what somebody did behind the back of whoever has ended their say since. */
export function withoutVoided(
  missing: readonly ReadChange[],
  { record }: LoggedGroup,
  change: GroupChange,
  by: Did,
): readonly ReadChange[] {
  if (!record || !missing.length || !isLastWord(change) || !change.known) return missing;
  const [silenced, known] = [silencedBy(record, change, by), change.known];
  const isVoided = (one: ReadChange) =>
    one.change.kind === 'kick' && silenced.includes(one.by) && known.includes(normalizeDid(one.change.did));
  return missing.some(isVoided) ? missing.filter((one) => !isVoided(one)) : missing;
}

/** `takesAll`: the gateway takes a change from every member, whoever signed it. */
export type Handing = { me: Did; takesAll: boolean };

/**
 * What is still missing, and which of it can be handed in next. What cannot come back is `lost`, but for departures: these hold
 * here, and whoever may removes the person once more. So does a handover.
 */
export function sortMissing(
  log: LoggedGroup,
  missing: readonly ReadChange[],
  { me, takesAll }: Handing,
): { missing: readonly ReadChange[]; next?: ReadChange; lost: number } {
  let lost = 0;
  if (!missing.length) return { missing, lost };
  const { record } = log;
  const canHandIn = ({ by, payload, number, change }: ReadChange) =>
    by === me || (takesAll && payload !== undefined && isNew(log, change, by, number));
  if (!record) {
    const next = missing.find((one) => one.change.kind === 'create' && canHandIn(one));
    return { missing, next, lost };
  }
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
    if (verdict !== 'refused' && canHandIn(one)) return { missing: [...kept, one, ...rest], next: one, lost };
    if (change.kind === 'kick' && by !== me && typeof reduceGroup(record, change, { did: me }, at) !== 'string') {
      const next = { ...one, by: me, byName: undefined };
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
