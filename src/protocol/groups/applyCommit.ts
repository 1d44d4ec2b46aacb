/**
 * A group as its log makes it, commit by commit. Every member's app and the gateway go through here, so that whoever has read the
 * same commits has the same group.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, GroupRecord, Time } from '../../foundation/records';
import type { GroupChange } from './groupChange';
import { addPayload, kickPayload } from './groupPayloads';
import { type Gone, isNew, lastWordsAfter, type Said, withoutAddedBy, withReturned } from './lastWord';
import type { Actor, Reduced } from './reduceGroup';
import { foundGroup, reduceGroup } from './reduceGroup';

export type LoggedGroup = {
  /** Nothing before the first commit. */
  record?: GroupRecord;
  /** The last commit that was read. */
  seq: number;
  /** The highest number of each sender. */
  numbers: Readonly<Record<Did, number>>;
  /** Who is out again, and since which commit. */
  went: Readonly<Record<Did, Gone>>;
  /** Who may not write, or could not for a while; all but the owner under `EVERYBODY`. */
  mutes?: Readonly<Record<Did, Mute>>;
  /** Who owned the group before, and until when: nobody could mute them. */
  owned?: Readonly<Record<Did, number>>;
  /** Who has added whom. */
  added?: Readonly<Record<Did, Did>>;
  /** The changes by which somebody lost their say, for each sender and kind. */
  lastWords?: Readonly<Record<string, Said>>;
};

/** `until` is 0 for good. `owed`: they have left meanwhile and are back, so an admin's app mutes them again until then. */
export type Mute = { from: number; until: Time; owed?: number };
const EVERYBODY = 'everybody';

export const emptyLog: LoggedGroup = { seq: 0, numbers: {}, went: {} };

/** `change` and `number` are missing where no valid signature stands under them: then it only counts as read. */
export type NextCommit = { seq: number; by: Actor; at: Time; change?: GroupChange; number?: number };

/** `more`: rows of those who went or came along with it. */
export type Judgement = (Reduced & { more?: readonly string[] }) | 'repeat' | 'refused';

export function applyCommit(
  groupId: GroupId,
  log: LoggedGroup,
  next: NextCommit,
): { log: LoggedGroup; verdict: Judgement } {
  const { seq, by, at, change, number = 0 } = next;
  const sender = normalizeDid(by.did);
  if (!change || !isNew(log, change, sender, number)) return { log: { ...log, seq }, verdict: 'refused' };
  const numbers = { ...log.numbers, [sender]: Math.max(number, log.numbers[sender] ?? 0) };
  const founds = !log.record && seq === 1;
  const before = log.record && withReturned({ ...log, record: log.record }, change, sender);
  const verdict = founds
    ? (foundGroup(groupId, change, by, at) ?? 'refused')
    : before
      ? reduceGroup(before.record, change, by, at)
      : 'refused';
  const isVain = typeof verdict === 'string';
  const voided = isVain ? [] : (before?.voided ?? []);
  const lastWords = lastWordsAfter(log, change, { by: sender, number, isVain, voided });
  if (isVain) return { log: { ...log, seq, numbers, ...(lastWords && { lastWords }) }, verdict };

  const record =
    change.kind === 'kick' && change.known
      ? withoutAddedBy(verdict.record, log.added, normalizeDid(change.did), change.known)
      : verdict.record;
  const added = addedAfter(log, record, sender);
  const mutes = mutesAfter(log, record, at);
  const owned = ownedAfter(log, record, at);
  const gone = change.kind === 'kick' ? { at, seq, by: sender } : { at, seq };
  return {
    log: {
      record,
      seq,
      numbers,
      went: wentAfter(log, record, gone),
      ...(added && { added }),
      ...(mutes && { mutes }),
      ...(owned && { owned }),
      ...(lastWords && { lastWords }),
    },
    verdict: {
      ...verdict,
      record,
      more: rowsOfOthers(log, { before: before?.record, own: verdict.record, record }, by),
    },
  };
}

/** Whom nobody named, and who is in or out by it. */
function rowsOfOthers(
  log: LoggedGroup,
  { before, own, record }: { before?: GroupRecord; own: GroupRecord; record: GroupRecord },
  { did, name = '' }: Actor,
): readonly string[] {
  const came = before === log.record ? [] : (before?.members.filter((one) => !log.record?.members.includes(one)) ?? []);
  const left = own === record ? [] : own.members.filter((one) => !record.members.includes(one));
  return [
    ...(came.length ? [addPayload(record.id, came, [], did, name)] : []),
    ...left.map((one) => kickPayload(record.id, one, '', did, name)),
  ];
}

function addedAfter({ record: before, added }: LoggedGroup, after: GroupRecord, by: Did) {
  if (!before || before.members === after.members) return added;
  const [old, members] = [new Set(before.members), new Set(after.members)];
  const stayed = Object.entries(added ?? {}).filter(([did]) => members.has(did));
  return Object.fromEntries([...stayed, ...after.members.filter((did) => !old.has(did)).map((did) => [did, by])]);
}

/** Looks at the members alone: thousands may have gone before them. */
function wentAfter({ record: before, went }: LoggedGroup, after: GroupRecord, now: Gone) {
  if (before?.members === after.members && before.isClosed === after.isClosed) return went;
  const members = new Set(after.isClosed ? [] : after.members);
  const came = after.members.filter((did) => members.has(did) && Object.hasOwn(went, did));
  const left = (before?.members ?? []).filter((did) => !members.has(did));
  if (!came.length && !left.length) return went;
  const next = { ...went };
  for (const did of came) delete next[did];
  for (const did of left) next[did] = now;
  return next;
}

/** A text that was on its way when its writer was muted still counts. */
const CROSSING_MS = 15_000;

/** Whether somebody could not write there when the gateway took their text. */
export function wasMuted({ record, mutes, owned }: LoggedGroup, did: Did, at: number): boolean {
  const covers = (mute: Mute | undefined) =>
    mute !== undefined && at > mute.from + CROSSING_MS && (mute.until === 0 || at < mute.until);
  const isOwner = did === record?.createdBy || at <= (owned?.[did] ?? 0) + CROSSING_MS;
  return covers(mutes?.[did]) || (!isOwner && covers(mutes?.[EVERYBODY]));
}

function ownedAfter({ record: before, owned }: LoggedGroup, { createdBy }: GroupRecord, at: number) {
  return before && before.createdBy !== createdBy ? { ...owned, [before.createdBy]: at } : owned;
}

const untilOf = (record: GroupRecord | undefined, did: Did): number | undefined =>
  did === EVERYBODY ? (record?.muteAll ? 0 : undefined) : record?.mutedMembers?.[did];

/** Whoever leaves stays noted with their mute. */
function mutesAfter({ record: before, mutes }: LoggedGroup, after: GroupRecord, at: number): LoggedGroup['mutes'] {
  const isOld = before?.mutedMembers === after.mutedMembers && before?.muteAll === after.muteAll;
  if (isOld && before?.members === after.members) return mutes;
  const next: Record<Did, Mute> = { ...mutes };
  const isIn = (did: Did) => did === EVERYBODY || after.members.includes(did);
  const dids = new Set([
    EVERYBODY,
    ...Object.keys(before?.mutedMembers ?? {}),
    ...Object.keys(after.mutedMembers ?? {}),
  ]);
  for (const did of dids) {
    const [old, until] = [untilOf(before, did), untilOf(after, did)];
    // One that has ended by itself stays in the record.
    const isNew = old === undefined || (old > 0 && old <= at);
    if (old === until || !isIn(did) || (isNew && until === undefined)) continue;
    const from = isNew ? at : (next[did]?.from ?? at);
    next[did] = { from, until: until ?? at };
  }
  for (const did of after.members) {
    const mute = next[did];
    const lasts = mute && (mute.until === 0 || mute.until > at);
    if (lasts && !before?.members.includes(did)) next[did] = { from: mute.from, until: at, owed: mute.until };
  }
  return next;
}

/** In a log that was read before mutes were noted, whoever may not write now is not heard from now on. */
export function withNotedMutes(log: LoggedGroup, now: number): LoggedGroup {
  const { record, mutes } = log;
  if (!record || mutes) return log;
  const before = { ...log, record: { ...record, mutedMembers: undefined, muteAll: false } };
  return { ...log, mutes: mutesAfter(before, record, now) };
}
