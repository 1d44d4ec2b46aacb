/**
 * A receipt covers everything before it, also texts that the gateway dropped. To find these, each text names the one that its writer sent
 * before it in the same conversation. If the reader lacks that one, there is a gap: all texts of this writer after an id, up to another
 * one. It is stored until its texts have come, or until the writer's app says that it has none of them. The message numbers of the
 * encryption don't tell, because signals use them, too.
 *
 * All of this is in local storage, since a page that is being closed has time for nothing else. What concerns writers is written by the
 * tab that receives, and what concerns readers by the tab that sends. `from` is a writer: a person, or a member of a group.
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

const KEY = 'halvex_due_receipts_v1' satisfies LocalKey;
/** The latest texts of one person that came. */
const MOST_KNOWN = 100;
/** When there are more, the oldest two become one. The writer's app knows which of the texts between them have arrived. */
const MOST_GAPS = 30;
const ASK_EVERY_MS = 86_400_000;
/** Groups have many members: fewer texts of each are known. */
const MOST_KNOWN_IN_GROUP = 10;
const MOST_LEFT = 30;
/** Who was blocked more often is somebody's joke. */
const MOST_STRETCHES = 20;
/**
 * Something is kept about so many people, and about as many groups or members. When there are more, only the newest
 * stay, as many as the second number says: the blocklist and the app lock need room as well.
 */
const [MOST_KEPT, LEFT_OF_THESE] = [400, 300];

/**
 * `known`: the latest texts that came, in this order. `maybeLost`: those of them that may be lost with the page. `askedAt`: when the writer was
 * last asked anew.
 */
type Came = { known: readonly MessageId[]; maybeLost: readonly MessageId[]; gaps: readonly Gap[]; askedAt?: Time };
/** While their writer was blocked: the last ones, and all of them in stretches. */
type Refused = { ids: readonly MessageId[]; stretches: readonly Gap[] };

/**
 * When the gateway took unsendings and edits that cannot be read here: they were encrypted for the user's former phone, or for a session that
 * was lost. Their writer's app sends them again as soon as it knows the new session. `until`: later ones are no repeats, and come too late.
 */
type LostChanges = { takenAt: readonly Time[]; until?: Time };
const TOLD_AGAIN_WITHIN_MS = 86_400_000;
/** A writer could send what nobody can decrypt, in order to change a text long after it was read. So they may be away no longer than this. */
const SILENT_MS = 7 * 86_400_000;

/** The name of a writer, in a group if one is named. */
export const receiptKey = (peerDid: Did, groupId?: GroupId): string =>
  groupId ? `${normalizeDid(groupId)}:${normalizeDid(peerDid)}` : normalizeDid(peerDid);

export function readReceiptKey(key: string): { peerDid: Did; groupId?: GroupId } {
  const start = key.lastIndexOf('did:');
  return { peerDid: key.slice(start), groupId: key.slice(0, start).replace(/:$/, '') || undefined };
}

type Kind = 'left' | 'came' | 'unseen' | 'refused' | 'lost changes';
const nameOf = (kind: Kind, did: string) => `${KEY}:${kind}:${did}` as const;

/** The newest id that is kept there: ids are times. */
const newestIn = (name: LocalName) => Math.max(0, ...(readLocal(name)?.match(/\d+/g) ?? []).map(Number));

function keep(kind: Kind, did: string, value: Came | Refused | LostChanges | readonly (MessageId | Gap)[]): void {
  const isNew = readLocal(nameOf(kind, did)) === null;
  writeLocalJson(nameOf(kind, did), value);
  if (!isNew) return;
  const start = nameOf(kind, '');
  const alike = localNames(start).filter((name) => isGroupDid(name.slice(start.length)) === isGroupDid(did));
  if (alike.length <= MOST_KEPT) return;
  const newest = alike.map((name) => ({ name, id: newestIn(name) })).sort((a, b) => b.id - a.id);
  for (const { name } of newest.slice(LEFT_OF_THESE)) removeLocal(name);
}

const readIds = (value: unknown, most: number) => readList(value, most, readTime) ?? [];

/** The last texts that left, in this order. */
const readLeft = (did: Did) => readIds(readLocalJson(nameOf('left', normalizeDid(did))), MOST_LEFT);

function readCame(from: string): Came {
  const { known, maybeLost, gaps, askedAt } = readFields(readLocalJson(nameOf('came', from))) ?? {};
  return {
    known: readIds(known, MOST_KNOWN),
    maybeLost: readIds(maybeLost, MOST_KNOWN),
    gaps: readList(gaps, MOST_GAPS, readGap) ?? [],
    askedAt: readTime(askedAt),
  };
}

/**
 * What the text with this id has to name, now that it leaves. `own` are the user's messages there. A text that is gone is not named: it has
 * disappeared, or was deleted or unsent.
 */
export function formerOfLeaving(did: Did, id: MessageId, own: readonly ChatMessage[]): MessageId | undefined {
  const left = readLeft(did);
  const place = left.indexOf(id);
  const before = place < 0 ? left : left.slice(0, place);
  const there = own.filter(({ recalled }) => !recalled);
  const sent = there.filter(({ status }) => status !== 'sending' && status !== 'failed').map(sharedIdOf);
  if (sent.includes(id)) {
    // Its reader lacks it, and maybe others that left before it. 0: this app has none of these.
    const known = sent.some((one) => one < id) ? sent : before;
    return Math.max(0, ...known.filter((one) => one < id));
  }
  if (place < 0) keep('left', normalizeDid(did), [...left, id].slice(-MOST_LEFT));
  return before.findLast((one) => there.some((row) => sharedIdOf(row) === one));
}

/** Whether it was encrypted in this session, in whichever tab. */
export const hasLeft = (did: Did, id: MessageId): boolean => readLeft(did).includes(id);

/** Nothing that left before is missed in the next session. */
export const beginTexts = (did: Did): void => keep('left', normalizeDid(did), []);

/**
 * A text has come that names another one. `findGaps` says what is missing if the reader's conversation lacks that one. True when the text
 * came for the first time.
 */
export function noteArrived(
  from: string,
  id: MessageId,
  former: MessageId | undefined,
  findGaps: (former: MessageId) => readonly Gap[],
): boolean {
  const came = readCame(from);
  const { known, maybeLost, gaps } = came;
  if (known.includes(id)) return false;
  const isThere = (one: MessageId) => known.includes(one) && !maybeLost.includes(one);
  const isNoted = !former || isThere(former) || isInGap(gaps, former) || isInGap(gaps, id);
  const newest = Math.max(0, ...known.filter((one) => one < (former ?? 0) && isThere(one)));
  const found = isNoted ? [] : findGaps(former).filter(([, last]) => last > newest);
  keep('came', from, {
    ...came,
    known: [...known, id].slice(isGroupDid(from) ? -MOST_KNOWN_IN_GROUP : -MOST_KNOWN),
    maybeLost: [...maybeLost, id].slice(-MOST_KNOWN_IN_GROUP),
    gaps: found.reduce<Came['gaps']>((all, [after, last]) => withGap(all, [Math.max(after, newest), last]), gaps),
  });
  return true;
}

/** Gaps that touch each other become one. */
function withGap(gaps: readonly Gap[], gap: Gap): readonly Gap[] {
  const all: Gap[] = [];
  for (const [after, last] of [...gaps, gap].sort(([a], [b]) => a - b)) {
    const before = all.at(-1);
    if (before && after <= before[1]) all[all.length - 1] = [before[0], Math.max(before[1], last)];
    else all.push([after, last]);
  }
  const [first, second, ...others] = all;
  return all.length > MOST_GAPS ? [[first![0], second![1]], ...others] : all;
}

/** What is missing of a gap when one of its texts is there: nothing lies between that one and the one that it names. */
function without([after, last]: Gap, id: MessageId, former: MessageId): readonly Gap[] {
  // Its writer's app has nothing older, though something older has come: whether it has lost texts is still to be asked.
  const coveredFrom = former || (after && id - 1);
  const rest: Gap[] = [
    [after, coveredFrom],
    [id, last],
  ];
  return rest.filter(([start, end]) => end > start);
}

/** A text is stored; until then it may be lost with this device. True when it was missing. */
export function noteStored(from: string, id: MessageId, former: MessageId | undefined): boolean {
  const came = readCame(from);
  // Otherwise it was sent before its writer knew that anything is missing. They will send it again, and then name the one before it.
  const isNews = former !== undefined && former < id && isInGap(came.gaps, id);
  const gaps = isNews ? came.gaps.flatMap((gap) => (isInGap([gap], id) ? without(gap, id, former) : [gap])) : came.gaps;
  const maybeLost = came.maybeLost.filter((one) => one !== id);
  if (isNews || maybeLost.length < came.maybeLost.length) keep('came', from, { ...came, maybeLost, gaps });
  return isNews;
}

/**
 * The writers who are to be asked once more, each with the latest text of theirs: the last answer may be lost, or they were away for longer
 * than gateways keep mail.
 */
export function writersToAsk(now: Time): { from: string; latest: MessageId }[] {
  const start = nameOf('came', '');
  return localNames(start).flatMap((name) => {
    const from = name.slice(start.length);
    const came = readCame(from);
    if (!came.gaps.length || Math.abs(now - (came.askedAt ?? 0)) < ASK_EVERY_MS) return [];
    keep('came', from, { ...came, askedAt: now });
    return [{ from, latest: Math.max(...came.known) }];
  });
}

/** In which groups texts are missing that were written between these times, and whose. */
export function membersToHearFrom(since: Time, until: Time): (readonly [GroupId, Did])[] {
  const start = nameOf('came', '');
  return localNames(start).flatMap((name) => {
    const from = name.slice(start.length);
    const { groupId, peerDid } = readReceiptKey(from);
    return groupId && readCame(from).gaps.some(([, last]) => last > since && last <= until)
      ? [[groupId, peerDid] as const]
      : [];
  });
}

/** Which of the user's gaps lie within these. */
export const gapsWithin = (from: string, gaps: readonly Gap[]): readonly Gap[] =>
  readCame(from).gaps.filter(([after, last]) => gaps.some(([start, end]) => after >= start && last <= end));

/** Nobody has what is missing there. */
export function closeGaps(from: string, gaps: readonly Gap[]): void {
  const came = readCame(from);
  const closed = new Set(gapsWithin(from, gaps).map(String));
  if (closed.size) keep('came', from, { ...came, gaps: came.gaps.filter((gap) => !closed.has(String(gap))) });
}

/** Texts that came after later ones had been read: those have been, and these have not. */
export const unseenFrom = (from: string): readonly Gap[] =>
  readList(readLocalJson(nameOf('unseen', from)), MOST_GAPS, readGap) ?? [];
export function noteUnseen(from: string, id: MessageId, former: MessageId | undefined): void {
  const unseen = unseenFrom(from);
  const follows = former !== undefined && former < id && unseen.some(([, last]) => last === former);
  keep('unseen', from, withGap(unseen, [follows ? former : id - 1, id]));
}

function readRefused(from: string): Refused {
  const { ids, stretches } = readFields(readLocalJson(nameOf('refused', from))) ?? {};
  return { ids: readIds(ids, MOST_KNOWN), stretches: readList(stretches, MOST_STRETCHES, readGap) ?? [] };
}

/** The stretches are those of older texts than the ids: a clock that was set right may have numbered later ones in between. */
export function refusedFrom(from: string): Refused {
  const { ids, stretches } = readRefused(from);
  const first = Math.min(...ids);
  const older = stretches.map(([after, last]): Gap => [after, Math.min(last, first - 1)]);
  return { ids, stretches: older.filter(([after, last]) => last > after) };
}

export const wasRefused = (from: string, id: MessageId): boolean => {
  const { ids, stretches } = refusedFrom(from);
  return ids.includes(id) || isInGap(stretches, id);
};

/** Nobody reads it, now or later. To be called before it counts as arrived. */
export function noteRefused(from: string, id: MessageId): void {
  if (wasRefused(from, id)) return;
  const { ids, stretches } = readRefused(from);
  const last = stretches.at(-1);
  // Nothing of theirs has been let in since.
  const goesOn = last && id > last[1] && readCame(from).known.at(-1) === ids.at(-1);
  const next: readonly Gap[] = goesOn ? stretches.with(-1, [last[0], id]) : [...stretches, [id - 1, id]];
  keep('refused', from, { ids: [...ids, id].slice(-MOST_KNOWN), stretches: next.slice(-MOST_STRETCHES) });
}

/** The user has read up to there. True when that is news of some of them. */
export function forgetUnseen(from: string, upTo: MessageId): boolean {
  const unseen = unseenFrom(from);
  if (!unseen.some(([after]) => after < upTo)) return false;
  const left = unseen.filter(([, last]) => last > upTo).map(([after, last]): Gap => [Math.max(after, upTo), last]);
  if (left.length) keep('unseen', from, left);
  else removeLocal(nameOf('unseen', from));
  return true;
}

export const missingFrom = (from: string, upTo: MessageId): readonly Gap[] =>
  readCame(from).gaps.filter(([, last]) => last < upTo);

export const isMissing = (from: string, id: MessageId): boolean => isInGap(readCame(from).gaps, id);

const readLostChanges = (from: string): LostChanges => {
  const { takenAt, until } = readFields(readLocalJson(nameOf('lost changes', from))) ?? {};
  return { takenAt: readIds(takenAt, MOST_LEFT), until: readTime(until) };
};
/** What counted then tells whether their writer may say at this time that they unsent or edited a message. */
export function lostChangesFrom(from: string, at: Time): readonly Time[] {
  const { takenAt, until = at } = readLostChanges(from);
  return at <= until ? takenAt : [];
}
/** `isDoubted`: the gateway doubted its time, so the change counts as made in time. That is noted as 0. */
export function noteLostChange(from: string, at: Time, isDoubted = false): void {
  const [known, takenAt] = [lostChangesFrom(from, at), isDoubted ? 0 : at];
  // It may stay at the gateway for another device, and come with each login.
  if (!known.includes(takenAt)) keep('lost changes', from, { takenAt: [...known, takenAt].slice(-MOST_LEFT) });
}
/** Their writer's app knows the new session by now, and tells of them. */
export function noteHeardHere(from: string, at: Time): void {
  const lost = readLostChanges(from);
  if (!lost.takenAt.length || lost.until) return;
  const newest = Math.max(...lost.takenAt) || at;
  keep('lost changes', from, { ...lost, until: Math.min(at, newest + SILENT_MS) + TOLD_AGAIN_WITHIN_MS });
}
