/**
 * What this device keeps of one group: the log as far as it was read, the user's own changes that are not in it yet, and what was
 * told beside it. Pure functions; each answers with the next entry. `standing` is about the user, `followLog` about what the gateway says.
 *
 * How far the log was read decides what is shown:
 *
 * | state          | isWhole | shown is             | what else stands in it                                            |
 * | -------------- | ------- | -------------------- | ----------------------------------------------------------------- |
 * | begun          | no      | `standIn`, as told   |                                                                   |
 * | founded        | yes     | `due` alone          | no log yet                                                        |
 * | read           | yes     | log + `due`          | `read`: what the log said; `done`: own changes not yet told       |
 * | read anew      | no      | `standIn`, as before | `missing`: all that was read, until the log shows it again        |
 * | log lacks some | yes     | log + `missing`      | `split` says so; the next of `missing` goes ahead of any `due`    |
 * | log is lost    | yes     | `standIn`, nobody in | `missing` begins with the founding                                |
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
import { GROUP_PROTOCOL_VERSION } from '../../protocol/groups/groupProtocol';
import { withKnown } from '../../protocol/groups/lastWord';
import { noteOf } from '../../protocol/groups/notes';
import { type Actor, foundGroup, reduceGroup, type Verdict } from '../../protocol/groups/reduceGroup';
import { PROTOCOL_VERSION } from '../../protocol/protocolVersion';
import { type ReadChange, sortMissing, wentBy, withMissing } from './missing';

export type OwnChange = { id: string; change: GroupChange; byName: string; at: number; rowId?: MessageId };
export type CommittedChange = OwnChange & { seq: number };

/** What the user is to a group, as far as this device knows. */
export type Standing =
  /**
   * In the group, or removed from it. `isUnanswered`: a stranger has brought them in, and they have not written there yet. `mayBeLong`: they want
   * its log read all the same.
   */
  | { is: 'member'; isUnanswered?: true; mayBeLong?: true }
  /** They have asked to be let in. */
  | { is: 'asking' }
  /** Somebody spoke of the group. Only its log says whether the user belongs to it, and nothing is shown before. */
  | { is: 'spokenOf'; isUnanswered?: true }
  /** The log of a stranger's group is so long that the user is asked before the rest is read. `isRefused`: they do not want it. */
  | { is: 'undecided'; isRefused?: true }
  /**
   * They have asked and thought better of it, on whichever device. A member may yet read the request: until the user asks again, or somebody
   * brings them in, they leave at once.
   */
  | { is: 'withdrawn' }
  /** Their leave is not in the log yet. */
  | { is: 'leaving'; wasWithdrawn?: true }
  | { is: 'left' };

export type GroupEntry = {
  id: GroupId;
  user: Standing;
  log: LoggedGroup;
  /** How long the log is, as far as it was read. */
  digits: number;
  /** Recognises the last commit that was read: another one in its place means that the gateway has an older log. */
  top?: string;
  /** The protocol version that the next commit needs, where the app was too old for it. */
  needs?: number;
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
  /** It outlives the chat, which may be deleted, and is no part of the log. */
  timer?: GroupTimer;
  /** Who brought the user in, and when. Nobody, where they came by a link. */
  broughtBy?: Did;
  broughtAt?: number;
  /**
   * Set while the user is out of the group, until its log shows that they were added again: the number of their last own change, which is
   * the leave if they left. A log that has only lower numbers of theirs lacks the leave, because the gateway was restored from an older
   * copy. Commits cannot be told apart by `seq` then, since such a gateway gives the same ones again.
   */
  leftWith?: number;
};

const MOST_LINKS = 20;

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

/** The user has left, though the log may not say so yet. */
export const hasGone = ({ user }: GroupEntry): boolean => user.is === 'left' || user.is === 'leaving';

/** The log goes on with a change for which this app is too old. Until it is updated, the group stays as it is. */
export const needsUpdate = ({ needs = 0 }: GroupEntry): boolean => needs > PROTOCOL_VERSION;

/** Its log still matters here. */
export const isActive = (entry: GroupEntry): boolean =>
  entry.user.is !== 'undecided' && (!hasGone(entry) || entry.due.length > 0);

/** Nothing is shown of it. */
export const isHidden = ({ user }: GroupEntry): boolean => user.is === 'spokenOf' || user.is === 'withdrawn';

/** A stranger has brought the user in, and they have not written there yet. */
export const isUnanswered = ({ user }: GroupEntry): boolean => 'isUnanswered' in user && user.isUnanswered === true;

/** Removed, or let in by somebody who was removed at that moment. The latter may come back by another link. */
export const isPutOut = (record: Group, { went }: LoggedGroup, me: Did) =>
  isBanned(record.bannedDids, me) || (!record.members.includes(me) && noteOf(went, me)?.by !== undefined);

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
  const members = isPutOut(record, log, me) ? [] : record.members;
  const split = isWhole && entry.split ? { ...entry.split, held: entry.missing.length } : undefined;
  const waiting = entry.due.length ? entry.due.flatMap(({ rowId }) => rowId ?? []) : undefined;
  const told = { standing, timer, inviteLink, split, waiting, needsUpdate: needsUpdate(entry) || undefined };
  const name = readLine(record.name, GROUP_NAME_LENGTH) ?? '';
  return { ...toRecord(record), ...told, name, members, epoch, lastCommitSeq: log.seq || undefined };
}

/** Whoever drops out knows the present key. */
export function withEpoch(before: GroupEntry, after: GroupEntry, me: Did): GroupEntry {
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
  const isUnread = !entry.isWhole && entry.user.is !== 'asking';
  const view = own.change.kind === 'leave' && isUnread ? viewOfLeaving : viewOf;
  const mayChange = !hasGone(entry) && (!needsUpdate(entry) || own.change.kind === 'leave');
  const record = mayChange ? view(entry, me) : undefined;
  const by: Actor = { did: me, name: own.byName };
  const verdict = record
    ? reduceGroup(record, own.change, by, own.at)
    : (foundGroup(entry.id, own.change, by, own.at) ?? 'refused');
  if (typeof verdict === 'string') return { entry, verdict };
  const next = { ...entry, due: [...entry.due, { ...own, id: randomHex(8) }] };
  return { entry: withEpoch(entry, next, me), verdict };
}

/** What is known of a group before its log was read. */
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

/** Of members behind a change that this app cannot read it knows nothing: by naming them it could bring back who was removed there. */
const readRecord = (entry: GroupEntry) => (needsUpdate(entry) ? undefined : loggedRecord(entry));

/** Before an own change leaves for the first time. Whatever the gateway files before it meanwhile, it says the same when it comes again. */
export const withSaid = (entry: GroupEntry, id: string): GroupEntry => ({
  ...entry,
  due: entry.due.map((own) =>
    own.id === id ? { ...own, change: withKnown(own.change, { record: readRecord(entry) }) } : own,
  ),
});

/** An app that is too old for the log can still leave the group. */
export const dueLeave = (entry: GroupEntry): OwnChange | undefined =>
  needsUpdate(entry) ? entry.due.find(({ change }) => change.kind === 'leave') : undefined;

/** What has to be committed next: first what the log lacks. */
export const nextToCommit = (entry: GroupEntry, me: Did): ReadChange | OwnChange | undefined =>
  dueLeave(entry) ?? ((entry.isWhole && sortMissing(entry.log, entry.missing, me).next) || entry.due[0]);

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
