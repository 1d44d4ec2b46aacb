/**
 * The map of all conversations, and pure functions to read and change it. Most of them return the same object if nothing changed. The keys
 * are normalised DIDs, but a conversation is also found by its DID in upper case.
 */
import { normalizeDid } from '../foundation/did';
import { entryOf } from '../foundation/entryOf';
import type { ChatMessage, Conversations, Did, MessageId, MessageStatus } from '../foundation/records';
import { trimLargestShares } from '../foundation/trimLargestShares';
import { compareMessages, mergeCausalStreams, withRow } from './messageOrder';
import { advanceStatus } from './messageStatus';

/** How many messages of each kind a conversation keeps. Unread ones have a limit of their own, because thousands may come in one night. */
const DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN = { read: 1_000, unread: 5_000, notices: 1_000 };
export const MAX_SYSTEM_NOTICES_PER_CONVERSATION = DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.notices;
export const MAX_MESSAGES_PER_CONVERSATION =
  DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.read +
  DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.unread +
  DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.notices;
/**
 * Limits how many characters the messages of a conversation have together, with the earlier versions of edited ones. A conversation is
 * stored as a whole. Storing a very long one would block the page, and one that is too large for the database would keep all conversations
 * from being saved.
 */
const MAX_STORED_CHARACTERS_PER_CONVERSATION = 4_000_000;

/** The key of a conversation in `conversations`. If the conversation does not exist yet, this is its normalised DID. */
export function resolveConversationKey(conversations: Conversations, did: Did): Did {
  if (Object.hasOwn(conversations, did)) return did;
  const normal = normalizeDid(did);
  if (Object.hasOwn(conversations, normal)) return normal;
  return Object.keys(conversations).find((key) => normalizeDid(key) === normal) ?? normal;
}

/** Always the same empty list, so that screens which select it are not drawn again. */
const NO_MESSAGES: readonly ChatMessage[] = [];

export const messagesOf = (conversations: Conversations, did: Did): readonly ChatMessage[] =>
  entryOf(conversations, resolveConversationKey(conversations, did)) ?? NO_MESSAGES;

/** Changes the messages of a conversation by `change`. Does nothing if the conversation does not exist. */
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

/**
 * If a conversation has too much text, removes the oldest messages of those people who have written the most text. Returns the same list if
 * nothing has to go.
 */
export const withinLength = (messages: readonly ChatMessage[]): readonly ChatMessage[] =>
  trimLargestShares(messages, MAX_STORED_CHARACTERS_PER_CONVERSATION, {
    ownerOf: ({ senderDid }) => senderDid,
    sizeOf: lengthOf,
  });

type Countable = Pick<ChatMessage, 'isSystem' | 'isUnread' | 'canSyncGroup'>;
/** A message that waits for its decryption key counts as unread, so that no read message is removed to make room for it. */
const kindOf = ({ isSystem, isUnread, canSyncGroup }: Countable) =>
  isSystem ? 'notices' : isUnread || canSyncGroup ? 'unread' : 'read';

/**
 * Keeps the newest messages and the newest notices of a conversation. Notices, read messages and unread messages are counted apart, so that
 * members who join and leave repeatedly do not displace messages. For each of the `added` messages, at most two read ones are removed,
 * because the user may still be reading the oldest. Returns the same list if nothing has to go.
 */
export function newestOf<M extends Countable>(messages: readonly M[], added = Number.POSITIVE_INFINITY): readonly M[] {
  if (
    messages.length <=
    Math.min(DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.read, DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.notices)
  )
    return messages;
  const excess = {
    read: -DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.read,
    unread: -DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.unread,
    notices: -DELETE_OLDEST_MESSAGES_OF_CHAT_IF_MORE_THAN.notices,
  };
  for (const message of messages) excess[kindOf(message)]++;
  excess.read = Math.min(excess.read, 2 * added);
  if (Math.max(...Object.values(excess)) <= 0) return messages;
  return messages.filter((message) => excess[kindOf(message)]-- <= 0);
}

/** Sorts new messages into a conversation. If the conversation already contains all of them, only their status is updated. */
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

/** A cache: the number of unread messages for each list of messages. */
const counted = new WeakMap<readonly ChatMessage[], number>();

export function countUnread(messages: readonly ChatMessage[]): number {
  let count = counted.get(messages);
  if (count === undefined) {
    count = messages.reduce((sum, { isUnread, recalled }) => (isUnread && !recalled ? sum + 1 : sum), 0);
    counted.set(messages, count);
  }
  return count;
}

/** Sets the number of unread messages for a conversation of which only the last messages are loaded. */
export const setUnreadCount = (messages: readonly ChatMessage[], count: number): void =>
  void counted.set(messages, count);

/** Marks all messages of a conversation as read, or only those with the given ids. */
export const markRead = (conversations: Conversations, did: Did, ids?: ReadonlySet<MessageId>): Conversations =>
  updateMessages(conversations, did, (messages) => {
    const isSeen = ({ isUnread, id }: ChatMessage) => isUnread && (!ids || ids.has(id));
    if (!messages.some(isSeen)) return messages;
    return messages.map((message) => (isSeen(message) ? { ...message, isUnread: undefined } : message));
  });

/** Marks one message as unread: the given one, or else the newest. */
export const markUnread = (conversations: Conversations, did: Did, msgId?: MessageId): Conversations =>
  updateMessages(conversations, did, (messages) => {
    const index = msgId === undefined ? messages.length - 1 : messages.findLastIndex(({ id }) => id === msgId);
    const message = messages[index];
    return message && !message.isUnread ? messages.with(index, { ...message, isUnread: true }) : messages;
  });

/** Removes all messages of a conversation. The empty conversation stays, so that its chat is still in the list. */
export const clearConversation = (conversations: Conversations, did: Did): Conversations => ({
  ...removeDidEntry(conversations, did),
  [normalizeDid(did)]: [],
});

/** Removes a person or group from a map whose keys are DIDs. */
export function removeDidEntry<T>(map: Readonly<Record<Did, T>>, did: Did): Readonly<Record<Did, T>> {
  const rest = Object.entries(map).filter(([key]) => normalizeDid(key) !== normalizeDid(did));
  return rest.length === Object.keys(map).length ? map : Object.fromEntries(rest);
}

/**
 * Updates the status of a message that the user has sent. `msgId` is its id on this device or the id by which other people know it. The
 * status only moves forward, so an old report that arrives late changes nothing.
 */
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

const MARK_MESSAGE_IN_NO_OUTBOX_AS_FAILED_AFTER_MS = 60_000;

/**
 * Marks messages of the user as failed if a reload interrupted their sending and they are in no outbox. `waiting`: the ids of all messages
 * in outboxes.
 */
export function failLostSends(
  conversations: Conversations,
  waiting: ReadonlySet<MessageId>,
  now: number,
): Conversations {
  const isLost = ({ isSelf, status, id, claimedId = id }: ChatMessage) =>
    isSelf &&
    status === 'sending' &&
    !waiting.has(id) &&
    !waiting.has(claimedId) &&
    now - id > MARK_MESSAGE_IN_NO_OUTBOX_AS_FAILED_AFTER_MS;
  let result = conversations;
  for (const [did, messages] of Object.entries(conversations))
    for (const message of messages) if (isLost(message)) result = setOutgoingStatus(result, did, message.id, 'failed');
  return result;
}
