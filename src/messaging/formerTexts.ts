/**
 * A receipt covers everything before it, also what a gateway has dropped. So each text to a person names the one that left before it
 * in their session, and whoever lacks that one says so. The numbers of the ratchet don't tell: signals use them, too.
 *
 * Local storage, since a page that is closed has time for nothing else. What is kept of a person who writes is written by the tab
 * that receives, and what is kept of one who reads by the tab that sends.
 */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { normalizeDid } from '../foundation/did';
import { readFields, readList, readWhole } from '../foundation/readers';
import type { Did, MessageId } from '../foundation/records';

const KEY = 'halvex_due_receipts_v1' satisfies LocalKey;
/** Of one person. Nobody waits for more. */
const [MOST_KNOWN, MOST_MISSING] = [100, 30];

/** The last text that left, and the one before it. Older versions of the app would take a text that names another for a new one. */
type Left = { canHear?: boolean; last?: MessageId; before?: MessageId };
type Came = { known: readonly MessageId[]; missing: readonly MessageId[] };

const leftKey = (did: Did) => `${KEY}:left:${normalizeDid(did)}` as const;
const cameKey = (did: Did) => `${KEY}:came:${normalizeDid(did)}` as const;
const unseenKey = (did: Did) => `${KEY}:unseen:${normalizeDid(did)}` as const;

function readLeft(did: Did): Left {
  const { canHear, last, before } = readFields(readLocalJson(leftKey(did))) ?? {};
  return { canHear: canHear === true, last: readWhole(last), before: readWhole(before) };
}

function readCame(did: Did): Came {
  const { known, missing } = readFields(readLocalJson(cameKey(did))) ?? {};
  return {
    known: readList(known, MOST_KNOWN, readWhole) ?? [],
    missing: readList(missing, MOST_MISSING, readWhole) ?? [],
  };
}

/** What the text with this id has to name, now that it leaves. */
export function formerOfLeaving(did: Did, id: MessageId): MessageId | undefined {
  const left = readLeft(did);
  // Encrypted once more, it still follows the same one.
  const before = left.last === id ? left.before : left.last;
  if (left.last !== id) writeLocalJson(leftKey(did), { ...left, last: id, before });
  return left.canHear ? before : undefined;
}

/** Nothing that left before is missed in the next session. */
export const beginTexts = (did: Did): void => void writeLocalJson(leftKey(did), { canHear: readLeft(did).canHear });

/** Their device says what is missing. */
export function noteHearing(did: Did): void {
  const left = readLeft(did);
  if (!left.canHear) writeLocalJson(leftKey(did), { ...left, canHear: true });
}

/** A text has come that names another one. True when it was missing itself until now. */
export function noteArrived(did: Did, id: MessageId, former: MessageId | undefined): boolean {
  const { known, missing } = readCame(did);
  const isLate = missing.includes(id);
  // What is older than all that is known may have come long ago.
  const isOld = known.length > 0 && former !== undefined && former < Math.min(...known);
  const isGap = former !== undefined && !isOld && !known.includes(former);
  const others = missing.filter((one) => one !== id && one !== former);
  writeLocalJson(cameKey(did), {
    known: [...known.filter((one) => one !== id), id].slice(-MOST_KNOWN),
    missing: (isGap ? [...others, former] : others).slice(-MOST_MISSING),
  });
  return isLate;
}

/** Texts that came after later ones had been read: those have been, and these have not. */
export const unseenFrom = (did: Did): readonly MessageId[] =>
  readList(readLocalJson(unseenKey(did)), MOST_KNOWN, readWhole) ?? [];
export const noteUnseen = (did: Did, id: MessageId): void =>
  void writeLocalJson(unseenKey(did), [...unseenFrom(did), id].slice(-MOST_KNOWN));
/** The user has read up to there. True when that is news of some of them. */
export function forgetUnseen(did: Did, upTo: MessageId): boolean {
  const unseen = unseenFrom(did);
  const left = unseen.filter((id) => id > upTo);
  if (left.length < unseen.length) writeLocalJson(unseenKey(did), left);
  return left.length < unseen.length;
}

export const missingFrom = (did: Did, upTo: MessageId): readonly MessageId[] =>
  readCame(did).missing.filter((id) => id < upTo);
