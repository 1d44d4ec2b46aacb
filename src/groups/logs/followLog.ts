/**
 * Changes the stored group in three cases: the gateway sends a commit, the group's log was read to its end, or the gateway has another log
 * than before.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { emptyLog, type LoggedGroup } from '../../protocol/groups/applyCommit';
import type { Group } from '../../protocol/groups/bans';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { getEntry } from '../../protocol/groups/immutableMap';
import { type Actor, reduceGroup, type Verdict } from '../../protocol/groups/reduceGroup';
import { withKnownMembers } from '../../protocol/groups/revocations';
import { type GroupEntry, hasLeft, isIn, loggedRecord, type OwnChange, wasRemoved, withEpoch } from './groupEntry';
import { olderDepartures, type ReadChange, sortMissing, withoutVoided, withRead } from './missing';
import { goneEntry, hasWithdrawn, withLeave } from './standing';

/** Whether the user is not in the group although nobody removed them: they have left, or have never been a member. */
const isOutside = (record: Group, log: LoggedGroup, me: Did) =>
  !record.isClosed && !record.members.includes(me) && !wasRemoved(record, log, me);

/**
 * Begins to read the group's log anew, because the gateway has another log than before, perhaps restored from an older copy, or because the
 * app's rules for reading logs have changed. All commits that were read count as missing until they are found in the new log.
 */
export function restartLog(entry: GroupEntry, now: number): GroupEntry {
  const { log, read, missing, standIn, split } = entry;
  const shown = entry.isWhole ? (loggedRecord(entry) ?? standIn) : standIn;
  const older = olderDepartures(log, [...missing, ...read], shown?.members ?? []);
  return {
    ...entry,
    log: emptyLog,
    digits: 0,
    top: undefined,
    isWhole: false,
    standIn: shown,
    epoch: entry.epoch + 1,
    read: [],
    missing: [...missing, ...[...read, ...older].sort((a, b) => a.seq - b.seq)],
    split: { at: now, missing: 0, strange: 0, lost: 0, ...split, seq: log.seq },
    numbersBefore: entry.numbersBefore ?? log.numbers,
  };
}

export type TakenCommit = {
  by: Actor;
  at: number;
  log: LoggedGroup;
  verdict: Verdict;
  top: string;
  id?: string;
  number?: number;
  change?: GroupChange;
  payload?: string;
  isVoid: boolean;
};

/** Remembers a commit that was read. If the gateway had lost this commit, it is removed from the missing ones. */
function withChange(entry: GroupEntry, commit: TakenCommit): GroupEntry {
  const { by, at, log, verdict, id, number = 0, change, payload, isVoid } = commit;
  if (!id || !change) return entry;
  const { seq } = log;
  // Commits without an effect are not stored, because a member could fill the disks of all others with them.
  const isVain = verdict === 'repeat' || isVoid;
  const did = normalizeDid(by.did);
  const isSame = (one: ReadChange) => one.id === id && one.by === did;
  const old = entry.missing.find(isSame);
  let missing = old ? entry.missing.filter((one) => one !== old) : entry.missing;
  // If this commit adds a person again, the lost commit by which they had left does not have to be restored.
  if (!old && change.kind === 'add' && missing.length && loggedRecord(entry)?.members.includes(did))
    missing = missing.filter((one) => one.change.kind !== 'leave' || !change.dids.includes(one.by));
  const { split, isWhole, standIn, numbersBefore } = entry;
  // The gateway has accepted this commit a second time. So it had lost the commit, and a member has handed it in again.
  const isAgain = old?.digits !== undefined && old.at !== at;
  const isNew = !old && verdict !== 'repeat' && number > ((numbersBefore && getEntry(numbersBefore, did)) ?? 0);
  const isStrange = isNew && split !== undefined && seq <= split.seq;
  // While the group's log is read again, the screens show the group as it was before. If this commit is new, apply it to the shown group as
  // well.
  const isShown = isNew && !isWhole && standIn && !standIn.isProvisional;
  const shown = isShown ? reduceGroup(standIn, change, by, at) : 'repeat';
  const made = withKnownMembers(change, entry.log);
  const next = { id, by: did, byName: by.name, at, seq, number, change: made, digits: payload?.length };
  return {
    ...entry,
    split:
      !split || isWhole
        ? split
        : {
            ...split,
            missing: split.missing + Number(isAgain),
            strange: split.strange + Number(isStrange),
          },
    standIn: typeof shown === 'string' ? standIn : shown.record,
    missing,
    read: isVain ? entry.read : withRead(withoutVoided(entry.read, entry.log, change, did), next),
  };
}

function broughtBy({ change, by, at }: TakenCommit, me: Did): Pick<GroupEntry, 'broughtBy' | 'broughtAt'> {
  if ((change?.kind !== 'add' && change?.kind !== 'create') || !change.dids.includes(me)) return {};
  const isByLink = change.kind === 'add' && change.byLink;
  return { broughtBy: isByLink ? undefined : normalizeDid(by.did), broughtAt: at };
}

/**
 * If the gateway had lost this commit, and the user has added people by it, returns the change, so that these people are invited again.
 * Their first invitations were lost as well, or their apps dropped the invitations because the commit was missing.
 */
function lostInvitation({ missing }: GroupEntry, { id, at }: TakenCommit, me: Did): OwnChange | undefined {
  const lost = missing.find((one) => one.id === id && one.by === me && one.at !== at);
  if (lost?.change.kind !== 'add' && lost?.change.kind !== 'create') return undefined;
  return { id: lost.id, change: lost.change, byName: lost.byName ?? '', at: lost.at };
}

/** Whether the user was added to the group again after they had last left it, as far as this device knows. */
const isBack = ({ log: before, leftWith = 0 }: GroupEntry, { went, numbers }: LoggedGroup, me: Did): boolean =>
  getEntry(before.went, me) !== undefined && !getEntry(went, me) && (getEntry(numbers, me) ?? 0) >= leftWith;

/** Updates the stored group after `applyCommit` has added a commit to its log. */
export function withCommit(entry: GroupEntry, commit: TakenCommit, me: Did): { entry: GroupEntry; own?: OwnChange } {
  const { log, verdict, top, id } = commit;
  const own = entry.due.find((one) => one.id === id);
  const untold = own ?? lostInvitation(entry, commit, me);
  const next: GroupEntry = {
    ...(verdict === 'refused' ? entry : withChange(entry, commit)),
    log,
    top,
    digits: entry.digits + (commit.payload?.length ?? 0),
    // The listeners that send invitations, for example, are only told of changes with an effect. If another member has made the same change
    // first, that member's app sends the invitations.
    done: untold && typeof verdict !== 'string' ? [...entry.done, { ...untold, seq: log.seq }] : entry.done,
    due: own ? entry.due.filter((one) => one !== own) : entry.due,
    leftWith: isBack(entry, log, me) ? undefined : entry.leftWith,
    ...(typeof verdict !== 'string' && broughtBy(commit, me)),
  };
  const isOut = own?.change.kind === 'leave' || (next.isWhole && !isIn(loggedRecord(next), me));
  if (hasLeft(next) && (isOut || !next.due.length)) return { entry: goneEntry(next, me), own };
  return { entry: withEpoch(entry, next.isWhole ? withoutAsking(withoutVainChanges(next, me), me) : next, me), own };
}

/** Drops the waiting changes of a user who is no longer a member, because the group would refuse them. */
function withoutVainChanges(entry: GroupEntry, me: Did): GroupEntry {
  const record = entry.due.length ? loggedRecord(entry) : undefined;
  return record && !isIn(record, me) ? { ...entry, due: [] } : entry;
}

/** Ends the user's request to join once the group's log names the user as a member. */
const withoutAsking = (entry: GroupEntry, me: Did): GroupEntry =>
  entry.user.is === 'asking' && isIn(loggedRecord(entry), me)
    ? { ...entry, user: { is: 'member' }, leftWith: undefined }
    : entry;

/**
 * Whether the group's log says that the user is not in the group, although nobody removed them: they have left on another device, or
 * nobody has let them in yet.
 */
export function hasLeftElsewhere(entry: GroupEntry, me: Did): boolean {
  const isMembers = entry.isWhole && entry.user.is !== 'asking' && !hasWithdrawn(entry);
  const record = isMembers && !entry.missing.length && entry.log.record;
  return record ? isOutside(record, entry.log, me) : false;
}

/** Whether the app has nothing to do for this group if the gateway has no new commits of it. */
export const isSettled = (entry: GroupEntry, me: Did): boolean =>
  entry.isWhole && entry.log.record !== undefined && !entry.missing.length && !hasLeftElsewhere(entry, me);

/** Updates which commits the gateway's log still lacks, and counts those that the gateway would not accept any more. */
export function withSorted(entry: GroupEntry, me: Did): { entry: GroupEntry; next?: ReadChange } {
  if (!entry.missing.length) return { entry };
  const { missing, next, lost } = sortMissing(entry.log, entry.missing, me);
  const { split } = entry;
  return { entry: { ...entry, missing, split: split && { ...split, lost: split.lost + lost } }, next };
}

/** Called when a group's log was read to its end. Returns what this device now stores about the group. */
export function completeEntry(entry: GroupEntry, me: Did, now: number): GroupEntry {
  const { log, isWhole, standIn } = entry;
  const { entry: sorted, next: handedIn } = withSorted(entry, me);
  const { split } = sorted;
  const found = split && !isWhole ? { ...split, missing: split.missing + entry.missing.length } : split;
  const next = withoutVainChanges(
    {
      ...sorted,
      isWhole: true,
      numbersBefore: undefined,
      // The user is told that the gateway has another log than before, but only if commits were missing or new in it. A different order is
      // not reported.
      split: found?.missing || found?.strange ? found : undefined,
      // If the gateway has no log of this group, no member has let the user in yet, or the gateway has lost everything. The group is then
      // shown without members, and nothing can be sent to it until its log is back.
      standIn: log.record || !standIn ? undefined : { ...standIn, members: [], isProvisional: true },
    },
    me,
  );
  const record = loggedRecord(next);
  const isInside = isIn(record, me);
  if (hasLeft(next)) {
    // The gateway has no log of this group, and this device has no other change to send than that the user leaves. So the group does not
    // exist, or the user is not in it.
    const isNowhere = !record && !next.missing.length && next.due.every(({ change }) => change.kind === 'leave');
    return isNowhere || !next.due.length || (record && !isInside) ? goneEntry(next, me) : next;
  }
  if (next.user.is === 'withdrawn') return isInside ? withEpoch(entry, next, me) : goneEntry(next, me);
  if (!record || handedIn || next.due.length || next.user.is === 'asking')
    return withEpoch(entry, withoutAsking(next, me), me);
  const leftBefore = next.leftWith !== undefined;
  // The user had left the group, but the gateway has lost that commit. So the user leaves again.
  if (isInside && leftBefore) return withLeave(next, now);
  if (leftBefore || isOutside(record, log, me)) return goneEntry(next, me);
  return withEpoch(entry, next, me);
}
