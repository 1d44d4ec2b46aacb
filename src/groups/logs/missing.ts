/**
 * What this device has read stays true when the gateway shows another log: whatever that one lacks counts on top of it, whoever
 * signed it, and is handed in until it is there again. Nobody who was put out comes back by it.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { type LoggedGroup, withoutAddedBy } from '../../protocol/groups/applyCommit';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { reduceGroup, withoutMember } from '../../protocol/groups/reduceGroup';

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

/** A removal says of whom its maker had read that they belong to the group. */
export const withKnown = (change: GroupChange, { record }: LoggedGroup): GroupChange =>
  change.kind === 'kick' ? { known: record?.members ?? [], ...change } : change;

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

const judge = (record: GroupRecord, { change, by, byName, at }: ReadChange) =>
  reduceGroup(record, change, { did: by, name: byName }, at);

/** The group as the log has it, with what it lacks. Whoever went has gone, whatever this log says of those who put them out. */
export function withMissing({ record, added }: LoggedGroup, missing: readonly ReadChange[]): GroupRecord | undefined {
  let group = record;
  for (const one of group ? missing : []) {
    const verdict = judge(group!, one);
    if (typeof verdict !== 'string') group = verdict.record;
    const gone = wentBy(one);
    if (!gone) continue;
    const { change } = one;
    const isBanned = change.kind === 'kick' && !group!.bannedDids.includes(gone);
    if (group!.members.includes(gone)) group = withoutMember(group!, gone);
    if (isBanned) group = { ...group!, bannedDids: [...group!.bannedDids, gone] };
    if (change.kind === 'kick' && change.known) group = withoutAddedBy(group!, added, gone, change.known);
  }
  return group;
}

/** `takesAll`: the gateway takes a change from every member, whoever signed it. */
export type Handing = { me: Did; takesAll: boolean };

/**
 * What is still missing, and which of it can be handed in next. What cannot come back is given up, but for departures: these hold
 * here, and whoever may removes the person once more.
 */
export function sortMissing(
  { record, numbers }: LoggedGroup,
  missing: readonly ReadChange[],
  { me, takesAll }: Handing,
): { missing: readonly ReadChange[]; next?: ReadChange } {
  if (!missing.length) return { missing };
  const canHandIn = ({ by, payload, number }: ReadChange) =>
    by === me || (takesAll && payload !== undefined && number > (numbers[by] ?? 0));
  if (!record) {
    const next = missing.find((one) => one.change.kind === 'create' && canHandIn(one));
    return { missing, next };
  }
  let kept: ReadChange[] = [];
  for (const [i, one] of missing.entries()) {
    const { change, by, at } = one;
    const verdict = judge(record, one);
    if (verdict === 'repeat') {
      // They had left and come back.
      if (change.kind === 'add')
        kept = kept.filter((old) => old.change.kind !== 'leave' || !change.dids.includes(old.by));
      continue;
    }
    const rest = missing.slice(i + 1);
    if (verdict !== 'refused' && canHandIn(one)) return { missing: [...kept, one, ...rest], next: one };
    if (change.kind === 'kick' && by !== me && typeof reduceGroup(record, change, { did: me }, at) !== 'string') {
      const next = { ...one, by: me, byName: undefined };
      return { missing: [...kept, next, ...rest], next };
    }
    if (change.kind === 'kick' || (change.kind === 'leave' && record.members.includes(by))) kept.push(one);
  }
  return { missing: kept };
}
