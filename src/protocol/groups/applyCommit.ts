/**
 * A group as its log makes it, commit by commit. Every member's app and the gateway go through here, so that whoever has read the
 * same commits has the same group.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, Time } from '../../foundation/records';
import type { Group } from './bans';
import type { GroupChange } from './groupChange';
import { addPayload, kickPayload } from './groupPayloads';
import { type Gone, isNew, lastWordsAfter, type Said, withoutAddedBy, withReturned } from './lastWord';
import { type Notes, noteOf, toNotes, withNotes } from './notes';
import type { Actor, Reduced } from './reduceGroup';
import { foundGroup, reduceGroup } from './reduceGroup';

export type LoggedGroup = {
  /** Nothing before the first commit. */
  record?: Group;
  /** The last commit that was read. */
  seq: number;
  /** The highest number of each sender. */
  numbers: Notes<number>;
  /** Who is out again, and since which commit. */
  went: Notes<Gone>;
  /** Who may not write, or could not for a while; all but the owner under `EVERYBODY`. */
  mutes: Notes<Mute>;
  /** Who owned the group before, and until when: nobody could mute them. */
  owned: Notes<number>;
  /** Who has added whom. */
  added: Notes<Did>;
  /** The changes by which somebody lost their say, for each sender and kind. */
  lastWords: Notes<Said>;
};

/** `until` is 0 for good. */
export type Mute = { from: number; until: Time };
const EVERYBODY = 'everybody';
const NONE: Notes<never> = toNotes();

export const emptyLog: LoggedGroup = {
  seq: 0,
  numbers: NONE,
  went: NONE,
  mutes: NONE,
  owned: NONE,
  added: NONE,
  lastWords: NONE,
};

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
  const numbers = withNotes(log.numbers, [[sender, Math.max(number, noteOf(log.numbers, sender) ?? 0)]]);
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
  if (isVain) return { log: { ...log, seq, numbers, lastWords }, verdict };

  const present =
    change.kind === 'kick' && change.known
      ? withoutAddedBy(verdict.record, log.added, normalizeDid(change.did), change.known)
      : verdict.record;
  const [old, { members }] = [log.record, present];
  const moved = { came: missingIn(old?.members, members), left: missingIn(members, old?.members) };
  const record = withFormerMutes(log, present, moved, at);
  const gone = change.kind === 'kick' ? { at, seq, by: sender } : { at, seq };
  return {
    log: {
      record,
      seq,
      numbers,
      went: wentAfter(log, record, moved, gone),
      added: old
        ? withNotes(log.added, [...noteAll(moved.left, undefined), ...noteAll(moved.came, sender)])
        : log.added,
      mutes: mutesAfter(log, record, moved, at),
      owned: old && old.createdBy !== record.createdBy ? withNotes(log.owned, [[old.createdBy, at]]) : log.owned,
      lastWords,
    },
    verdict: {
      ...verdict,
      record,
      more: rowsOfOthers(record.id, by, {
        came: before?.record === old ? [] : missingIn(old?.members, before?.record.members),
        left: missingIn(members, verdict.record.members),
      }),
    },
  };
}

/** Whoever came or left with a change. */
type Moved = { came: readonly Did[]; left: readonly Did[] };

function missingIn(some: readonly Did[] = [], all: readonly Did[] = []): readonly Did[] {
  // Most lists differ in one place.
  let [start, end, last] = [0, all.length, some.length];
  while (start < end && all[start] === some[start]) start++;
  while (end > start && all[end - 1] === some[last - 1]) {
    end--;
    last--;
  }
  if (start === end) return [];
  const known = new Set(some);
  return all.slice(start, end).filter((did) => !known.has(did));
}

const noteAll = <V>(dids: readonly Did[], note: V) => dids.map((did) => [did, note] as const);

/** Whom nobody named, and who is in or out by it. */
const rowsOfOthers = (id: GroupId, { did, name = '' }: Actor, { came, left }: Moved): readonly string[] => [
  ...(came.length ? [addPayload(id, came, [], did, name)] : []),
  ...left.map((one) => kickPayload(id, one, '', did, name)),
];

function wentAfter({ record: before, went }: LoggedGroup, { isClosed }: Group, { came, left }: Moved, now: Gone) {
  if (isClosed) return before?.isClosed ? went : withNotes(went, noteAll(before?.members ?? [], now));
  const back = came.filter((did) => noteOf(went, did));
  return withNotes(went, [...noteAll(back, undefined), ...noteAll(left, now)]);
}

/** A text that was on its way when its writer was muted still counts. */
const CROSSING_MS = 15_000;

/** Whether somebody could not write there when the gateway took their text. */
export function wasMuted({ record, mutes, owned }: LoggedGroup, did: Did, at: number): boolean {
  const covers = (mute: Mute | undefined) =>
    mute !== undefined && at > mute.from + CROSSING_MS && (mute.until === 0 || at < mute.until);
  const isOwner = did === record?.createdBy || at <= (noteOf(owned, did) ?? 0) + CROSSING_MS;
  return covers(noteOf(mutes, did)) || (!isOwner && covers(noteOf(mutes, EVERYBODY)));
}

const untilOf = (record: Group | undefined, did: Did): number | undefined =>
  did === EVERYBODY ? (record?.muteAll ? 0 : undefined) : record?.mutedMembers?.[did];

const lasts = (until: Time, at: number) => until === 0 || until > at;

/** Whoever comes back is muted until the same time as when they went. */
function withFormerMutes({ mutes }: LoggedGroup, after: Group, { came }: Moved, at: number): Group {
  const ends = came.flatMap((did): [Did, Time][] => {
    const mute = noteOf(mutes, did);
    return mute && lasts(mute.until, at) ? [[did, mute.until]] : [];
  });
  return ends.length ? { ...after, mutedMembers: { ...after.mutedMembers, ...Object.fromEntries(ends) } } : after;
}

/** Whoever leaves stays noted with their mute. */
function mutesAfter({ record: before, mutes }: LoggedGroup, after: Group, { came }: Moved, at: number): Notes<Mute> {
  if (before?.mutedMembers === after.mutedMembers && before?.muteAll === after.muteAll) return mutes;
  const next = new Map<Did, Mute>();
  const isIn = (did: Did) => did === EVERYBODY || after.members.includes(did);
  const dids = [EVERYBODY, ...Object.keys(before?.mutedMembers ?? {}), ...Object.keys(after.mutedMembers ?? {})];
  for (const did of new Set(dids)) {
    const [old, until] = [untilOf(before, did), untilOf(after, did)];
    // One that has ended by itself stays in the record.
    const isNew = old === undefined || (old > 0 && old <= at);
    if (old === until || !isIn(did) || (isNew && until === undefined)) continue;
    // Whoever is back was muted all the time.
    const goesOn = came.includes(did) || !isNew;
    const from = (goesOn ? noteOf(mutes, did)?.from : undefined) ?? at;
    next.set(did, { from, until: until ?? at });
  }
  return withNotes(mutes, next);
}
