/** Defines how conversations are stored, and joins the copies of several tabs. */
import { isAgentDid, normalizeDid, toDidSet } from '../../foundation/did';
import { MAX_VALID_TIMESTAMP_MS, numberInRange, readFields } from '../../foundation/readers';
import type { ChatMessage, Conversations, Did } from '../../foundation/records';
import { isFilePending } from '../../protocol/messageContent';
import { compareMessages, sortMessagesCausally } from '../messageOrder';
import { findMessage, isSameMessage, sharedIdOf, withReaction } from '../messageReducers';
import { advanceStatus } from '../messageStatus';
import { placeMessages, withoutReplaced } from '../placeMessages';
import { asIs, storedRecords, whenFilled, whenTrue } from './storedRecords';

type Thread = readonly ChatMessage[];

/**
 * A message without the fields that exist only while the app runs. The compiler reports a new field that is missing in the table below or
 * in `readStoredMessage`.
 */
export type StoredMessage = Omit<ChatMessage, 'recalledText' | 'thinkingTrace'>;

/**
 * Joins reactions person by person, because two tabs may have received those of different people at the same moment. Of two reactions of
 * the same person, the one that was chosen last counts.
 */
function joinReactions(
  before: ChatMessage | undefined,
  mine: ChatMessage,
  theirs: ChatMessage,
): Pick<ChatMessage, 'reactions' | 'reactedAt'> {
  const byPerson = ({ reactions = [] }: ChatMessage) =>
    new Map(reactions.flatMap(({ emoji, dids }) => dids.map((did) => [did, emoji] as const)));
  const [old, my] = [before ? byPerson(before) : new Map<Did, string>(), byPerson(mine)];
  const reactedAt = { ...theirs.reactedAt };
  let joined = theirs.reactions ?? [];
  for (const did of new Set([...old.keys(), ...my.keys(), ...Object.keys(mine.reactedAt ?? {})])) {
    const [myTime, theirTime] = [mine.reactedAt?.[did] ?? 0, reactedAt[did] ?? 0];
    if (myTime < theirTime || (myTime === theirTime && my.get(did) === old.get(did))) continue;
    joined = withReaction(joined, did, my.get(did) ?? '');
    if (myTime) reactedAt[did] = myTime;
  }
  return {
    reactions: joined.length ? joined : undefined,
    reactedAt: Object.keys(reactedAt).length ? reactedAt : undefined,
  };
}

/** Keep the latest edit or unsending. The other tab may have stored the message without it. */
function saidLast(mine: ChatMessage, theirs: ChatMessage, before?: ChatMessage): Partial<ChatMessage> {
  const { text, recalled, isEdited, editedAt, editHistory } = mine;
  // The other tab may have undone this edit or unsending, because it came too late.
  const isOld = before !== undefined && before.editedAt === editedAt && before.recalled === recalled;
  const isLater = recalled || (!theirs.recalled && (editedAt ?? 0) > (theirs.editedAt ?? 0));
  return isLater && !isOld ? { text, recalled, isEdited, editedAt, editHistory } : {};
}

/**
 * The text and `expireAt` of a message with a file. If one tab has already uploaded the file, that tab's version is used: its text contains
 * the file's address, and the time of a disappearing message begins after the upload.
 */
function textOf(joined: ChatMessage, copies: readonly ChatMessage[]): Pick<ChatMessage, 'text' | 'expireAt'> {
  const { text, expireAt } = (isFilePending(joined) && copies.find((copy) => !isFilePending(copy))) || joined;
  return { text, expireAt };
}

/**
 * Whether `a` and `b` are the same message of the user, before and after the upload of its file. The upload can change the id by which
 * readers know the message, but not its id on this device.
 */
const isSameUpload = (a: ChatMessage, b: ChatMessage): boolean =>
  a.id === b.id && a.isSelf && b.isSelf && (isFilePending(a) || isFilePending(b));

/** Combines the status of a message in two tabs: one may know that it was sent, and the other that it was read. */
function statusOf(mine: ChatMessage, { status, reported }: ChatMessage): Pick<ChatMessage, 'status' | 'reported'> {
  const known = status && mine.status && advanceStatus(mine.status, status);
  if (!known) return {};
  const hasLeft = known !== 'sending' && known !== 'failed';
  return hasLeft && reported ? { status: advanceStatus(known, reported), reported: undefined } : { status: known };
}

const records = storedRecords<ChatMessage>(
  {
    id: asIs,
    claimedId: asIs,
    mayHaveLeft: whenTrue,
    takenAt: asIs,
    leftAt: asIs,
    sender: asIs,
    senderDid: asIs,
    text: asIs,
    time: asIs,
    isSelf: asIs,
    isSystem: whenTrue,
    needsSafetyCheck: whenTrue,
    canResetSession: whenTrue,
    canSyncGroup: whenTrue,
    groupId: asIs,
    causalEntry: asIs,
    status: asIs,
    reported: asIs,
    readByDids: whenFilled,
    reactions: whenFilled,
    reactedAt: asIs,
    isUnreacted: whenTrue,
    pinned: whenTrue,
    cameLater: whenTrue,
    isUnread: whenTrue,
    expireAt: asIs,
    recalled: whenTrue,
    isEdited: whenTrue,
    isChangeWaiting: whenTrue,
    editedAt: (editedAt) => editedAt || undefined,
    editHistory: whenFilled,
    recalledText: null,
    thinkingTrace: null,
  },
  (message) => message.id,
  (given, mine, theirs, before) => {
    const joined = { ...given, ...saidLast(mine, theirs, before) };
    return {
      ...joined,
      ...textOf(joined, [mine, theirs]),
      ...statusOf(mine, joined),
      ...joinReactions(before, mine, theirs),
      // A message that a person has read stays read by that person, so join the lists of readers.
      ...((theirs.readByDids || mine.readByDids) && {
        readByDids: [...toDidSet([...(theirs.readByDids ?? []), ...(mine.readByDids ?? [])])],
      }),
      // The message is read if the user has read it in one of the tabs.
      ...(!before && { isUnread: mine.isUnread && theirs.isUnread }),
    };
  },
);

export const toStoredThread = (messages: Thread): ChatMessage[] => messages.map(records.toStored);
export const isStoredAlike = records.isAlike;

/** Whether a stored value is a message. Invalid messages are left out, so that the rest of the conversation can still be read. */
const isMessage = (value: unknown): value is ChatMessage =>
  numberInRange(readFields(value)?.id, 0, MAX_VALID_TIMESTAMP_MS) !== null;

/** A cache of conversations that are known to be sorted and without invalid messages, so that a save checks only changed ones. */
const tidy = new WeakSet<Thread>();

/** Sorts messages and removes invalid and duplicate ones. Returns the same list if nothing changes. */
function tidyThread(given: readonly unknown[]): Thread {
  if (tidy.has(given as Thread)) return given as Thread;
  const messages = given.every(isMessage) ? given : given.filter(isMessage);
  const inOrder = messages.every((message, i) => !i || compareMessages(messages[i - 1]!, message) < 0);
  const sorted = inOrder ? messages : sortMessagesCausally(messages);
  const ids = new Set(sorted.map(({ id }) => id));
  const thread = ids.size === sorted.length ? sorted : sorted.filter(({ id }) => ids.delete(id));
  tidy.add(thread);
  return thread;
}

/** Reads stored conversations under normalised DIDs. Chats with the assistant are left out, because they are never stored. */
export function normalizeConversations(map: unknown): Conversations {
  const result: Record<Did, Thread> = {};
  for (const [key, messages] of Object.entries(map && typeof map === 'object' ? map : {})) {
    const did = normalizeDid(key);
    if (!Array.isArray(messages) || !did || isAgentDid(did)) continue;
    result[did] = tidyThread(result[did] ? [...result[did], ...messages] : messages);
  }
  return result;
}

/**
 * Joins this tab's version of a conversation with the changes of other tabs. Returns `mine` if there are none, and undefined if the
 * conversation was deleted.
 */
export function joinThread(
  knownBefore: Thread | undefined,
  storedNow: Thread | undefined,
  mine: Thread | undefined,
): Thread | undefined {
  // Another tab may have stored the placeholder of a message that this tab already shows.
  const [before, theirs] = [knownBefore, storedNow].map((rows) => rows && withoutReplaced(rows, mine ?? []));
  const known = new Set(before?.map((message) => message.id));
  const added = theirs?.filter((message) => !known.has(message.id)) ?? [];
  const stored = new Map(added.map((message) => [message.id, message]));
  /**
   * If another tab has stored this message under another id, returns it with that id. Null if the message's id already belongs to a
   * different stored one.
   */
  function place(message: ChatMessage): ChatMessage | null {
    if (known.has(message.id)) return message;
    const same = findMessage(added, { msgId: sharedIdOf(message), author: message.senderDid });
    if (same && same.id !== message.id && isSameMessage(same, message))
      return { ...message, id: same.id, claimedId: same.claimedId };
    const there = stored.get(message.id);
    return there && !isSameMessage(there, message) && !isSameUpload(there, message) ? null : message;
  }
  const placed = (added.length && mine?.map(place)) || [];
  const clashes = mine?.filter((_, i) => placed[i] === null) ?? [];
  const isMoved = placed.some((message, i) => message !== mine?.[i]);
  const own = isMoved ? placed.filter((message) => message !== null) : mine;

  const joined = tidyThread(records.join(before ?? [], theirs ?? [], own ?? []));
  if (clashes.length) return placeMessages({ joined }, 'joined', clashes).joined;
  const exists = joined.length || (before ? theirs && mine : (theirs ?? mine));
  return exists ? joined : undefined;
}

/**
 * Adds the changes that other tabs have made between `before` and `theirs` to this tab's conversations. Returns `mine` if there are none.
 * When the stored conversations have just loaded, `before` is empty, so messages that arrived meanwhile are kept.
 */
export function joinConversations(before: Conversations, theirs: Conversations, mine: Conversations): Conversations {
  if (mine === before) return theirs;
  const joined: Record<Did, Thread> = { ...mine };
  let changed = false;
  for (const did of new Set([...Object.keys(before), ...Object.keys(theirs)])) {
    if (before[did] === theirs[did]) continue;
    const thread = mine[did] === before[did] ? theirs[did] : joinThread(before[did], theirs[did], mine[did]);
    if (thread === mine[did]) continue;
    if (thread) joined[did] = thread;
    else delete joined[did];
    changed = true;
  }
  return changed ? joined : mine;
}
