/** What people do to messages that exist: react, edit, unsend, read. Each operation takes and returns one conversation's list. */
import { sharedNow } from '../foundation/clock';
import { isAgentDid, normalizeDid, sameDid, withoutDid } from '../foundation/did';
import type { ChatMessage, Did, MessageId, MessageReaction, Time } from '../foundation/records';
import { messageContent, plainTextOf } from '../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { withRow } from './messageOrder';

type Messages = readonly ChatMessage[];

/** The id by which both sides know a message: reactions, replies, recalls, edits and receipts name this one. */
export const sharedIdOf = (message: ChatMessage): MessageId => message.claimedId ?? message.id;

/** When the gateway took it. Writer and readers judge by this whether it was unsent or edited in time. */
export const sentAtOf = ({ id, takenAt = id }: Pick<ChatMessage, 'id' | 'takenAt'>): number => takenAt;

/** From when on its writer has time to unsend or edit it. Never later than for its readers: they would refuse it without a word. */
export const leftAtOf = (message: Pick<ChatMessage, 'id' | 'takenAt' | 'leftAt'>): number =>
  message.leftAt ?? sentAtOf(message);

/** How people's devices name a message to each other. A reaction may name the id alone. */
export type MessageName = { msgId: MessageId; author?: Did };

/** Per unchanged conversation, by the ids that both sides know. */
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
 * The message that somebody speaks of: whatever reacts, quotes, edits or unsends asks here, and so does whoever judges that. Ids are
 * made by devices, so several people's messages may bear the same one. Never one of the app's own notices.
 */
export function findMessage(messages: Messages, { msgId, author }: MessageName): ChatMessage | undefined {
  const all = messagesBySharedId(messages).get(msgId) ?? [];
  const theirs = author ? all.filter(({ senderDid }) => sameDid(senderDid, author)) : all;
  // Others know an answer of the assistant as the message of whoever asked.
  const isAnswer = (did = '') => isAgentDid(did);
  const fitting = theirs.length ? theirs : all.filter(({ senderDid }) => isAnswer(senderDid) || isAnswer(author));
  return fitting.find(({ id }) => id === msgId) ?? fitting[0];
}

/** Nothing happens to what was unsent. */
function changeMessage(
  messages: Messages,
  message: ChatMessage | undefined,
  change: (message: ChatMessage) => ChatMessage,
): Messages {
  return !message || message.recalled ? messages : withRow(messages, messages.indexOf(message), change(message));
}

/** Whether others would find the same one: somebody may have given two of their messages one id. */
export function canBeNamed(messages: Messages, message: ChatMessage): boolean {
  const found = findMessage(messages, { msgId: sharedIdOf(message), author: message.senderDid });
  return !found || found.id === message.id;
}

/** Finds a message for something that only its author may do with it. */
export function findOwn(messages: Messages, msgId: MessageId, author: Did): ChatMessage | undefined {
  const message = findMessage(messages, { msgId, author });
  return sameDid(message?.senderDid, author) ? message : undefined;
}

/** Each person has one reaction at most; the empty emoji takes it back. */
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
 * Also of what was unsent, where none are shown: it may come back, since its readers were told too late. `takenAt`: when the gateway took
 * that of somebody else.
 */
export function toggleReaction(
  messages: Messages,
  name: MessageName,
  did: Did,
  emoji: string,
  { isSelf = false, takenAt }: { isSelf?: boolean; takenAt?: Time } = {},
): Messages {
  const by = normalizeDid(did);
  const message = findMessage(messages, name);
  if (!by || !message) return messages;
  if (takenAt && takenAt < (message.reactedAt?.[by] ?? 0)) return messages;
  const reactions = withReaction(message.reactions, by, emoji);
  return messages.with(messages.indexOf(message), {
    ...message,
    reactions: reactions.length ? reactions : undefined,
    ...(isSelf && { isUnreacted: !emoji || undefined }),
    ...(takenAt && { reactedAt: { ...message.reactedAt, [by]: takenAt } }),
  });
}

/** So many former versions of a message are kept: nobody may fill the others' devices by editing. */
const MOST_VERSIONS = 5;

/**
 * Only the sender's own message, and never an unsent one. What else it carries, such as the message it answers, stays. `takenAt` is
 * when the gateway had it: nobody can have read it before, whatever the sender says.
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
    // It came late: its writer has changed it again since.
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
      // Always in an envelope, or the new text could pass for one of the app's own notices.
      text: encodeRichMessage({ ...envelope, id: envelope.id ?? sharedIdOf(message), body: newText }),
      isEdited: true,
      editedAt: editedAt || sharedNow(),
      editHistory: editHistory.length ? editHistory.slice(-MOST_VERSIONS) : undefined,
    };
  });

/** A message as it stood at a time. Undefined when that version is not kept any more. */
export function asItStood(message: ChatMessage, at: number): ChatMessage | undefined {
  const { editHistory = [] } = message;
  const index = editHistory.findIndex(({ until }) => at < until);
  if (index < 0) return message;
  const isFirstKept = index === 0 && editHistory.length === MOST_VERSIONS;
  if (isFirstKept && editHistory[0]!.editedAt > message.id) return undefined;
  return { ...message, text: encodeRichMessage({ id: sharedIdOf(message), body: editHistory[index]!.text }) };
}

export const isOfflineNotice = (message: ChatMessage): boolean =>
  message.isSystem === true && messageContent(message).control?.kind === 'peer_offline';

const isOnItsWay = ({ isSelf, isSystem, recalled, status }: ChatMessage) =>
  isSelf && !isSystem && !recalled && (status === 'sending' || status === 'sent');

/** Without the word that somebody away gets the user's message later, where there is none any more that they could get. */
export function withoutVainNotices(messages: Messages): Messages {
  if (!messages.some(isOfflineNotice) || messages.some(isOnItsWay)) return messages;
  return messages.filter((message) => !isOfflineNotice(message));
}

/** Own words are kept until the app closes, for writing them anew. */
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

/** Notices, and what came without an id, have no name of their own: there the words count, too. */
const isNameless = ({ isSystem, text }: ChatMessage) => isSystem || decodeEnvelope(text).id === undefined;
const isChanged = ({ recalled, isEdited, editedAt }: ChatMessage) => recalled || isEdited || editedAt !== undefined;

/** Whether two copies hold the same message: its writer gives each an id, which never changes. */
export const isSameMessage = (a: ChatMessage, b: ChatMessage): boolean =>
  sameDid(a.senderDid, b.senderDid) &&
  sharedIdOf(a) === sharedIdOf(b) &&
  (a.text === b.text || isChanged(a) || isChanged(b) || (!isNameless(a) && !isNameless(b)));

/** The first id from this one on that no message of the conversation holds. */
export function freeMessageId(taken: ReadonlySet<MessageId>, id: MessageId): MessageId {
  let free = id;
  while (taken.has(free)) free++;
  return free;
}
