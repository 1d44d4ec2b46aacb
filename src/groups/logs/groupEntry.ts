/**
 * What this device keeps of one group: the log as far as it was read, the user's own changes that are not in it yet, and what was
 * told beside it. Pure functions; each answers with the next entry. An entry is in one of these states:
 *
 * | state          | isWhole | shown is             | what else stands in it                                            |
 * | -------------- | ------- | -------------------- | ----------------------------------------------------------------- |
 * | begun          | no      | `standIn`, as told   | `isHidden` while only somebody spoke of it                        |
 * | founded        | yes     | `due` alone          | no log yet                                                        |
 * | read           | yes     | log + `due`          | `read`: what the log said; `done`: own changes not yet told       |
 * | read anew      | no      | `standIn`, as before | `missing`: all that was read, until the log shows it again        |
 * | log lacks some | yes     | log + `missing`      | `split` says so; the next of `missing` goes ahead of any `due`    |
 * | log is lost    | yes     | `standIn`, nobody in | `missing` begins with the founding                                |
 * | leaving        | any     | nothing              | `goneAt` without an end, until `due` with the leave is in the log |
 * | left           | no      | nothing              | `goneAt` and `epoch` alone                                        |
 * | withdrawn      | any     | nothing              | `isWithdrawn`: the user had asked. The log says who lets them in  |
 * | let in again   | as begun, then read | | `leftAt`: the former `goneAt`; `isBack` once a later commit names the user |
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import { readLine } from '../../foundation/readers';
import type {
  Did,
  GroupId,
  GroupRecord,
  GroupSplit,
  GroupTimer,
  InviteLink,
  MessageId,
} from '../../foundation/records';
import { emptyLog, type LoggedGroup } from '../../protocol/groups/applyCommit';
import { type Group, isBanned, toRecord } from '../../protocol/groups/bans';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { hashOfToken } from '../../protocol/groups/groupId';
import { GROUP_NAME_LENGTH } from '../../protocol/groups/groupPayloads';
import { withKnown } from '../../protocol/groups/lastWord';
import { noteOf } from '../../protocol/groups/notes';
import { GROUP_PROTOCOL_VERSION } from '../../protocol/groups/protocolVersion';
import { type Actor, foundGroup, reduceGroup, type Verdict } from '../../protocol/groups/reduceGroup';
import { olderDepartures, type ReadChange, sortMissing, wentBy, withMissing, withoutVoided, withRead } from './missing';

export type OwnChange = { id: string; change: GroupChange; byName: string; at: number; rowId?: MessageId };
export type CommittedChange = OwnChange & { seq: number };

export type GroupEntry = {
  id: GroupId;
  log: LoggedGroup;
  /** Recognises the last commit that was read: another one in its place means that the gateway has an older log. */
  top?: string;
  /** The log was read to its end. Until then the group is shown as it was, or as somebody told it. */
  isWhole: boolean;
  standIn?: Group;
  due: readonly OwnChange[];
  /** Own changes that are in the log, until everybody was told who has to know. */
  done: readonly CommittedChange[];
  /** What the log said, and what of it the gateway's log lacks now. */
  read: readonly ReadChange[];
  missing: readonly ReadChange[];
  split?: GroupSplit;
  /** While the log is read anew: the highest number of each sender before. Not every change that was read then is kept. */
  numbersBefore?: LoggedGroup['numbers'];
  /** Rises whenever somebody drops out of what this device shows, and never falls: the own key must be as new. */
  epoch: number;
  /** Their tokens open the group when the log has their hash. */
  links: readonly InviteLink[];
  standing?: GroupRecord['standing'];
  /** It outlives the chat, which may be deleted, and is no part of the log. */
  timer?: GroupTimer;
  /** Somebody spoke of it, and whether they belong to it is not known yet. */
  isHidden?: true;
  /** Who brought the user in, and when. Nobody, where they came by a link. */
  broughtBy?: Did;
  broughtAt?: number;
  /** The user has left: nothing up to this commit brings the group back. */
  goneAt?: number;
  /** The same from an earlier time, now that somebody lets them in again, and whether the log says so. */
  leftAt: number;
  isBack?: true;
  /**
   * The user has asked to be let in and thought better of it, on whichever device. Some member may yet read the request: until the user
   * asks again, or somebody brings them in, they leave at once.
   */
  isWithdrawn?: true;
};

/** While the own leave is not in the log yet. */
const UNTIL_IT_IS_COMMITTED = Number.MAX_SAFE_INTEGER;
const MOST_LINKS = 20;

export const newEntry = (id: GroupId, more: Partial<GroupEntry> = {}): GroupEntry => ({
  id: normalizeDid(id),
  log: emptyLog,
  isWhole: false,
  due: [],
  done: [],
  read: [],
  missing: [],
  epoch: 1,
  links: [],
  leftAt: 0,
  ...more,
});

export const isIn = (record: Group | undefined, did: Did): boolean =>
  record !== undefined && !record.isClosed && record.members.includes(did);

/** Its log still matters here. */
export const isActive = ({ goneAt, due }: GroupEntry): boolean => goneAt === undefined || due.length > 0;

/** Removed, or let in by somebody who was removed at that moment. The latter may come back by another link. */
const isPutOut = (record: Group, { went }: LoggedGroup, me: Did) =>
  isBanned(record.bannedDids, me) || (!record.members.includes(me) && noteOf(went, me)?.by !== undefined);

const isOutside = (record: Group, log: LoggedGroup, me: Did) =>
  !record.isClosed && !record.members.includes(me) && !isPutOut(record, log, me);

/** As everybody made it, without what is still due here. While the log is read anew, as it was before. */
export function loggedRecord({ log, isWhole, standIn, missing }: GroupEntry): Group | undefined {
  if (isWhole) return withMissing(log, missing);
  return standIn && !standIn.isProvisional ? standIn : log.record;
}

/** When the gateway took the change that put them out, if they have not come back. */
export const wentAt = ({ log, missing }: GroupEntry, did: Did): number | undefined =>
  noteOf(log.went, did)?.at ?? missing.findLast((one) => wentBy(one) === did)?.at;

/** How often they have left since then. */
export const leavesSince = ({ read }: Pick<GroupEntry, 'read'>, did: Did, since: number): number =>
  read.filter(({ by, change, at }) => change.kind === 'leave' && by === did && at > since).length;

/** With the own changes that are still due, also where the user has left. */
export function viewOf(entry: GroupEntry, me: Did): Group | undefined {
  const { id, isWhole, standIn, due } = entry;
  let record = isWhole ? (loggedRecord(entry) ?? standIn) : standIn;
  for (const { change, byName, at } of due) {
    const by = { did: me, name: byName };
    const next = record ? reduceGroup(record, change, by, at) : foundGroup(id, change, by, at);
    if (next && typeof next !== 'string') record = next.record;
  }
  return record;
}

export const withoutUntold = (entry: GroupEntry, id: string): GroupEntry => ({
  ...entry,
  done: entry.done.filter((own) => own.id !== id),
});

/** As everybody in this app sees the group; nothing once the user has left. */
export function shownRecord(entry: GroupEntry, me: Did): GroupRecord | undefined {
  const record = entry.goneAt === undefined && !entry.isHidden ? viewOf(entry, me) : undefined;
  if (!record) return undefined;
  const { epoch, standing, links, log, isWhole, timer } = entry;
  const inviteLink = links.find(({ token }) => hashOfToken(token) === record.link?.hash);
  const members = isPutOut(record, log, me) ? [] : record.members;
  const split = isWhole && entry.split ? { ...entry.split, held: entry.missing.length } : undefined;
  const waiting = entry.due.length ? entry.due.flatMap(({ rowId }) => rowId ?? []) : undefined;
  const told = { standing, timer, inviteLink, split, waiting };
  const name = readLine(record.name, GROUP_NAME_LENGTH) ?? '';
  return { ...toRecord(record), ...told, name, members, epoch, lastCommitSeq: log.seq || undefined };
}

/** Whoever drops out knows the present key. */
function withEpoch(before: GroupEntry, after: GroupEntry, me: Did): GroupEntry {
  const next = viewOf(after, me);
  const members = new Set(next?.members);
  const someoneLeft = next && viewOf(before, me)?.members.some((did) => !members.has(did));
  return someoneLeft ? { ...after, epoch: Math.max(before.epoch, after.epoch) + 1 } : after;
}

/** Only the end of the log tells whether the user belongs to the group, and whoever leaves before need not wait for that. */
function viewOfLeaving(entry: GroupEntry, me: Did): Group {
  const record = viewOf(entry, me) ?? provisional(entry.id, {});
  return record.members.includes(me) ? record : { ...record, members: [...record.members, me] };
}

export function withOwnChange(
  entry: GroupEntry,
  own: Omit<OwnChange, 'id'>,
  me: Did,
): { entry: GroupEntry; verdict: Verdict } {
  const isUnread = !entry.isWhole && entry.standing !== 'asked';
  const view = own.change.kind === 'leave' && isUnread ? viewOfLeaving : viewOf;
  const record = entry.goneAt === undefined ? view(entry, me) : undefined;
  const by: Actor = { did: me, name: own.byName };
  const verdict = record
    ? reduceGroup(record, own.change, by, own.at)
    : (foundGroup(entry.id, own.change, by, own.at) ?? 'refused');
  if (typeof verdict === 'string') return { entry, verdict };
  const next = { ...entry, due: [...entry.due, { ...own, id: randomHex(8) }] };
  return { entry: withEpoch(entry, next, me), verdict };
}

/** What is known of a group before its log was read. */
const provisional = (id: GroupId, known: Partial<GroupRecord>): Group => ({
  id: normalizeDid(id),
  name: known.name ?? '',
  members: known.members ?? [],
  createdBy: known.createdBy ?? '',
  createdAt: known.createdAt ?? 0,
  bannedDids: [],
  protocolVersion: GROUP_PROTOCOL_VERSION,
  epoch: 1,
  muteAll: false,
  avatarRef: known.avatarRef,
  admins: known.admins,
  link: known.link,
  isProvisional: true,
});

/**
 * A group that somebody speaks of. Where the user has left it, an invitation from before changes nothing, and whatever else comes
 * only has the log read once more.
 */
export function beginEntry(
  entry: GroupEntry | undefined,
  id: GroupId,
  known?: Partial<GroupRecord>,
  isHidden?: true,
): GroupEntry {
  const { goneAt, epoch = 0, leftAt = 0, isWithdrawn } = entry ?? {};
  // Another link may name others whom to ask.
  if (entry?.standing === 'asked' && known?.standing === 'asked') return { ...entry, standIn: provisional(id, known) };
  const isOver = goneAt !== undefined && !entry?.due.length && (known?.lastCommitSeq ?? Infinity) > goneAt;
  const asks = known?.standing === 'asked';
  // Only somebody who was put out asks to be let into a group that they have read.
  const wasIn = asks && !isWithdrawn && entry?.log.record !== undefined;
  if (entry && !isOver && !wasIn && !(isWithdrawn && asks)) return entry;
  return newEntry(id, {
    epoch: epoch + 1,
    leftAt: isOver ? goneAt : wasIn ? entry.log.seq : leftAt,
    standing: known?.standing,
    standIn: known && provisional(id, known),
    isHidden,
  });
}

/** The link by which the user asked to be let in is over, or the group is full. */
export function withoutRequest(entry: GroupEntry, isFull: boolean): GroupEntry {
  const { standing, standIn } = entry;
  if (standing !== 'asked' || !standIn?.link) return entry;
  if (isFull) return { ...entry, standIn: { ...standIn, isFull } };
  return { ...entry, standIn: { ...standIn, link: { ...standIn.link, expiresAt: 1 } } };
}

const goneEntry = ({ id, epoch, isWithdrawn }: GroupEntry, goneAt: number) =>
  newEntry(id, isWithdrawn ? { epoch, leftAt: goneAt, isHidden: true, isWithdrawn } : { epoch, goneAt });

/** Nobody has let the user in yet, as far as this device knows. They may have asked on another one. */
export const isAwaited = (entry: GroupEntry): boolean =>
  entry.goneAt === undefined &&
  !entry.isHidden &&
  (entry.standing === 'asked' || (entry.isWhole && !entry.due.length && !entry.missing.length && !entry.log.record));

/** The user no longer wants to be let in. Where somebody else has brought them in since, they stay. */
export function withdrawnEntry(id: GroupId, entry = newEntry(id)): GroupEntry {
  if (entry.isWithdrawn || entry.broughtBy || entry.due.length) return entry;
  const next: GroupEntry = { ...entry, isWithdrawn: true, isHidden: true, standing: undefined };
  return entry.log.record ? next : goneEntry(next, entry.goneAt ?? entry.leftAt);
}

/** Somebody has read a request that no longer holds. */
export const isUnwanted = (entry: GroupEntry | undefined, me: Did): boolean =>
  entry?.isWithdrawn !== undefined &&
  entry.goneAt === undefined &&
  entry.isWhole &&
  !entry.broughtBy &&
  isIn(loggedRecord(entry), me);

/** Out again, and nothing is shown until the log says so. */
export const withLeave = (entry: GroupEntry, now: number): GroupEntry => ({
  ...entry,
  due: [{ id: randomHex(8), change: { kind: 'leave' }, byName: '', at: now }],
  goneAt: UNTIL_IT_IS_COMMITTED,
});

/** What is due, such as the leave itself, still goes out. Nothing is left of a group that never was. */
export function forgetEntry(entry: GroupEntry): GroupEntry | undefined {
  const { log, leftAt, isHidden } = entry;
  if (entry.goneAt !== undefined || entry.isWithdrawn) return entry;
  if (entry.due.length && !isHidden) return { ...entry, goneAt: UNTIL_IT_IS_COMMITTED };
  // What was never shown was not left: who let the user in may still say so.
  const goneAt = isHidden ? leftAt : Math.max(log.seq, leftAt);
  return goneAt ? goneEntry(entry, goneAt) : undefined;
}

/** The gateway has another log than before, be it from an older copy. All that was read has to be found there again. */
export function startAgain(entry: GroupEntry, now: number): GroupEntry {
  const { log, read, missing, standIn, split } = entry;
  const shown = entry.isWhole ? (loggedRecord(entry) ?? standIn) : standIn;
  const older = olderDepartures(log, [...missing, ...read], shown?.members ?? []);
  return {
    ...entry,
    log: emptyLog,
    top: undefined,
    isWhole: false,
    standIn: shown,
    epoch: entry.epoch + 1,
    read: [],
    missing: [...missing, ...[...read, ...older].sort((a, b) => a.seq - b.seq)],
    split: { at: now, missing: 0, strange: 0, lost: 0, ...split, seq: log.seq },
    numbersBefore: entry.numbersBefore ?? log.numbers,
    leftAt: 0,
    isBack: undefined,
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

/** What was read stays in mind, and a change that was missing is back. */
function withChange(entry: GroupEntry, commit: TakenCommit): GroupEntry {
  const { by, at, log, verdict, id, number = 0, change, payload, isVoid } = commit;
  if (!id || !change) return entry;
  const { seq } = log;
  // Members could fill all devices with what changes nothing.
  const isVain = verdict === 'repeat' || isVoid;
  const did = normalizeDid(by.did);
  const isSame = (one: ReadChange) => one.id === id && one.by === did;
  const old = entry.missing.find(isSame);
  let missing = old ? entry.missing.filter((one) => one !== old) : entry.missing;
  // Somebody who belongs to the group lets in again who had left.
  if (!old && change.kind === 'add' && missing.length && loggedRecord(entry)?.members.includes(did))
    missing = missing.filter((one) => one.change.kind !== 'leave' || !change.dids.includes(one.by));
  const { split, isWhole, standIn, numbersBefore } = entry;
  // Taken at another time: it was lost, and somebody has handed it in again.
  const isAgain = old?.digits !== undefined && old.at !== at;
  const isNew = !old && verdict !== 'repeat' && number > ((numbersBefore && noteOf(numbersBefore, did)) ?? 0);
  const isStrange = isNew && split !== undefined && seq <= split.seq;
  // What is shown until the end of a log that is read anew, follows.
  const isShown = isNew && !isWhole && standIn && !standIn.isProvisional;
  const shown = isShown ? reduceGroup(standIn, change, by, at) : 'repeat';
  const made = withKnown(change, entry.log);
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

/** Follows a commit that `applyCommit` took into the log. */
export function withCommit(entry: GroupEntry, commit: TakenCommit, me: Did): { entry: GroupEntry; own?: OwnChange } {
  const { log, verdict, top, id, change } = commit;
  const own = entry.due.find((one) => one.id === id);
  const { seq } = log;
  const isLetIn = change?.kind === 'add' && verdict !== 'refused' && seq > entry.leftAt && change.dids.includes(me);
  const next: GroupEntry = {
    ...(verdict === 'refused' ? entry : withChange(entry, commit)),
    log,
    top,
    // Where somebody else was first, they tell.
    done: own && typeof verdict !== 'string' ? [...entry.done, { ...own, seq }] : entry.done,
    due: own ? entry.due.filter((one) => one !== own) : entry.due,
    isBack: isLetIn || entry.isBack,
    ...(typeof verdict !== 'string' && broughtBy(commit, me)),
  };
  if (next.goneAt !== undefined && (own?.change.kind === 'leave' || (next.isWhole && !isIn(loggedRecord(next), me))))
    return { entry: goneEntry(next, seq), own };
  return { entry: withEpoch(entry, next.isWhole ? withoutAsking(withoutVainChanges(next, me), me) : next, me), own };
}

/** Whoever is out changes nothing any more. */
function withoutVainChanges(entry: GroupEntry, me: Did): GroupEntry {
  const record = entry.due.length ? loggedRecord(entry) : undefined;
  return record && !isIn(record, me) ? { ...entry, due: [] } : entry;
}

/** Whoever asked to be let in, perhaps on a new device and a member all along, waits no longer once the log names them. */
const withoutAsking = (entry: GroupEntry, me: Did): GroupEntry =>
  entry.standing === 'asked' && isIn(loggedRecord(entry), me) ? { ...entry, standing: undefined, isBack: true } : entry;

/** The user is out by the log, though nobody removed them: they have left on another device, or waited to be let in. */
export function hasLeftElsewhere(entry: GroupEntry, me: Did): boolean {
  const isMembers = entry.isWhole && entry.standing !== 'asked' && !entry.isWithdrawn;
  const record = isMembers && !entry.missing.length && entry.log.record;
  return record ? isOutside(record, entry.log, me) : false;
}

/** Reading the end of the log once more would change nothing. */
export const isSettled = (entry: GroupEntry, me: Did): boolean =>
  entry.isWhole && entry.log.record !== undefined && !entry.missing.length && !hasLeftElsewhere(entry, me);

/** What is still missing after the last commits, and how much of it cannot come back. */
export function withSorted(entry: GroupEntry, me: Did): { entry: GroupEntry; next?: ReadChange } {
  if (!entry.missing.length) return { entry };
  const { missing, next, lost } = sortMissing(entry.log, entry.missing, me);
  const { split } = entry;
  return { entry: { ...entry, missing, split: split && { ...split, lost: split.lost + lost } }, next };
}

/** The log was read to its end. */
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
      // Nothing but the order has changed.
      split: found?.missing || found?.strange ? found : undefined,
      // Nobody has let the user in, or the gateway has lost the whole log: nobody can be written to before it is back.
      standIn: log.record || !standIn ? undefined : { ...standIn, members: [], isProvisional: true },
    },
    me,
  );
  const record = loggedRecord(next);
  const isInside = isIn(record, me);
  if (next.goneAt !== undefined) {
    // There is no such group, or none that the user is in.
    const isNowhere = !record && !next.missing.length && next.due.every(({ change }) => change.kind === 'leave');
    return isNowhere || (record && !isInside) ? goneEntry(next, log.seq) : next;
  }
  if (next.isWithdrawn) return isInside ? withEpoch(entry, next, me) : goneEntry(next, Math.max(log.seq, next.leftAt));
  if (!record || handedIn || next.due.length || next.standing === 'asked')
    return withEpoch(entry, withoutAsking(next, me), me);
  const hasLeft = next.leftAt > 0 && !next.isBack;
  // The gateway has lost the leave.
  if (isInside && hasLeft) return withLeave(next, now);
  if (hasLeft || isOutside(record, log, me)) return goneEntry(next, log.seq);
  return withEpoch(entry, next, me);
}

/** Before an own change leaves for the first time. Whatever the gateway files before it meanwhile, it says the same when it comes again. */
export const withSaid = (entry: GroupEntry, id: string): GroupEntry => ({
  ...entry,
  due: entry.due.map((own) =>
    own.id === id ? { ...own, change: withKnown(own.change, { record: loggedRecord(entry) }) } : own,
  ),
});

/** What has to be committed next: first what the log lacks. */
export const nextToCommit = (entry: GroupEntry, me: Did): ReadChange | OwnChange | undefined =>
  (entry.isWhole && sortMissing(entry.log, entry.missing, me).next) || entry.due[0];

/** A link with its token. Whichever of them the log names is shown, and no other pushes it out. */
export function withLink(entry: GroupEntry, link: InviteLink): GroupEntry {
  const { links } = entry;
  if (links.some(({ token }) => token === link.token)) return entry;
  const named = entry.log.record?.link?.hash;
  const surplus = links.length < MOST_LINKS ? -1 : links.findIndex(({ token }) => hashOfToken(token) !== named);
  return { ...entry, links: [...links.filter((_, i) => i !== surplus), link] };
}

/** The later choice holds, but for one that was made on a clock that ran ahead. */
export function withTimer(entry: GroupEntry, timer: GroupTimer, now: number): GroupEntry {
  const old = entry.timer;
  return old && Math.min(old.setAt, now) >= timer.setAt ? entry : { ...entry, timer };
}
