/** What people do to messages that exist: react, edit, unsend, read. Each operation takes and returns one conversation's list. */
import { sharedNow } from '../foundation/clock';
import { normalizeDid, sameDid, withoutDid } from '../foundation/did';
import type { ChatMessage, Did, MessageId, MessageStatus } from '../foundation/records';
import { plainTextOf } from '../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';

type Messages = readonly ChatMessage[];

/** The id by which both sides know a message: reactions, replies, recalls, edits and receipts name this one. */
export const sharedIdOf = (message: ChatMessage): MessageId => message.claimedId ?? message.id;

/** A message by the id that a peer or the screen names it by. */
const indexOfMessage = (messages: Messages, msgId: MessageId, fits: (message: ChatMessage) => boolean): number => {
  const shared = messages.findIndex((message) => sharedIdOf(message) === msgId && fits(message));
  return shared >= 0 ? shared : messages.findIndex((message) => message.id === msgId && fits(message));
};

/** For those who know a message by the id that both sides use: replies and search. */
export const findMessage = (messages: Messages, msgId: MessageId): ChatMessage | undefined =>
  messages[indexOfMessage(messages, msgId, () => true)];

function changeMessage(
  messages: Messages,
  msgId: MessageId,
  fits: (message: ChatMessage) => boolean,
  change: (message: ChatMessage) => ChatMessage,
): Messages {
  const index = indexOfMessage(messages, msgId, fits);
  return index < 0 ? messages : messages.with(index, change(messages[index]!));
}

/** Each person has one reaction at most; the empty emoji takes it back. */
export function toggleReaction(messages: Messages, msgId: MessageId, did: Did, emoji: string): Messages {
  const me = normalizeDid(did);
  if (!me) return messages;
  return changeMessage(
    messages,
    msgId,
    (message) => !message.isSystem && !message.recalled,
    (message) => {
      const reactions = (message.reactions ?? [])
        .map((reaction) => ({ ...reaction, dids: withoutDid(reaction.dids, me) }))
        .filter((reaction) => reaction.dids.length);
      const same = reactions.find((reaction) => reaction.emoji === emoji);
      if (same) same.dids.push(me);
      else if (emoji) reactions.push({ emoji, dids: [me] });
      return { ...message, reactions: reactions.length ? reactions : undefined };
    },
  );
}

/** Of one message: nobody may fill the others' devices by editing. */
const MOST_VERSIONS = 5;

/** The app's own notices bear the name of the person whom they are about, who must not change them. */
const isOpenTo = (editor: Did) => (message: ChatMessage) =>
  !message.isSystem && !message.recalled && sameDid(message.senderDid, editor);

/** Only the sender's own message, and never an unsent one. What else it carries, such as the message it answers, stays. */
export const applyMessageEdit = (
  messages: Messages,
  msgId: MessageId,
  newText: string,
  editedAt: number | undefined,
  editorDid: Did,
): Messages =>
  changeMessage(messages, msgId, isOpenTo(editorDid), (message) => {
    // It came late: its writer has changed it again since.
    if (editedAt && message.editedAt && editedAt < message.editedAt) return message;
    const envelope = decodeEnvelope(message.text);
    const editHistory = [...(message.editHistory ?? [])];
    if (envelope.body && envelope.body !== newText)
      editHistory.push({
        text: envelope.body,
        editedAt: message.editedAt ?? (message.id > 1e9 ? message.id : sharedNow()),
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

/** Own words are kept until the app closes, for writing them anew. */
export const applyRecall = (messages: Messages, msgId: MessageId, recallerDid: Did): Messages =>
  changeMessage(messages, msgId, isOpenTo(recallerDid), (message) => ({
    ...message,
    recalledText: message.isSelf ? plainTextOf(message) : undefined,
    text: '',
    recalled: true,
    reactions: undefined,
    pinned: false,
    thinkingTrace: undefined,
  }));

const PROGRESS: Record<MessageStatus, number> = { failed: 0, sending: 0, sent: 1, delivered: 2, read: 3 };

/** The one rule for the status of own messages: what the peer has cannot become unsent, and only a failed one starts anew. */
export function advanceStatus(old: MessageStatus | undefined, next: MessageStatus): MessageStatus {
  return old && PROGRESS[next] < PROGRESS[old] ? old : next;
}

/** Whether two copies hold the same message, though one was encrypted anew, changed since, or took another id here. */
export const isSameMessage = (a: ChatMessage, b: ChatMessage): boolean =>
  sameDid(a.senderDid, b.senderDid) &&
  sharedIdOf(a) === sharedIdOf(b) &&
  (a.text === b.text || [a, b].some((message) => message.isEdited || message.recalled));

/** The first id from this one on that no message of the conversation holds. */
export function freeMessageId(taken: ReadonlySet<MessageId>, id: MessageId): MessageId {
  let free = id;
  while (taken.has(free)) free++;
  return free;
}
