/**
 * Finds messages that the gateway has lost. Without this, their writer would see them as read, because a receipt covers all earlier
 * messages. Each message names the one that its writer sent before it in the same conversation. If the reader lacks that one, there is a
 * gap `[after, last]`: all ids above `after`, up to `last`. A gap is stored until its messages have arrived, or until the writer's app says
 * that it does not have them. The message counters of the encryption don't show which messages are missing, because they count signals,
 * too. All of this is in local storage, because a page that is closing has no time for other writes. Data about received messages is
 * written only by the tab that receives them, and data about sent messages only by the tab that sends them. The parameter `from` is the key
 * of a writer, as made by `receiptKey`.
 */
import {
  type LocalName,
  localNames,
  readLocal,
  readLocalJson,
  removeLocal,
  writeLocalJson,
} from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { isGroupDid, normalizeDid } from '../foundation/did';
import { readFields, readList, readTime } from '../foundation/readers';
import type { ChatMessage, Did, GroupId, MessageId, Time } from '../foundation/records';
import { type Gap, isInGap, readGap } from '../protocol/controls/messageControls';
import { sharedIdOf } from './messageReducers';

const MISSING_MESSAGES_DETECTION_STORAGE_KEY_PREFIX = 'halvex_due_receipts_v1' satisfies LocalKey;
/** How many ids of received messages are kept for each friend, to notice missing ones. */
const REMEMBERED_RECEIVED_MESSAGE_IDS_PER_FRIEND = 100;
/** How many gaps of missing messages are kept for each writer. If there are more, the two oldest are joined. */
const MAX_RANGES_OF_MISSING_MESSAGES_PER_WRITER = 30;
const MIN_INTERVAL_BETWEEN_REPEATED_MISSING_MESSAGE_REQUESTS_MS = 86_400_000;
/** How many ids of received messages are kept for each member of a group. Lower than for a friend, because a group has many members. */
const REMEMBERED_RECEIVED_MESSAGE_IDS_PER_GROUP_MEMBER = 10;
const REMEMBERED_SENT_MESSAGE_IDS_PER_CONVERSATION = 30;
/** How many periods in which the user had blocked a writer are remembered, as ranges of message ids. */
const MAX_REMEMBERED_PERIODS_WHEN_WRITER_WAS_BLOCKED = 20;
/**
 * Limits how many records of each `Kind` are in local storage, separately for friends and for groups. If there are more than
 * `MAX_GAP_RECORDS`, those with the oldest message ids are deleted until `GAP_RECORDS_LEFT_AFTER_CLEANUP` are left.
 */
const [MAX_GAP_RECORDS, GAP_RECORDS_LEFT_AFTER_CLEANUP] = [400, 300];

/**
 * `known`: ids of the latest messages that arrived, in this order. `maybeLost`: those of them that are not on the disk yet, so that closing
 * the page would lose them. `gaps`: ranges of ids in which messages are missing. `askedAt`: when this device last reminded the writer of
 * the gaps.
 */
type ReceivedMessages = {
  known: readonly MessageId[];
  maybeLost: readonly MessageId[];
  gaps: readonly Gap[];
  askedAt?: Time;
};
/**
 * Messages that arrived while their writer was blocked. `ids` has only the latest ones, and `stretches` has all of them, as ranges of ids.
 */
type BlockedMessages = { ids: readonly MessageId[]; stretches: readonly Gap[] };

/**
 * When the gateway accepted edits and unsendings that this device cannot decrypt, because they were encrypted for the user's former phone
 * or a lost session. The writer's app sends them again when it knows the new session. `until`: the end of the time in which such late edits
 * are accepted.
 */
type LostChanges = { takenAt: readonly Time[]; until?: Time };
const LOST_EDITS_REMEMBERED_PER_WRITER_TO_ACCEPT_RESENT_ONES = 30;
const ACCEPT_RESENT_EDITS_AFTER_NEW_SESSION_FOR_MS = 86_400_000;
/**
 * For how long the writer's app may have been offline before it sends lost edits again. Without this limit, a writer could first send an
 * edit that nobody can decrypt, and later use it as an excuse to change a message that was read long ago.
 */
const MAX_WRITER_ABSENCE_FOR_ACCEPTING_RESENT_EDITS_MS = 7 * 86_400_000;

/**
 * The key under which this device notes which messages of a writer have arrived. The writer is a friend, or a member of the given group.
 */
export const receiptKey = (peerDid: Did, groupId?: GroupId): string =>
  groupId ? `${normalizeDid(groupId)}:${normalizeDid(peerDid)}` : normalizeDid(peerDid);

export function readReceiptKey(key: string): { peerDid: Did; groupId?: GroupId } {
  const start = key.lastIndexOf('did:');
  return { peerDid: key.slice(start), groupId: key.slice(0, start).replace(/:$/, '') || undefined };
}

type Kind = 'left' | 'came' | 'unseen' | 'refused' | 'lost changes';
const nameOf = (kind: Kind, did: string) => `${MISSING_MESSAGES_DETECTION_STORAGE_KEY_PREFIX}:${kind}:${did}` as const;

/**
 * The newest message id in a record of the local storage. The id of a message is the time when it was written, so this tells how old the
 * record is.
 */
const newestIn = (name: LocalName) => Math.max(0, ...(readLocal(name)?.match(/\d+/g) ?? []).map(Number));

function writeRecord(
  kind: Kind,
  did: string,
  value: ReceivedMessages | BlockedMessages | LostChanges | readonly (MessageId | Gap)[],
): void {
  const isNew = readLocal(nameOf(kind, did)) === null;
  writeLocalJson(nameOf(kind, did), value);
  if (!isNew) return;
  const start = nameOf(kind, '');
  const alike = localNames(start).filter((name) => isGroupDid(name.slice(start.length)) === isGroupDid(did));
  if (alike.length <= MAX_GAP_RECORDS) return;
  const newest = alike.map((name) => ({ name, id: newestIn(name) })).sort((a, b) => b.id - a.id);
  for (const { name } of newest.slice(GAP_RECORDS_LEFT_AFTER_CLEANUP)) removeLocal(name);
}

const readIds = (value: unknown, most: number) => readList(value, most, readTime) ?? [];

/**
 * Reads the ids of the latest messages that were sent to this person or group in the present encryption session, in the order of sending.
 */
export const readSentIds = (did: Did): readonly MessageId[] =>
  readIds(readLocalJson(nameOf('left', normalizeDid(did))), REMEMBERED_SENT_MESSAGE_IDS_PER_CONVERSATION);

function readReceived(from: string): ReceivedMessages {
  const { known, maybeLost, gaps, askedAt } = readFields(readLocalJson(nameOf('came', from))) ?? {};
  return {
    known: readIds(known, REMEMBERED_RECEIVED_MESSAGE_IDS_PER_FRIEND),
    maybeLost: readIds(maybeLost, REMEMBERED_RECEIVED_MESSAGE_IDS_PER_FRIEND),
    gaps: readList(gaps, MAX_RANGES_OF_MISSING_MESSAGES_PER_WRITER, readGap) ?? [],
    askedAt: readTime(askedAt),
  };
}

/**
 * The id of the message that was sent before this one. It is sent with the message, so that the reader notices a gap. Skips messages that
 * have disappeared or were deleted, and those that the gateway never had because they were unsent. Other unsent messages are not skipped:
 * their unsending may come too late, and is then undone. `own`: the user's messages in this conversation.
 */
export function previousMessageId(did: Did, id: MessageId, own: readonly ChatMessage[]): MessageId | undefined {
  const left = readSentIds(did);
  const place = left.indexOf(id);
  const before = place < 0 ? left : left.slice(0, place);
  const there = own.filter(({ recalled, takenAt }) => !recalled || takenAt);
  const sent = there.filter(({ status }) => status !== 'sending' && status !== 'failed').map(sharedIdOf);
  if (sent.includes(id)) {
    // The reader lacks this message, so it is sent again. The reader may lack earlier ones, too. To make their app notice that, name the
    // last earlier message that this device knows, or 0 if there is none.
    const known = sent.some((one) => one < id) ? sent : before;
    return Math.max(0, ...known.filter((one) => one < id));
  }
  if (place < 0)
    writeRecord('left', normalizeDid(did), [...left, id].slice(-REMEMBERED_SENT_MESSAGE_IDS_PER_CONVERSATION));
  // A new phone of the user does not know what the former one has sent. So name the last message that a reader may lack.
  const mayLack = ({ status }: ChatMessage) => status === 'sent' || (status === 'read' && isGroupDid(did));
  const earlier = there.filter(mayLack).map(sharedIdOf);
  return before.findLast((one) => there.some((row) => sharedIdOf(row) === one)) ?? earlier.findLast((one) => one < id);
}

/** Whether any tab has already encrypted this message in the present encryption session. */
export const hasLeft = (did: Did, id: MessageId): boolean => readSentIds(did).includes(id);

/**
 * When a new encryption session with somebody begins, forgets which messages were sent to them. Otherwise those of the former session would
 * count as missing.
 */
export const forgetSentIds = (did: Did): void => writeRecord('left', normalizeDid(did), []);

/**
 * Notes that a message has arrived. `former` is the message that its writer had sent before it. If this device lacks that one, `findGaps`
 * says what is missing. Returns false for a duplicate.
 */
export function noteArrived(
  from: string,
  id: MessageId,
  former: MessageId | undefined,
  findGaps: (former: MessageId) => readonly Gap[],
): boolean {
  const came = readReceived(from);
  const { known, maybeLost, gaps } = came;
  const isThere = (one: MessageId) => known.includes(one) && !maybeLost.includes(one);
  if (isThere(id)) return false;
  const isNoted = !former || isThere(former) || isInGap(gaps, former) || isInGap(gaps, id);
  const newest = Math.max(0, ...known.filter((one) => one < (former ?? 0) && isThere(one)));
  const found = isNoted ? [] : findGaps(former).filter(([, last]) => last > newest);
  const withId = (ids: readonly MessageId[]) =>
    [...ids.filter((one) => one !== id), id].slice(
      isGroupDid(from)
        ? -REMEMBERED_RECEIVED_MESSAGE_IDS_PER_GROUP_MEMBER
        : -REMEMBERED_RECEIVED_MESSAGE_IDS_PER_FRIEND,
    );
  writeRecord('came', from, {
    ...came,
    known: withId(known),
    maybeLost: withId(maybeLost),
    gaps: found.reduce<ReceivedMessages['gaps']>(
      (all, [after, last]) => withGap(all, [Math.max(after, newest), last]),
      gaps,
    ),
  });
  return !known.includes(id);
}

/** Adds a gap of missing messages, and joins gaps that touch each other. */
function withGap(gaps: readonly Gap[], gap: Gap): readonly Gap[] {
  const all: Gap[] = [];
  for (const [after, last] of [...gaps, gap].sort(([a], [b]) => a - b)) {
    const before = all.at(-1);
    if (before && after <= before[1]) all[all.length - 1] = [before[0], Math.max(before[1], last)];
    else all.push([after, last]);
  }
  const [first, second, ...others] = all;
  return all.length > MAX_RANGES_OF_MISSING_MESSAGES_PER_WRITER ? [[first![0], second![1]], ...others] : all;
}

/**
 * What is left of a gap after one of its messages has arrived. Nothing is missing between that message and the one that was sent before it.
 */
function without([after, last]: Gap, id: MessageId, former: MessageId): readonly Gap[] {
  // If `former` is 0, the writer's app has no earlier message. But if this device has received an earlier one, the writer may have lost
  // those in between, so that gap stays open.
  const coveredFrom = former || (after && id - 1);
  const rest: Gap[] = [
    [after, coveredFrom],
    [id, last],
  ];
  return rest.filter(([start, end]) => end > start);
}

/**
 * To be called when a received message is stored on the disk, so that closing the page can no longer lose it. Returns true if it was one of
 * the missing messages.
 */
export function noteStored(from: string, id: MessageId, former: MessageId | undefined): boolean {
  const came = readReceived(from);
  // When a missing message arrives, its gap is closed only if the message names the one before it. If it does not, the writer's app did not
  // know yet that messages are missing, and will send this one again.
  const isNews = former !== undefined && former < id && isInGap(came.gaps, id);
  const gaps = isNews ? came.gaps.flatMap((gap) => (isInGap([gap], id) ? without(gap, id, former) : [gap])) : came.gaps;
  const maybeLost = came.maybeLost.filter((one) => one !== id);
  if (isNews || maybeLost.length < came.maybeLost.length) writeRecord('came', from, { ...came, maybeLost, gaps });
  return isNews;
}

/**
 * The latest message that a receipt up to `upTo` may cover. A message that is not on the disk yet gets no receipt, because its writer's app
 * never sends it again after one. `isStored` says whether a message is on the disk after all: if the browser is ended by force, it loses the
 * latest changes of the local storage.
 */
export function lastStored(from: string, upTo: MessageId, isStored: (id: MessageId) => boolean): MessageId {
  const { known, maybeLost } = readReceived(from);
  const unstored = known.slice(known.findLastIndex((id) => !maybeLost.includes(id) || isStored(id)) + 1);
  const first = Math.min(...unstored);
  return upTo < first ? upTo : Math.max(0, ...known.filter((id) => id < first));
}

/**
 * The writers whose apps have to be reminded that this device lacks messages of them, each with the id of their latest message. Each is
 * reminded again every day, because the last reminder or its answer may be lost, for example if the writer was away for longer than
 * gateways keep envelopes.
 */
export function writersToAsk(now: Time): { from: string; latest: MessageId }[] {
  const start = nameOf('came', '');
  return localNames(start).flatMap((name) => {
    const from = name.slice(start.length);
    const came = readReceived(from);
    if (
      !came.gaps.length ||
      Math.abs(now - (came.askedAt ?? 0)) < MIN_INTERVAL_BETWEEN_REPEATED_MISSING_MESSAGE_REQUESTS_MS
    )
      return [];
    writeRecord('came', from, { ...came, askedAt: now });
    return [{ from, latest: Math.max(...came.known) }];
  });
}

/** The group members of whom this device lacks messages from the time between `since` and `until`, each with the group. */
export function membersWithGaps(since: Time, until: Time): (readonly [GroupId, Did])[] {
  const start = nameOf('came', '');
  return localNames(start).flatMap((name) => {
    const from = name.slice(start.length);
    const { groupId, peerDid } = readReceiptKey(from);
    return groupId && readReceived(from).gaps.some(([, last]) => last > since && last <= until)
      ? [[groupId, peerDid] as const]
      : [];
  });
}

/** Returns the stored gaps in this writer's messages that lie completely within one of the given `gaps`. */
export const gapsWithin = (from: string, gaps: readonly Gap[]): readonly Gap[] =>
  readReceived(from).gaps.filter(([after, last]) => gaps.some(([start, end]) => after >= start && last <= end));

/** Removes gaps of missing messages that the writer's app cannot fill. */
export function closeGaps(from: string, gaps: readonly Gap[]): void {
  const came = readReceived(from);
  const closed = new Set(gapsWithin(from, gaps).map(String));
  if (closed.size) writeRecord('came', from, { ...came, gaps: came.gaps.filter((gap) => !closed.has(String(gap))) });
}

/**
 * Messages that arrived late, after the user had read newer ones. They are unread, although the read receipt for a newer message usually
 * covers all earlier ones.
 */
export const unseenFrom = (from: string): readonly Gap[] =>
  readList(readLocalJson(nameOf('unseen', from)), MAX_RANGES_OF_MISSING_MESSAGES_PER_WRITER, readGap) ?? [];
export function noteUnseen(from: string, id: MessageId, former: MessageId | undefined): void {
  const unseen = unseenFrom(from);
  const follows = former !== undefined && former < id && unseen.some(([, last]) => last === former);
  writeRecord('unseen', from, withGap(unseen, [follows ? former : id - 1, id]));
}

function readRefused(from: string): BlockedMessages {
  const { ids, stretches } = readFields(readLocalJson(nameOf('refused', from))) ?? {};
  return {
    ids: readIds(ids, REMEMBERED_RECEIVED_MESSAGE_IDS_PER_FRIEND),
    stretches: readList(stretches, MAX_REMEMBERED_PERIODS_WHEN_WRITER_WAS_BLOCKED, readGap) ?? [],
  };
}

/**
 * Messages that arrived while their writer was blocked: the latest ones by id, and older ones as ranges of ids. The ranges end before the
 * first of the latest ids, because accepted messages can lie between these.
 */
export function refusedFrom(from: string): BlockedMessages {
  const { ids, stretches } = readRefused(from);
  const first = Math.min(...ids);
  const older = stretches.map(([after, last]): Gap => [after, Math.min(last, first - 1)]);
  return { ids, stretches: older.filter(([after, last]) => last > after) };
}

export const wasRefused = (from: string, id: MessageId): boolean => {
  const { ids, stretches } = refusedFrom(from);
  return ids.includes(id) || isInGap(stretches, id);
};

/**
 * Notes a message that the user will never read, because its writer is blocked, or unsent it before it arrived. Call this before
 * `noteArrived`.
 */
export function noteRefused(from: string, id: MessageId): void {
  if (wasRefused(from, id)) return;
  const { ids, stretches } = readRefused(from);
  const last = stretches.at(-1);
  // If this person's last message was blocked, too, the block has not ended in between, so extend the range of blocked ids.
  const goesOn = last && id > last[1] && readReceived(from).known.at(-1) === ids.at(-1);
  const next: readonly Gap[] = goesOn ? stretches.with(-1, [last[0], id]) : [...stretches, [id - 1, id]];
  writeRecord('refused', from, {
    ids: [...ids, id].slice(-REMEMBERED_RECEIVED_MESSAGE_IDS_PER_FRIEND),
    stretches: next.slice(-MAX_REMEMBERED_PERIODS_WHEN_WRITER_WAS_BLOCKED),
  });
}

/** Notes that the user has read all messages up to this one. Returns true if some of them had arrived late. */
export function forgetUnseen(from: string, upTo: MessageId): boolean {
  const unseen = unseenFrom(from);
  if (!unseen.some(([after]) => after < upTo)) return false;
  const left = unseen.filter(([, last]) => last > upTo).map(([after, last]): Gap => [Math.max(after, upTo), last]);
  if (left.length) writeRecord('unseen', from, left);
  else removeLocal(nameOf('unseen', from));
  return true;
}

export const missingFrom = (from: string, upTo: MessageId): readonly Gap[] =>
  readReceived(from).gaps.filter(([, last]) => last < upTo);

export const isMissing = (from: string, id: MessageId): boolean => isInGap(readReceived(from).gaps, id);

const readLostChanges = (from: string): LostChanges => {
  const { takenAt, until } = readFields(readLocalJson(nameOf('lost changes', from))) ?? {};
  return { takenAt: readIds(takenAt, LOST_EDITS_REMEMBERED_PER_WRITER_TO_ACCEPT_RESENT_ONES), until: readTime(until) };
};
/**
 * The times at which the gateway accepted those edits and unsendings that this device could not decrypt. Empty once the time in which the
 * writer's app may send them again is over.
 */
export function lostChangesFrom(from: string, at: Time): readonly Time[] {
  const { takenAt, until = at } = readLostChanges(from);
  // Each of them counts only for a limited time, even if more are lost later.
  const isOver = (taken: Time) =>
    taken > 0 &&
    at > taken + MAX_WRITER_ABSENCE_FOR_ACCEPTING_RESENT_EDITS_MS + ACCEPT_RESENT_EDITS_AFTER_NEW_SESSION_FOR_MS;
  return at <= until ? takenAt.filter((taken) => !isOver(taken)) : [];
}
/**
 * Notes that this device cannot decrypt an edit or unsending that the gateway accepted at this time. `isDoubted`: the gateway doubted its
 * clock. Then the time 0 is noted, which means that the usual time limit does not apply.
 */
export function noteLostChange(from: string, at: Time, isDoubted = false): void {
  const [known, takenAt] = [lostChangesFrom(from, at), isDoubted ? 0 : at];
  // Note each edit that cannot be decrypted only once: an envelope that the gateway keeps for another device arrives again at each login.
  if (!known.includes(takenAt))
    writeRecord('lost changes', from, {
      takenAt: [...known, takenAt].slice(-LOST_EDITS_REMEMBERED_PER_WRITER_TO_ACCEPT_RESENT_ONES),
    });
}
/**
 * Called when the writer's app knows the new encryption session. That app then has a day to send again the edits and unsendings that were
 * lost with the former session.
 */
export function noteWriterKnowsSession(from: string, at: Time): void {
  const lost = readLostChanges(from);
  if (!lost.takenAt.length || lost.until) return;
  const newest = Math.max(...lost.takenAt) || at;
  writeRecord('lost changes', from, {
    ...lost,
    until:
      Math.min(at, newest + MAX_WRITER_ABSENCE_FOR_ACCEPTING_RESENT_EDITS_MS) +
      ACCEPT_RESENT_EDITS_AFTER_NEW_SESSION_FOR_MS,
  });
}
