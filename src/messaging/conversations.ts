/**
 * The map of all conversations and the operations on it, free of side effects. Each returns a new map, or the same object when
 * nothing changed. Keys are normalised DIDs; lookups also find keys in another letter case.
 */
import { normalizeDid } from '../foundation/did';
import { entryOf } from '../foundation/entryOf';
import type { ChatMessage, Conversations, Did, MessageId, MessageStatus } from '../foundation/records';
import { withinShare } from '../foundation/withinShare';
import { compareMessages, mergeCausalStreams, withRow } from './messageOrder';
import { advanceStatus } from './messageStatus';

/** What is unread has a limit of its own: a night may bring more than a thousand messages. */
const MOST_ROWS = { read: 1_000, unread: 5_000, notices: 1_000 };
export const MOST_NOTICES = MOST_ROWS.notices;
export const MAX_ROWS_PER_CONVERSATION = MOST_ROWS.read + MOST_ROWS.unread + MOST_ROWS.notices;
/**
 * Characters, in all versions of all texts: as many as eight novels have. Each change writes the conversation anew, and nothing else
 * happens in the page meanwhile; a record that is too large for the database would keep all others from being saved, too.
 */
const MAX_LENGTH_OF_CONVERSATION = 4_000_000;

/** The key under which a conversation lies, or will lie. */
export function resolveConversationKey(conversations: Conversations, did: Did): Did {
  if (Object.hasOwn(conversations, did)) return did;
  const normal = normalizeDid(did);
  if (Object.hasOwn(conversations, normal)) return normal;
  return Object.keys(conversations).find((key) => normalizeDid(key) === normal) ?? normal;
}

/** One object, so that a screen which selects it sees no change. */
const NO_MESSAGES: readonly ChatMessage[] = [];

export const messagesOf = (conversations: Conversations, did: Did): readonly ChatMessage[] =>
  entryOf(conversations, resolveConversationKey(conversations, did)) ?? NO_MESSAGES;

/** Puts a list back in place of the old one; nothing happens for a conversation that does not exist. */
export function updateMessages(
  conversations: Conversations,
  did: Did,
  change: (messages: readonly ChatMessage[]) => readonly ChatMessage[],
): Conversations {
  const key = resolveConversationKey(conversations, did);
  const messages = entryOf(conversations, key);
  const next = messages && change(messages);
  return next && next !== messages ? { ...conversations, [key]: next } : conversations;
}

const lengthOf = ({ text, editHistory = [] }: ChatMessage) =>
  editHistory.reduce((sum, former) => sum + former.text.length, text.length);

/** What of a conversation may be kept. The same list when all may stay. */
export const withinLength = (messages: readonly ChatMessage[]): readonly ChatMessage[] =>
  withinShare(messages, MAX_LENGTH_OF_CONVERSATION, { ownerOf: ({ senderDid }) => senderDid, sizeOf: lengthOf });

type Countable = Pick<ChatMessage, 'isSystem' | 'isUnread' | 'canSyncGroup'>;
/** Nobody has read a message that waits for its key, and its place must not drive out others. */
const kindOf = ({ isSystem, isUnread, canSyncGroup }: Countable) =>
  isSystem ? 'notices' : isUnread || canSyncGroup ? 'unread' : 'read';

/**
 * The newest messages and, counted apart, the newest notices. Members who come and go without end would otherwise drive out what people
 * wrote. The same list when all may stay. Opening a chat counts all of it as read, but the user may still be at its beginning: so only two
 * read messages go for each one that was `added`.
 */
export function newestOf<M extends Countable>(messages: readonly M[], added = Number.POSITIVE_INFINITY): readonly M[] {
  if (messages.length <= Math.min(MOST_ROWS.read, MOST_ROWS.notices)) return messages;
  const excess = { read: -MOST_ROWS.read, unread: -MOST_ROWS.unread, notices: -MOST_ROWS.notices };
  for (const message of messages) excess[kindOf(message)]++;
  excess.read = Math.min(excess.read, 2 * added);
  if (Math.max(...Object.values(excess)) <= 0) return messages;
  return messages.filter((message) => excess[kindOf(message)]-- <= 0);
}

/** New messages are put in order; of known ones, when nothing is new, only the status changes. */
export function appendMessages(
  conversations: Conversations,
  did: Did,
  messageOrList: ChatMessage | readonly ChatMessage[],
): Conversations {
  const incoming = 'id' in messageOrList ? [messageOrList] : messageOrList;
  if (!incoming.length) return conversations;
  const key = resolveConversationKey(conversations, did);
  const existing = entryOf(conversations, key) ?? [];
  const ids = new Set(existing.map((message) => message.id));
  const fresh = incoming.filter((message) => !ids.has(message.id));

  if (!fresh.length) {
    let changed = false;
    const list = existing.map((message) => {
      const status = incoming.find(({ id }) => id === message.id)?.status;
      if (!status || status === message.status) return message;
      changed = true;
      return { ...message, status };
    });
    return changed ? { ...conversations, [key]: list } : conversations;
  }
  const last = existing.at(-1);
  const isNext = fresh.length === 1 && (!last || compareMessages(last, fresh[0]!) < 0);
  const merged = isNext ? [...existing, ...fresh] : mergeCausalStreams(existing, fresh);
  return { ...conversations, [key]: withinLength(newestOf(merged, fresh.length)) };
}

/** Whole conversations of a backup replace those of the same DID. */
export function mergeConversationMaps(current: Conversations, incoming: Conversations): Conversations {
  const merged: Record<Did, readonly ChatMessage[]> = { ...current };
  for (const [did, messages] of Object.entries(incoming)) {
    const key = normalizeDid(did) || did;
    const old = resolveConversationKey(merged, key);
    if (old !== key) delete merged[old];
    merged[key] = messages;
  }
  return merged;
}

/** Per unchanged conversation. */
const counted = new WeakMap<readonly ChatMessage[], number>();

export function countUnread(messages: readonly ChatMessage[]): number {
  let count = counted.get(messages);
  if (count === undefined) {
    count = messages.reduce((sum, { isUnread, recalled }) => (isUnread && !recalled ? sum + 1 : sum), 0);
    counted.set(messages, count);
  }
  return count;
}

/** Says how many are unread in a conversation whose end alone is there. */
export const setUnreadCount = (messages: readonly ChatMessage[], count: number): void =>
  void counted.set(messages, count);

/** All of it, or certain rows. */
export const markRead = (conversations: Conversations, did: Did, ids?: ReadonlySet<MessageId>): Conversations =>
  updateMessages(conversations, did, (messages) => {
    const isSeen = ({ isUnread, id }: ChatMessage) => isUnread && (!ids || ids.has(id));
    if (!messages.some(isSeen)) return messages;
    return messages.map((message) => (isSeen(message) ? { ...message, isUnread: undefined } : message));
  });

/** One message, the newest unless another is named. */
export const markUnread = (conversations: Conversations, did: Did, msgId?: MessageId): Conversations =>
  updateMessages(conversations, did, (messages) => {
    const index = msgId === undefined ? messages.length - 1 : messages.findLastIndex(({ id }) => id === msgId);
    const message = messages[index];
    return message && !message.isUnread ? messages.with(index, { ...message, isUnread: true }) : messages;
  });

/** Leaves an empty conversation, so that the chat stays in the list. */
export const clearConversation = (conversations: Conversations, did: Did): Conversations => ({
  ...removeDidEntry(conversations, did),
  [normalizeDid(did)]: [],
});

/** Removes somebody from any map keyed by DID. */
export function removeDidEntry<T>(map: Readonly<Record<Did, T>>, did: Did): Readonly<Record<Did, T>> {
  const rest = Object.entries(map).filter(([key]) => normalizeDid(key) !== normalizeDid(did));
  return rest.length === Object.keys(map).length ? map : Object.fromEntries(rest);
}

/** What became of an own message, which another tab may have put elsewhere. A late report never lowers its status. */
export const setOutgoingStatus = (
  conversations: Conversations,
  did: Did,
  msgId: MessageId,
  status: MessageStatus,
): Conversations =>
  updateMessages(conversations, did, (messages) => {
    const own = messages.filter(({ isSelf }) => isSelf);
    const message = own.find(({ id }) => id === msgId) ?? own.find(({ claimedId }) => claimedId === msgId);
    const next = message && advanceStatus(message.status, status);
    if (!message || next === message.status) return messages;
    const known = next === 'sent' ? message.reported : undefined;
    return withRow(messages, messages.indexOf(message), { ...message, status: known ?? next, reported: undefined });
  });

const LOST_AFTER_MS = 60_000;

/** A text that a reload cut off, and that waits nowhere, will never be sent by itself. `waiting` are the ids in outboxes. */
export function failLostSends(
  conversations: Conversations,
  waiting: ReadonlySet<MessageId>,
  now: number,
): Conversations {
  const isLost = ({ isSelf, status, id, claimedId = id }: ChatMessage) =>
    isSelf && status === 'sending' && !waiting.has(id) && !waiting.has(claimedId) && now - id > LOST_AFTER_MS;
  let result = conversations;
  for (const [did, messages] of Object.entries(conversations))
    for (const message of messages) if (isLost(message)) result = setOutgoingStatus(result, did, message.id, 'failed');
  return result;
}
