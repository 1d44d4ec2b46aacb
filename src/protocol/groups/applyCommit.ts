/**
 * Builds a group from its log, commit by commit. All members' apps and the gateway use this, so everybody who has read
 * the same commits has the same group.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, Time } from '../../foundation/records';
import type { Group } from './bans';
import type { GroupChange } from './groupChange';
import { addPayload, kickPayload } from './groupPayloads';
import { getEntry, type ImmutableMap, toImmutableMap, withEntries } from './immutableMap';
import type { Actor, Reduced } from './reduceGroup';
import { foundGroup, reduceGroup } from './reduceGroup';
import {
  type Departure,
  isNewCommit,
  type PastRevocations,
  rememberRevocation,
  withoutMembersAddedBy,
  withRemovalsUndone,
} from './revocations';

export type LoggedGroup = {
  /** The group as the commits that were read so far have made it. Undefined before the first commit. */
  record?: Group;
  /** The position of the last read commit in the group's log. */
  seq: number;
  /** Members number their own commits. This is the highest number of each member so far. */
  numbers: ImmutableMap<number>;
  /** People who left or were removed, each with the commit that ended their membership. */
  went: ImmutableMap<Departure>;
  /** Present and former mutes of members. The entry `MAP_KEY_FOR_MUTE_OF_ALL_GROUP_MEMBERS` is for muting all members except the owner. */
  mutes: ImmutableMap<Mute>;
  /** Former owners, each with the time at which another member became the owner. Until that time, muting all members did not mute them. */
  owned: ImmutableMap<number>;
  /** For each member, the person who added them. Those who were in the group from its first commit on are missing here. */
  added: ImmutableMap<Did>;
  /** Earlier changes that took away membership or rights. There is one entry for each sender and kind of change. */
  lastWords: ImmutableMap<PastRevocations>;
};

/** When a mute began and when it ends. An `until` of 0 means without an end. */
export type Mute = { from: number; until: Time };
const MAP_KEY_FOR_MUTE_OF_ALL_GROUP_MEMBERS = 'everybody';
const EMPTY_MAP: ImmutableMap<never> = toImmutableMap();

export const emptyLog: LoggedGroup = {
  seq: 0,
  numbers: EMPTY_MAP,
  went: EMPTY_MAP,
  mutes: EMPTY_MAP,
  owned: EMPTY_MAP,
  added: EMPTY_MAP,
  lastWords: EMPTY_MAP,
};

/**
 * The next commit to apply. If its signature is invalid, `change` and `number` are missing, and the commit changes nothing but counts as
 * read.
 */
export type NextCommit = { seq: number; by: Actor; at: Time; change?: GroupChange; number?: number };

/** The result of a commit. `more` has notices about further people who left or came back because of it. */
export type Judgement = (Reduced & { more?: readonly string[] }) | 'repeat' | 'refused';

export function applyCommit(
  groupId: GroupId,
  log: LoggedGroup,
  next: NextCommit,
): { log: LoggedGroup; verdict: Judgement } {
  const { seq, by, at, change, number = 0 } = next;
  const sender = normalizeDid(by.did);
  if (!change || !isNewCommit(log, change, sender, number)) return { log: { ...log, seq }, verdict: 'refused' };
  const numbers = withEntries(log.numbers, [[sender, Math.max(number, getEntry(log.numbers, sender) ?? 0)]]);
  const founds = !log.record && seq === 1;
  const before = log.record && withRemovalsUndone({ ...log, record: log.record }, change, sender);
  const verdict = founds
    ? (foundGroup(groupId, change, by, at) ?? 'refused')
    : before
      ? reduceGroup(before.record, change, by, at)
      : 'refused';
  const hadNoEffect = typeof verdict === 'string';
  const voided = hadNoEffect ? [] : (before?.voided ?? []);
  const lastWords = rememberRevocation(log, change, { by: sender, number, isVain: hadNoEffect, voided });
  if (hadNoEffect) return { log: { ...log, seq, numbers, lastWords }, verdict };

  const present =
    change.kind === 'kick' && change.known
      ? withoutMembersAddedBy(verdict.record, log.added, normalizeDid(change.did), change.known)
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
      went: departuresAfter(log, record, moved, gone),
      added: old
        ? withEntries(log.added, [...noteAll(moved.left, undefined), ...noteAll(moved.came, sender)])
        : log.added,
      mutes: mutesAfter(log, record, moved, at),
      owned: old && old.createdBy !== record.createdBy ? withEntries(log.owned, [[old.createdBy, at]]) : log.owned,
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

/** The people who joined by a change, and those who left. */
type MembershipChanges = { came: readonly Did[]; left: readonly Did[] };

function missingIn(some: readonly Did[] = [], all: readonly Did[] = []): readonly Did[] {
  // The lists of members before and after a change usually differ in one place only, so skip their equal beginning and end.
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

/** Notices in the chat about people who joined or left because of a change that did not name them. */
const rowsOfOthers = (id: GroupId, { did, name = '' }: Actor, { came, left }: MembershipChanges): readonly string[] => [
  ...(came.length ? [addPayload(id, came, [], did, name)] : []),
  ...left.map((one) => kickPayload(id, one, '', did, name)),
];

function departuresAfter(
  { record: before, went }: LoggedGroup,
  { isClosed }: Group,
  { came, left }: MembershipChanges,
  now: Departure,
) {
  if (isClosed) return before?.isClosed ? went : withEntries(went, noteAll(before?.members ?? [], now));
  const back = came.filter((did) => getEntry(went, did));
  return withEntries(went, [...noteAll(back, undefined), ...noteAll(left, now)]);
}

/**
 * A message that arrives within this time after its writer was muted is still accepted, because it may have been sent
 * before.
 */
const DELAY_BEFORE_MUTE_APPLIES_TO_MESSAGES_MS = 15_000;

/** Whether this person was muted at the time `at`, when the gateway accepted their message. */
export function wasMuted({ record, mutes, owned }: LoggedGroup, did: Did, at: number): boolean {
  const covers = (mute: Mute | undefined) =>
    mute !== undefined &&
    at > mute.from + DELAY_BEFORE_MUTE_APPLIES_TO_MESSAGES_MS &&
    (mute.until === 0 || at < mute.until);
  const isOwner =
    did === record?.createdBy || at <= (getEntry(owned, did) ?? 0) + DELAY_BEFORE_MUTE_APPLIES_TO_MESSAGES_MS;
  return covers(getEntry(mutes, did)) || (!isOwner && covers(getEntry(mutes, MAP_KEY_FOR_MUTE_OF_ALL_GROUP_MEMBERS)));
}

const untilOf = (record: Group | undefined, did: Did): number | undefined =>
  did === MAP_KEY_FOR_MUTE_OF_ALL_GROUP_MEMBERS ? (record?.muteAll ? 0 : undefined) : record?.mutedMembers?.[did];

const lasts = (until: Time, at: number) => until === 0 || until > at;

/** If members were muted when they left and come back now, they stay muted until their mute ends. */
function withFormerMutes({ mutes }: LoggedGroup, after: Group, { came }: MembershipChanges, at: number): Group {
  const ends = came.flatMap((did): [Did, Time][] => {
    const mute = getEntry(mutes, did);
    return mute && lasts(mute.until, at) ? [[did, mute.until]] : [];
  });
  return ends.length ? { ...after, mutedMembers: { ...after.mutedMembers, ...Object.fromEntries(ends) } } : after;
}

/**
 * Updates when each mute began and when it ends, after a change of the group has muted or unmuted members. Mutes of
 * people who have left are kept, because they continue if the person comes back.
 */
function mutesAfter(
  { record: before, mutes }: LoggedGroup,
  after: Group,
  { came }: MembershipChanges,
  at: number,
): ImmutableMap<Mute> {
  if (before?.mutedMembers === after.mutedMembers && before?.muteAll === after.muteAll) return mutes;
  const next = new Map<Did, Mute>();
  const isIn = (did: Did) => did === MAP_KEY_FOR_MUTE_OF_ALL_GROUP_MEMBERS || after.members.includes(did);
  const dids = [
    MAP_KEY_FOR_MUTE_OF_ALL_GROUP_MEMBERS,
    ...Object.keys(before?.mutedMembers ?? {}),
    ...Object.keys(after.mutedMembers ?? {}),
  ];
  for (const did of new Set(dids)) {
    const [old, until] = [untilOf(before, did), untilOf(after, did)];
    // The group's record still contains mutes that have expired. If a member with an expired mute is muted again, that is a new mute.
    const isNew = old === undefined || (old > 0 && old <= at);
    if (old === until || !isIn(did) || (isNew && until === undefined)) continue;
    // If a muted member left and came back, their mute began when they were first muted, and not when they came back.
    const goesOn = came.includes(did) || !isNew;
    const from = (goesOn ? getEntry(mutes, did)?.from : undefined) ?? at;
    next.set(did, { from, until: until ?? at });
  }
  return withEntries(mutes, next);
}
