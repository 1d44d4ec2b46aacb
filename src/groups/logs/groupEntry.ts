/**
 * What this device keeps of one group: the log as far as it was read, the user's own changes that are not in it yet, and what was
 * told beside it. Pure functions; each answers with the next entry.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, GroupRecord, GroupTimer, InviteLink, MessageId } from '../../foundation/records';
import { emptyLog, type LoggedGroup } from '../../protocol/groups/applyCommit';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { hashOfToken } from '../../protocol/groups/groupId';
import { GROUP_PROTOCOL_VERSION } from '../../protocol/groups/protocolVersion';
import { type Actor, foundGroup, reduceGroup, type Verdict } from '../../protocol/groups/reduceGroup';

export type OwnChange = { id: string; change: GroupChange; byName: string; at: number; rowId?: MessageId };
/** `isLost` while the log is read anew and has not shown it again, `isUntold` until everybody was told who has to know. */
export type CommittedChange = OwnChange & { seq: number; isLost?: true; isUntold?: true };

export type GroupEntry = {
  id: GroupId;
  log: LoggedGroup;
  /** Recognises the last commit that was read: another one in its place means that the gateway has an older log. */
  top?: string;
  /** The log was read to its end. Until then the group is shown as it was, or as somebody told it. */
  isWhole: boolean;
  standIn?: GroupRecord;
  due: readonly OwnChange[];
  done: readonly CommittedChange[];
  /** Rises whenever somebody drops out of what this device shows, and never falls: the own key must be as new. */
  epoch: number;
  /** Their tokens open the group when the log has their hash. */
  links: readonly InviteLink[];
  standing?: GroupRecord['standing'];
  /** It outlives the chat, which may be deleted, and is no part of the log. */
  timer?: GroupTimer;
  /** Somebody spoke of it, and whether they belong to it is not known yet. */
  isHidden?: true;
  /** Who brought the user in. Nobody, where they came by a link. */
  broughtBy?: Did;
  /** They were blocked by then: what they write there is not read. */
  isUnwelcome?: true;
  /** The user has left: nothing up to this commit brings the group back. */
  goneAt?: number;
  /** The same from an earlier time, now that somebody lets them in again, and whether the log says so. */
  leftAt: number;
  isBack?: true;
};

/** While the own leave is not in the log yet. */
const UNTIL_IT_IS_COMMITTED = Number.MAX_SAFE_INTEGER;
const MOST_DONE = 50;
const MOST_LINKS = 20;

export const newEntry = (id: GroupId, more: Partial<GroupEntry> = {}): GroupEntry => ({
  id: normalizeDid(id),
  log: emptyLog,
  isWhole: false,
  due: [],
  done: [],
  epoch: 1,
  links: [],
  leftAt: 0,
  ...more,
});

export const isIn = (record: GroupRecord | undefined, did: Did): boolean =>
  record !== undefined && !record.isClosed && record.members.includes(did);

/** Its log still matters here. */
export const isActive = ({ goneAt, due }: GroupEntry): boolean => goneAt === undefined || due.length > 0;

const isOutside = (record: GroupRecord, me: Did) =>
  !record.isClosed && !record.members.includes(me) && !record.bannedDids.includes(me);

/** With the own changes that are still due. */
function viewOf({ id, log, isWhole, standIn, due }: GroupEntry, me: Did): GroupRecord | undefined {
  let record = isWhole ? (log.record ?? standIn) : standIn;
  for (const { change, byName, at } of due) {
    const by = { did: me, name: byName };
    const next = record ? reduceGroup(record, change, by, at) : foundGroup(id, change, by, at);
    if (next && typeof next !== 'string') record = next.record;
  }
  return record;
}

/** The group that goes with a commit, also where the user has left it. */
export const committedRecord = (entry: GroupEntry, me: Did): GroupRecord | undefined => {
  const record = viewOf(entry, me);
  return record && { ...record, epoch: entry.epoch };
};

export const withoutUntold = (entry: GroupEntry, id: string): GroupEntry => ({
  ...entry,
  done: entry.done.map((own) => (own.id === id ? { ...own, isUntold: undefined } : own)),
});

/** As everybody in this app sees the group; nothing once the user has left. */
export function shownRecord(entry: GroupEntry, me: Did): GroupRecord | undefined {
  const record = entry.goneAt === undefined && !entry.isHidden ? viewOf(entry, me) : undefined;
  if (!record) return undefined;
  const { epoch, standing, links, log, timer } = entry;
  const inviteLink = links.find(({ token }) => hashOfToken(token) === record.link?.hash);
  const members = record.bannedDids.includes(me) ? [] : record.members;
  return { ...record, members, epoch, standing, timer, inviteLink, lastCommitSeq: log.seq || undefined };
}

/** Whoever drops out knows the present key. */
function withEpoch(before: GroupEntry, after: GroupEntry, me: Did): GroupEntry {
  const next = viewOf(after, me);
  const someoneLeft = next && viewOf(before, me)?.members.some((did) => !next.members.includes(did));
  return someoneLeft ? { ...after, epoch: Math.max(before.epoch, after.epoch) + 1 } : after;
}

export function withOwnChange(
  entry: GroupEntry,
  own: Omit<OwnChange, 'id'>,
  me: Did,
): { entry: GroupEntry; verdict: Verdict } {
  const record = entry.goneAt === undefined ? viewOf(entry, me) : undefined;
  const by: Actor = { did: me, name: own.byName };
  const verdict = record
    ? reduceGroup(record, own.change, by, own.at)
    : (foundGroup(entry.id, own.change, by, own.at) ?? 'refused');
  if (typeof verdict === 'string') return { entry, verdict };
  const next = { ...entry, due: [...entry.due, { ...own, id: randomHex(8) }] };
  return { entry: withEpoch(entry, next, me), verdict };
}

/** What is known of a group before its log was read. */
const provisional = (id: GroupId, known: Partial<GroupRecord>): GroupRecord => ({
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
  const { goneAt, epoch = 0 } = entry ?? {};
  if (entry && (goneAt === undefined || entry.due.length || (known?.lastCommitSeq ?? Infinity) <= goneAt)) return entry;
  return newEntry(id, {
    epoch: epoch + 1,
    leftAt: goneAt ?? 0,
    standing: known?.standing,
    standIn: known && provisional(id, known),
    isHidden,
  });
}

const goneEntry = ({ id, epoch }: GroupEntry, goneAt: number) => newEntry(id, { epoch, goneAt });

/** What is due, such as the leave itself, still goes out. Nothing is left of a group that never was. */
export function forgetEntry(entry: GroupEntry): GroupEntry | undefined {
  if (entry.goneAt !== undefined) return entry;
  // It was never shown: who let the user in may still say so.
  if (entry.isHidden) return entry.leftAt ? goneEntry(entry, entry.leftAt) : undefined;
  if (entry.due.length) return { ...entry, goneAt: UNTIL_IT_IS_COMMITTED };
  return entry.log.seq || entry.leftAt ? goneEntry(entry, Math.max(entry.log.seq, entry.leftAt)) : undefined;
}

/** The gateway was brought back from an older copy: whatever it lost of the own changes is due again. */
export const startAgain = (entry: GroupEntry): GroupEntry => ({
  ...entry,
  log: emptyLog,
  top: undefined,
  isWhole: false,
  standIn: entry.isWhole ? (entry.log.record ?? entry.standIn) : entry.standIn,
  epoch: entry.epoch + 1,
  done: entry.done.map((own) => ({ ...own, isLost: true })),
  leftAt: 0,
  isBack: undefined,
});

function broughtBy(change: GroupChange | undefined, by: Actor, me: Did, before?: Did): Did | undefined {
  if ((change?.kind !== 'add' && change?.kind !== 'create') || !change.dids.includes(me)) return before;
  return change.kind === 'add' && change.byLink ? undefined : normalizeDid(by.did);
}

/** Follows a commit that `applyCommit` took into the log. */
export function withCommit(
  entry: GroupEntry,
  {
    log,
    verdict,
    top,
    id,
    change,
    by,
  }: { log: LoggedGroup; verdict: Verdict; top: string; id?: string; change?: GroupChange; by: Actor },
  me: Did,
): { entry: GroupEntry; own?: OwnChange } {
  const own = entry.due.find((one) => one.id === id);
  const { seq, record } = log;
  const isLetIn = change?.kind === 'add' && verdict !== 'refused' && seq > entry.leftAt && change.dids.includes(me);
  let done = entry.done.map((one) => (one.id === id ? { ...one, seq, isLost: undefined } : one));
  if (own && verdict !== 'refused') {
    // Where somebody else was first, they tell.
    done = [...done, { ...own, seq, isUntold: typeof verdict !== 'string' || undefined }];
    // The first one founds the group, should the gateway ever lose all of it.
    if (done.length > MOST_DONE) done.splice(done[0]!.change.kind === 'create' ? 1 : 0, 1);
  }
  const next: GroupEntry = {
    ...entry,
    log,
    top,
    done,
    due: own ? entry.due.filter((one) => one !== own) : entry.due,
    isBack: isLetIn || entry.isBack,
    broughtBy: typeof verdict === 'string' ? entry.broughtBy : broughtBy(change, by, me, entry.broughtBy),
  };
  if (next.goneAt !== undefined && (own?.change.kind === 'leave' || (next.isWhole && !isIn(record, me))))
    return { entry: goneEntry(next, seq), own };
  return { entry: withEpoch(entry, next.isWhole ? withoutAsking(withoutVainChanges(next, me), me) : next, me), own };
}

/** Whoever is out changes nothing any more. */
const withoutVainChanges = (entry: GroupEntry, me: Did): GroupEntry =>
  entry.due.length && entry.log.record && !isIn(entry.log.record, me) ? { ...entry, due: [] } : entry;

/** Whoever asked to be let in, perhaps on a new device and a member all along, waits no longer once the log names them. */
const withoutAsking = (entry: GroupEntry, me: Did): GroupEntry =>
  entry.standing === 'asked' && isIn(entry.log.record, me) ? { ...entry, standing: undefined, isBack: true } : entry;

/** The user is out by the log, though nobody removed them: they have left on another device, or waited to be let in. */
export const hasLeftElsewhere = ({ isWhole, log: { record }, standing }: GroupEntry, me: Did): boolean =>
  isWhole && record !== undefined && standing !== 'asked' && isOutside(record, me);

/** Reading the end of the log once more would change nothing. */
export const isSettled = (entry: GroupEntry, me: Did): boolean =>
  entry.isWhole &&
  entry.log.record !== undefined &&
  !entry.done.some((own) => own.isLost) &&
  !hasLeftElsewhere(entry, me);

/** The log was read to its end. */
export function completeEntry(entry: GroupEntry, me: Did, now: number): GroupEntry {
  const { record, seq } = entry.log;
  const isInside = isIn(record, me);
  const lost = entry.done.filter((own) => own.isLost && (isInside || (!record && own.change.kind === 'create')));
  const next = withoutVainChanges(
    {
      ...entry,
      isWhole: true,
      // Nobody has let the user in, or the gateway has lost the whole log: nobody can be written to before it is back.
      standIn: record || !entry.standIn ? undefined : { ...entry.standIn, members: [], isProvisional: true },
      done: entry.done.filter((own) => !own.isLost),
      due: [...lost.map(({ id, change, byName, at, rowId }) => ({ id, change, byName, at, rowId })), ...entry.due],
    },
    me,
  );
  if (next.goneAt !== undefined) return record && !isInside ? goneEntry(next, seq) : next;
  if (!record || next.due.length || next.standing === 'asked') return withEpoch(entry, withoutAsking(next, me), me);
  const hasLeft = next.leftAt > 0 && !next.isBack;
  if (hasLeft && isInside) {
    // The gateway has lost the leave.
    const leave: OwnChange = { id: randomHex(8), change: { kind: 'leave' }, byName: '', at: now };
    return { ...next, due: [leave], goneAt: UNTIL_IT_IS_COMMITTED };
  }
  return hasLeft || isOutside(record, me) ? goneEntry(next, seq) : withEpoch(entry, next, me);
}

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
