/**
 * What this device stores about one group: the log as far as it was read, the user's own changes that the log does not contain yet (`due`),
 * and what members sent outside the log. All functions are pure and return the next entry.
 *
 * The screens show the group as its log defines it, with the commits that the gateway has lost (`missing`) and the user's own changes
 * (`due`). Until the log was read to its end, they show what was known about the group before (`standIn`), with the user's own changes.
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
import { MAX_GROUP_NAME_LENGTH } from '../../protocol/groups/groupPayloads';
import { GROUP_PROTOCOL_VERSION } from '../../protocol/groups/groupProtocol';
import { getEntry } from '../../protocol/groups/immutableMap';
import { type Actor, foundGroup, reduceGroup, type Verdict } from '../../protocol/groups/reduceGroup';
import { withKnownMembers } from '../../protocol/groups/revocations';
import { PROTOCOL_VERSION } from '../../protocol/protocolVersion';
import { departedBy, type ReadChange, sortMissing, withMissing } from './missing';

export type OwnChange = { id: string; change: GroupChange; byName: string; at: number; rowId?: MessageId };
export type CommittedChange = OwnChange & { seq: number };

/** The user's relation to a group, as far as this device knows. */
export type Standing =
  /**
   * The user is a member, or was removed from the group. `isUnanswered`: a stranger has added the user, and the user has not written in the
   * group yet. `mayBeLong`: the user wants to load the group's very long log.
   */
  | { is: 'member'; isUnanswered?: true; mayBeLong?: true }
  /** The user has asked to join the group. */
  | { is: 'asking' }
  /**
   * This device has only heard of the group from another person's app. The group stays hidden until its log says whether the user is a
   * member.
   */
  | { is: 'spokenOf'; isUnanswered?: true }
  /**
   * The log of a stranger's group is so long that the user is asked before the rest is loaded. `isRefused`: the user does not want the
   * group, or was not asked, because too many such questions are open.
   */
  | { is: 'undecided'; isRefused?: true }
  /**
   * The user has withdrawn their request to join, on any of their devices. If a member still accepts it, the app leaves the group at once,
   * unless the user has asked again or somebody has added them.
   */
  | { is: 'withdrawn' }
  /** The user has left, but the group's log does not say so yet. */
  | { is: 'leaving'; wasWithdrawn?: true }
  | { is: 'left' };

export type GroupEntry = {
  id: GroupId;
  user: Standing;
  log: LoggedGroup;
  /** The part of the group's log that this device has read has this many hexadecimal digits. */
  digits: number;
  /**
   * Identifies the last commit that was read. If the gateway has another commit with the same number, its log is not the same as before.
   */
  top?: string;
  /** The protocol version that the next commit needs, if this app is too old for it. */
  needs?: number;
  /**
   * Whether the group's log was read to its end. Before that, the screens show `standIn`: the group as it was before, or as another
   * person described it.
   */
  isWhole: boolean;
  standIn?: Group;
  due: readonly OwnChange[];
  /**
   * The user's own changes that are in the group's log, but that were not reported to all listeners yet. One of the listeners sends the
   * invitations.
   */
  done: readonly CommittedChange[];
  /**
   * `read`: commits that are in the gateway's log. `missing`: commits that this device has read, but that the gateway's present log
   * lacks.
   */
  read: readonly ReadChange[];
  missing: readonly ReadChange[];
  split?: GroupSplit;
  /**
   * Only set while the group's log is read again: the highest number that each member's commits had before. It tells which commits are
   * new, because this device does not remember all old ones.
   */
  numbersBefore?: LoggedGroup['numbers'];
  /**
   * This number rises whenever a member leaves or is removed, and never falls. Each key of the group has such a number, too. The user's
   * messages must be encrypted with a key whose number is at least this one.
   */
  epoch: number;
  /** Invite links with their tokens. A link is valid if the group's log contains its hash. */
  links: readonly InviteLink[];
  /**
   * The timer for disappearing messages. Members send it to each other, because the group's log does not contain it. It is kept here when
   * the chat is deleted.
   */
  timer?: GroupTimer;
  /** Who added the user. Undefined if the user joined by a link. */
  broughtBy?: Did;
  broughtAt?: number;
  /**
   * Only set while the user is out of the group: the number of the user's last own commit, usually the one by which they left. Each member
   * numbers their own commits. If the group's log only has lower numbers of the user, the gateway was restored from an older copy and has
   * lost that commit. The commit's position in the log (`seq`) cannot show this, because a restored gateway gives the same position to
   * another commit.
   */
  leftWith?: number;
};

const MAX_STORED_INVITE_LINKS_PER_GROUP = 20;

export const newEntry = (id: GroupId, more: Partial<GroupEntry> = {}): GroupEntry => ({
  id: normalizeDid(id),
  user: { is: 'member' },
  log: emptyLog,
  digits: 0,
  isWhole: false,
  due: [],
  done: [],
  read: [],
  missing: [],
  epoch: 1,
  links: [],
  ...more,
});

export const isIn = (record: Group | undefined, did: Did): boolean =>
  record !== undefined && !record.isClosed && record.members.includes(did);

/** Whether the user has left the group, even if the group's log does not say so yet. */
export const hasLeft = ({ user }: GroupEntry): boolean => user.is === 'left' || user.is === 'leaving';

/** Whether the group's log continues with a change that this app is too old to read. Until the app is updated, the group stays as it is. */
export const needsUpdate = ({ needs = 0 }: GroupEntry): boolean => needs > PROTOCOL_VERSION;

/**
 * Whether this device still follows the group's log. False once the log says that the user has left the group, or if the log is very long
 * and the user has not agreed to load it.
 */
export const isActive = (entry: GroupEntry): boolean =>
  entry.user.is !== 'undecided' && (!hasLeft(entry) || entry.due.length > 0);

/** Whether this device reads the group's log without showing the group to the user. */
export const isHidden = ({ user }: GroupEntry): boolean => user.is === 'spokenOf' || user.is === 'withdrawn';

/** Whether a stranger has added the user to the group and the user has not written there yet. */
export const isUnanswered = ({ user }: GroupEntry): boolean => 'isUnanswered' in user && user.isUnanswered === true;

/**
 * Whether somebody has removed the user, or removed the member who had let the user in. In the second case, the user can join again by
 * another link.
 */
export const wasRemoved = (record: Group, { went }: LoggedGroup, me: Did) =>
  isBanned(record.bannedDids, me) || (!record.members.includes(me) && getEntry(went, me)?.by !== undefined);

/**
 * The group as its log defines it, without changes of the user that the gateway has not accepted yet. While the log is read again, returns
 * the group as it was before.
 */
export function loggedRecord({ log, isWhole, standIn, missing }: GroupEntry): Group | undefined {
  if (isWhole) return withMissing(log, missing);
  return standIn && !standIn.isProvisional ? standIn : log.record;
}

/** When the gateway accepted the commit by which this person left or was removed. Undefined if the person came back. */
export const departedAt = ({ log, missing }: GroupEntry, did: Did): number | undefined =>
  getEntry(log.went, did)?.at ?? missing.findLast((one) => departedBy(one) === did)?.at;

/** How many times this person has left the group since the given time. */
export const leavesSince = ({ read }: Pick<GroupEntry, 'read'>, did: Did, since: number): number =>
  read.filter(({ by, change, at }) => change.kind === 'leave' && by === did && at > since).length;

/** The group with the user's waiting changes applied. Also works for a group that the user has left. */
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

/** The group as all screens show it; undefined if they do not show it, for example because the user has left. */
export function shownRecord(entry: GroupEntry, me: Did): GroupRecord | undefined {
  const { user, epoch, links, log, isWhole, timer } = entry;
  if (user.is === 'undecided' && !user.isRefused)
    return {
      ...toRecord(provisional(entry.id, { name: log.record?.name })),
      epoch,
      standing: 'unconfirmed',
      isLong: true,
    };
  const record = user.is === 'member' || user.is === 'asking' ? viewOf(entry, me) : undefined;
  if (!record) return undefined;
  const standing: GroupRecord['standing'] =
    user.is === 'asking' ? 'asked' : isUnanswered(entry) ? 'unconfirmed' : undefined;
  const inviteLink = links.find(({ token }) => hashOfToken(token) === record.link?.hash);
  const members = wasRemoved(record, log, me) ? [] : record.members;
  const split = isWhole && entry.split ? { ...entry.split, held: entry.missing.length } : undefined;
  const waiting = entry.due.length ? entry.due.flatMap(({ rowId }) => rowId ?? []) : undefined;
  const told = { standing, timer, inviteLink, split, waiting, needsUpdate: needsUpdate(entry) || undefined };
  const name = readLine(record.name, MAX_GROUP_NAME_LENGTH) ?? '';
  return { ...toRecord(record), ...told, name, members, epoch, lastCommitSeq: log.seq || undefined };
}

/**
 * If somebody is no longer a member, raises the group's epoch, so that the user's next message gets a new key. Former members know the
 * present key.
 */
export function withEpoch(before: GroupEntry, after: GroupEntry, me: Did): GroupEntry {
  const next = viewOf(after, me);
  const members = new Set(next?.members);
  const someoneLeft = next && viewOf(before, me)?.members.some((did) => !members.has(did));
  return someoneLeft ? { ...after, epoch: Math.max(before.epoch, after.epoch) + 1 } : after;
}

/**
 * Returns the group as if the user were a member, so that the user can leave it. This device may not know yet whether the user is a member,
 * because it has not read the group's log to the end.
 */
function viewOfLeaving(entry: GroupEntry, me: Did): Group {
  const record = viewOf(entry, me) ?? provisional(entry.id, {});
  return record.members.includes(me) ? record : { ...record, members: [...record.members, me] };
}

export function withOwnChange(
  entry: GroupEntry,
  own: Omit<OwnChange, 'id'>,
  me: Did,
): { entry: GroupEntry; verdict: Verdict } {
  const isUnread = !entry.isWhole && entry.user.is !== 'asking';
  const view = own.change.kind === 'leave' && isUnread ? viewOfLeaving : viewOf;
  const mayChange = !hasLeft(entry) && (!needsUpdate(entry) || own.change.kind === 'leave');
  const record = mayChange ? view(entry, me) : undefined;
  const by: Actor = { did: me, name: own.byName };
  const verdict = record
    ? reduceGroup(record, own.change, by, own.at)
    : (foundGroup(entry.id, own.change, by, own.at) ?? 'refused');
  if (typeof verdict === 'string') return { entry, verdict };
  const next = { ...entry, due: [...entry.due, { ...own, id: randomHex(8) }] };
  return { entry: withEpoch(entry, next, me), verdict };
}

/** Makes a group from what another person says about it. It is shown until this device has read the group's log. */
export const provisional = (id: GroupId, known: Partial<GroupRecord>): Group => ({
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
 * The group as its log defines it. Undefined if the app is too old to read the end of the log, because the app then does not know who is a
 * member now. Otherwise the user's next removal could list former members as present ones, which would bring them back.
 */
const readRecord = (entry: GroupEntry) => (needsUpdate(entry) ? undefined : loggedRecord(entry));

/**
 * Called before one of the user's changes of the group is first sent. If the change takes away somebody's rights, adds a list of the
 * present members. If the change has to be sent again, it keeps this list.
 */
export const fixKnownMembers = (entry: GroupEntry, id: string): GroupEntry => ({
  ...entry,
  due: entry.due.map((own) =>
    own.id === id ? { ...own, change: withKnownMembers(own.change, { record: readRecord(entry) }) } : own,
  ),
});

/**
 * If the app is too old to read the group's log, the user can only leave the group. Returns the change by which the user leaves, as long as
 * it waits to be sent.
 */
export const dueLeave = (entry: GroupEntry): OwnChange | undefined =>
  needsUpdate(entry) ? entry.due.find(({ change }) => change.kind === 'leave') : undefined;

/** The next commit to send to the gateway. Commits that the gateway has lost come before the user's new changes. */
export const nextToCommit = (entry: GroupEntry, me: Did): ReadChange | OwnChange | undefined =>
  dueLeave(entry) ?? ((entry.isWhole && sortMissing(entry.log, entry.missing, me).next) || entry.due[0]);

/** Adds an invite link. If there are too many, the oldest one is dropped, but never the one that is valid by the group's log. */
export function withLink(entry: GroupEntry, link: InviteLink): GroupEntry {
  const { links } = entry;
  if (links.some(({ token }) => token === link.token)) return entry;
  const named = entry.log.record?.link?.hash;
  const surplus =
    links.length < MAX_STORED_INVITE_LINKS_PER_GROUP
      ? -1
      : links.findIndex(({ token }) => hashOfToken(token) !== named);
  return { ...entry, links: [...links.filter((_, i) => i !== surplus), link] };
}

/**
 * If the timer for disappearing messages was set several times, the latest setting counts. A setting with a date in the future, caused by a
 * clock that was ahead, counts as made now.
 */
export function withTimer(entry: GroupEntry, timer: GroupTimer, now: number): GroupEntry {
  const old = entry.timer;
  return old && Math.min(old.setAt, now) >= timer.setAt ? entry : { ...entry, timer };
}
