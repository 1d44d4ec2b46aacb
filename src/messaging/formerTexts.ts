/**
 * A receipt covers everything before it, also what a gateway has dropped. So each text names the one of its writer that left before
 * it in the same conversation, and whoever lacks that one says so. The numbers of the ratchet don't tell: signals use them, too.
 *
 * Local storage, since a page that is closed has time for nothing else. What is kept of a person who writes is written by the tab
 * that receives, and what is kept of one who reads by the tab that sends. `from` is who writes: a person, or a member of a group.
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
import type { Did, MessageId } from '../foundation/records';
import { type Gap, isInGap, readGap } from '../protocol/controls/messageControls';

const KEY = 'halvex_due_receipts_v1' satisfies LocalKey;
/** So many texts of one person are known to have come, and so many to be missing. Nobody waits for more. */
const [MOST_KNOWN, MOST_MISSING] = [100, 30];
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

/** The last texts that left, and those of them that may leave once more. */
type Left = { ids: readonly MessageId[]; again: readonly MessageId[] };
type Came = { known: readonly MessageId[]; missing: readonly MessageId[] };
/** While their writer was blocked: the last ones, and all of them in stretches. */
type Refused = { ids: readonly MessageId[]; stretches: readonly Gap[] };

type Kind = 'left' | 'came' | 'unseen' | 'refused';
const nameOf = (kind: Kind, did: string) => `${KEY}:${kind}:${did}` as const;

/** The newest id that is kept there: ids are times. */
const newestIn = (name: LocalName) => Math.max(0, ...(readLocal(name)?.match(/\d+/g) ?? []).map(Number));

function keep(kind: Kind, did: string, value: Left | Came | Refused | readonly MessageId[]): void {
  const isNew = readLocal(nameOf(kind, did)) === null;
  writeLocalJson(nameOf(kind, did), value);
  if (!isNew) return;
  const start = nameOf(kind, '');
  const alike = localNames(start).filter((name) => isGroupDid(name.slice(start.length)) === isGroupDid(did));
  if (alike.length <= MOST_KEPT) return;
  const newest = alike.map((name) => ({ name, id: newestIn(name) })).sort((a, b) => b.id - a.id);
  for (const { name } of newest.slice(LEFT_OF_THESE)) removeLocal(name);
}

const keepLeft = (did: Did, left: Left) => keep('left', normalizeDid(did), left);

const readIds = (value: unknown, most: number) => readList(value, most, readTime) ?? [];

function readLeft(did: Did): Left {
  const { ids, again } = readFields(readLocalJson(nameOf('left', normalizeDid(did)))) ?? {};
  return { ids: readIds(ids, MOST_LEFT), again: readIds(again, MOST_LEFT) };
}

function readCame(from: string): Came {
  const { known, missing } = readFields(readLocalJson(nameOf('came', from))) ?? {};
  return { known: readIds(known, MOST_KNOWN + MOST_MISSING), missing: readIds(missing, MOST_MISSING) };
}

/** The newest that came of those before it: what lies between them may be missing as well. */
const lastBefore = (id: MessageId, known: readonly MessageId[]) => Math.max(0, ...known.filter((one) => one < id));

/** What the text with this id has to name, now that it leaves. */
export function formerOfLeaving(did: Did, id: MessageId): MessageId | undefined {
  const left = readLeft(did);
  const place = left.ids.indexOf(id);
  if (place < 0) {
    const andThis = (all: readonly MessageId[]) => [...all, id].slice(-MOST_LEFT);
    keepLeft(did, { ids: andThis(left.ids), again: isGroupDid(did) ? andThis(left.again) : [] });
  }
  // Encrypted once more, it still follows the same one.
  return place === 0 ? undefined : left.ids.at(place < 0 ? -1 : place - 1);
}

/** Whether it was encrypted in this session, in whichever tab. */
export const hasLeft = (did: Did, id: MessageId): boolean => readLeft(did).ids.includes(id);

/** Nothing that left before is missed in the next session. */
export const beginTexts = (did: Did): void => keepLeft(did, { ids: [], again: [] });

/** Somebody new is in the group. What left before is not for them, whoever asks for it. */
export function keepToMembers(groupId: Did): void {
  const left = readLeft(groupId);
  if (left.again.length) keepLeft(groupId, { ...left, again: [] });
}
export const mayLeaveAgain = (groupId: Did, id: MessageId): boolean => readLeft(groupId).again.includes(id);

/** A text has come that names another one, which the reader may have or not. True when it came for the first time. */
export function noteArrived(
  from: string,
  id: MessageId,
  former: MessageId | undefined,
  canLack: (former: MessageId) => boolean,
): boolean {
  const { known, missing } = readCame(from);
  if (known.includes(id)) return false;
  const isGap = former !== undefined && ![...known, ...missing].includes(former) && canLack(former);
  const gaps = (isGap ? [...missing, former] : missing).slice(-MOST_MISSING);
  const borders = gaps.map((last) => lastBefore(last, known));
  const newest = [...known, id].slice(isGroupDid(from) ? -MOST_KNOWN_IN_GROUP : -MOST_KNOWN);
  keep('came', from, {
    known: [...known.filter((one) => borders.includes(one) && !newest.includes(one)), ...newest],
    missing: gaps,
  });
  return true;
}

/** Until then it may be lost with this device. True when it was missing. */
export function noteStored(from: string, id: MessageId): boolean {
  const came = readCame(from);
  const missing = came.missing.filter((one) => one !== id);
  if (missing.length < came.missing.length) keep('came', from, { ...came, missing });
  return missing.length < came.missing.length;
}

/** Texts that came after later ones had been read: those have been, and these have not. */
export const unseenFrom = (from: string): readonly MessageId[] =>
  readIds(readLocalJson(nameOf('unseen', from)), MOST_KNOWN);
export const noteUnseen = (from: string, id: MessageId): void =>
  keep('unseen', from, [...unseenFrom(from), id].slice(-MOST_KNOWN));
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
  const left = unseen.filter((id) => id > upTo);
  if (!left.length) removeLocal(nameOf('unseen', from));
  else if (left.length < unseen.length) keep('unseen', from, left);
  return left.length < unseen.length;
}

export function missingFrom(from: string, upTo: MessageId): readonly Gap[] {
  const { known, missing } = readCame(from);
  return missing.filter((id) => id < upTo).map((last) => [lastBefore(last, known), last]);
}
