/** Reactions, edits, unsendings and quotes: pure functions that take and return the messages of one conversation. */
import { sharedNow } from '../foundation/clock';
import { isAgentDid, normalizeDid, sameDid, withoutDid } from '../foundation/did';
import type { ChatMessage, Did, MessageId, MessageReaction, Time } from '../foundation/records';
import { messageContent, plainTextOf } from '../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { withRow } from './messageOrder';

type Messages = readonly ChatMessage[];

/** The id by which writer and readers know a message. Reactions, replies, edits, unsendings and receipts refer to it. */
export const sharedIdOf = (message: ChatMessage): MessageId => message.claimedId ?? message.id;

/**
 * The lowest id in a conversation. The first message can have a higher one: a file that was sent after later messages has a new id, but is
 * shown where it was chosen.
 */
export const lowestId = (messages: Messages): MessageId => Math.min(...messages.map(({ id }) => id));

/**
 * When the gateway accepted the message. Readers accept edits and unsendings for a limited time from then on. For the writer's menu, use
 * `changeableSinceOf`.
 */
export const acceptedAtOf = ({ id, takenAt = id }: Pick<ChatMessage, 'id' | 'takenAt'>): number => takenAt;

/**
 * When the time limit for editing and unsending begins on the writer's device. It never begins later there than on the readers' devices.
 * Otherwise the writer's app would allow edits that the readers' apps ignore.
 */
export const changeableSinceOf = (message: Pick<ChatMessage, 'id' | 'takenAt' | 'leftAt'>): number =>
  message.leftAt ?? acceptedAtOf(message);

/** How a signal refers to a message. Reactions may leave out the author. */
export type MessageName = { msgId: MessageId; author?: Did };

/** A cache: for each list of messages, an index by the id that writer and readers share. */
const known = new WeakMap<Messages, Map<MessageId, ChatMessage[]>>();

function messagesBySharedId(messages: Messages): Map<MessageId, ChatMessage[]> {
  const index = known.get(messages) ?? new Map<MessageId, ChatMessage[]>();
  if (known.has(messages)) return index;
  for (const message of messages) {
    if (message.isSystem) continue;
    const id = sharedIdOf(message);
    const others = index.get(id);
    if (others) others.push(message);
    else index.set(id, [message]);
  }
  known.set(messages, index);
  return index;
}

/**
 * The message that a reaction, quote, edit or unsending refers to. Several people's messages may have the same id, because devices create
 * the ids. Never finds notices.
 */
export function findMessage(messages: Messages, { msgId, author }: MessageName): ChatMessage | undefined {
  const all = messagesBySharedId(messages).get(msgId) ?? [];
  const theirs = author ? all.filter(({ senderDid }) => sameDid(senderDid, author)) : all;
  // Other people know an answer of the assistant as a message of the person who asked.
  const isAnswer = (did = '') => isAgentDid(did);
  const fitting = theirs.length ? theirs : all.filter(({ senderDid }) => isAnswer(senderDid) || isAnswer(author));
  return fitting.find(({ id }) => id === msgId) ?? fitting[0];
}

/** Changes a message unless it was unsent. Returns the new list of messages. */
function changeMessage(
  messages: Messages,
  message: ChatMessage | undefined,
  change: (message: ChatMessage) => ChatMessage,
): Messages {
  return !message || message.recalled ? messages : withRow(messages, messages.indexOf(message), change(message));
}

/**
 * Whether a signal can refer to this message. False if its author gave two messages the same id, and a search for this id finds the other
 * message.
 */
export function canBeNamed(messages: Messages, message: ChatMessage): boolean {
  const found = findMessage(messages, { msgId: sharedIdOf(message), author: message.senderDid });
  return !found || found.id === message.id;
}

/** The message with this id if `author` wrote it, for actions that only the author may do. */
export function findOwn(messages: Messages, msgId: MessageId, author: Did): ChatMessage | undefined {
  const message = findMessage(messages, { msgId, author });
  return sameDid(message?.senderDid, author) ? message : undefined;
}

/** Sets a person's only reaction to a message. The empty emoji removes it. */
export function withReaction(all: readonly MessageReaction[] = [], did: Did, emoji: string): MessageReaction[] {
  const reactions = all
    .map((reaction) => ({ ...reaction, dids: withoutDid(reaction.dids, did) }))
    .filter((reaction) => reaction.dids.length);
  const same = reactions.find((reaction) => reaction.emoji === emoji);
  if (same) same.dids.push(did);
  else if (emoji) reactions.push({ emoji, dids: [did] });
  return reactions;
}

/**
 * Adds or removes a reaction to a message. This also works for unsent messages, where reactions are hidden, because the unsending may be
 * undone. `chosenAt`: when the person chose the reaction. A reaction that was chosen before the present one is ignored.
 */
export function toggleReaction(
  messages: Messages,
  name: MessageName,
  did: Did,
  emoji: string,
  { isSelf = false, chosenAt }: { isSelf?: boolean; chosenAt?: Time } = {},
): Messages {
  const by = normalizeDid(did);
  const message = findMessage(messages, name);
  if (!by || !message) return messages;
  if (chosenAt && chosenAt < (message.reactedAt?.[by] ?? 0)) return messages;
  const reactions = withReaction(message.reactions, by, emoji);
  return messages.with(messages.indexOf(message), {
    ...message,
    reactions: reactions.length ? reactions : undefined,
    ...(isSelf && { isUnreacted: !emoji || undefined }),
    ...(chosenAt && { reactedAt: { ...message.reactedAt, [by]: chosenAt } }),
  });
}

/** A message keeps this many earlier versions, so that nobody can fill other people's devices by editing. */
const MAX_EARLIER_VERSIONS_OF_EDITED_MESSAGE = 5;

/**
 * Edits a message, if `editorDid` wrote it and it was not unsent. Quotes and other parts stay. `takenAt`: when the gateway accepted the
 * edit. The former version counts as shown until then, even if the edit's writer claims an earlier time.
 */
export const applyMessageEdit = (
  messages: Messages,
  msgId: MessageId,
  newText: string,
  editedAt: number | undefined,
  editorDid: Did,
  takenAt = sharedNow(),
): Messages =>
  changeMessage(messages, findOwn(messages, msgId, editorDid), (message) => {
    // This edit arrived late: a newer one was already applied.
    if (editedAt && message.editedAt && editedAt < message.editedAt) return message;
    const envelope = decodeEnvelope(message.text);
    const editHistory = [...(message.editHistory ?? [])];
    if (envelope.body && envelope.body !== newText)
      editHistory.push({
        text: envelope.body,
        editedAt: message.editedAt ?? (message.id > 1e9 ? message.id : sharedNow()),
        until: takenAt,
      });
    return {
      ...message,
      // The edited text is always encoded as a message, because a plain text could otherwise be read as a notice of the app.
      text: encodeRichMessage({ ...envelope, id: envelope.id ?? sharedIdOf(message), body: newText }),
      isEdited: true,
      editedAt: editedAt || sharedNow(),
      editHistory: editHistory.length ? editHistory.slice(-MAX_EARLIER_VERSIONS_OF_EDITED_MESSAGE) : undefined,
    };
  });

/** A message as it was shown at a given time; undefined if that version is not kept any more. */
export function asItStood(message: ChatMessage, at: number): ChatMessage | undefined {
  const { editHistory = [] } = message;
  const index = editHistory.findIndex(({ until }) => at < until);
  if (index < 0) return message;
  const isFirstKept = index === 0 && editHistory.length === MAX_EARLIER_VERSIONS_OF_EDITED_MESSAGE;
  if (isFirstKept && editHistory[0]!.editedAt > message.id) return undefined;
  return { ...message, text: encodeRichMessage({ id: sharedIdOf(message), body: editHistory[index]!.text }) };
}

export const isOfflineNotice = (message: ChatMessage): boolean =>
  message.isSystem === true && messageContent(message).control?.kind === 'peer_offline';

const isOnItsWay = ({ isSelf, isSystem, recalled, status }: ChatMessage) =>
  isSelf && !isSystem && !recalled && (status === 'sending' || status === 'sent');

/** Removes notices that say "your friend is offline and gets the message later", if no message is on its way any more. */
export function withoutStaleOfflineNotices(messages: Messages): Messages {
  if (!messages.some(isOfflineNotice) || messages.some(isOnItsWay)) return messages;
  return messages.filter((message) => !isOfflineNotice(message));
}

/** Unsends a message. If the user wrote it, its text is kept until the app closes, so that the user can write it again. */
export const applyRecall = (messages: Messages, msgId: MessageId, recallerDid: Did): Messages =>
  changeMessage(messages, findOwn(messages, msgId, recallerDid), (message) => ({
    ...message,
    recalledText: message.isSelf ? plainTextOf(message) : undefined,
    text: '',
    recalled: true,
    editHistory: undefined,
    pinned: false,
    thinkingTrace: undefined,
  }));

/** When two copies of a message are compared, notices and messages without an id are compared by their text, too. */
const isNameless = ({ isSystem, text }: ChatMessage) => isSystem || decodeEnvelope(text).id === undefined;
const isChanged = ({ recalled, isEdited, editedAt }: ChatMessage) => recalled || isEdited || editedAt !== undefined;

/**
 * Whether `a` and `b` are copies of the same message. All copies of a message have the same author and id. Notices must also have the same
 * text.
 */
export const isSameMessage = (a: ChatMessage, b: ChatMessage): boolean =>
  sameDid(a.senderDid, b.senderDid) &&
  sharedIdOf(a) === sharedIdOf(b) &&
  (a.text === b.text || isChanged(a) || isChanged(b) || (!isNameless(a) && !isNameless(b)));

/** Returns `id` if no message has it yet, otherwise the next higher id that is free. */
export function freeMessageId(taken: ReadonlySet<MessageId>, id: MessageId): MessageId {
  let free = id;
  while (taken.has(free)) free++;
  return free;
}
