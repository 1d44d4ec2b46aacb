/**
 * What may be done with a message. The menu uses these rules. When the user then unsends or edits a message, the app checks again whether
 * there is still time for it.
 */
import { isAgentDid } from '../foundation/did';
import type { ChatMessage, Contact } from '../foundation/records';
import { MAX_EDIT_LENGTH } from '../protocol/controlMessage';
import { isFilePending, messageContent, plainTextOf } from '../protocol/messageContent';
import { withinEditWindow, withinRecallWindow } from '../protocol/messageEnvelope';
import { changeableSinceOf } from './messageReducers';

const isOwn = ({ isSelf, isSystem, recalled }: ChatMessage) => isSelf && !isSystem && !recalled;

/** An answer of the assistant in a group is sent as a message of the person who asked, so that person can unsend it. */
export const isAnswerToGroup = ({ senderDid, recalled }: ChatMessage, thread?: Contact): boolean =>
  Boolean(thread?.isGroup) && isAgentDid(senderDid) && !recalled;

/** True while a message is being sent and it is unknown whether the gateway has it. */
const isBeingSent = ({ status, takenAt }: ChatMessage) => status === 'sending' && takenAt === undefined;

/**
 * Whether a message can still be unsent or edited. The time for this begins when the gateway accepts the message. If the gateway accepts an
 * edit or unsending too late all the same, the app undoes it.
 */
export const isRecallInTime = (message: ChatMessage, now: number): boolean =>
  isBeingSent(message) || withinRecallWindow(changeableSinceOf(message), now);
export const isEditInTime = (message: ChatMessage, now: number): boolean =>
  isBeingSent(message) || withinEditWindow(changeableSinceOf(message), now);

export const canRecall = (message: ChatMessage, now: number, thread?: Contact): boolean =>
  (isOwn(message) || isAnswerToGroup(message, thread)) && (isFilePending(message) || isRecallInTime(message, now));

/** Whether the user may edit a message. Attachments, cards and very long messages cannot be edited. */
export function canEdit(message: ChatMessage, now: number): boolean {
  const text = plainTextOf(message);
  return isOwn(message) && isEditInTime(message, now) && text !== undefined && text.length <= MAX_EDIT_LENGTH;
}

/**
 * Whether the user may forward a message. Notices and attachments that are still being uploaded cannot be forwarded. Neither can large
 * files, because only the device that offered them has them.
 */
export function canForward(message: ChatMessage): boolean {
  const { control, pendingMedia, card } = messageContent(message);
  const isPassedOn = !control && !pendingMedia && card?.type !== 'p2p_file_offer_v1';
  return !message.recalled && !message.isSystem && isPassedOn;
}

/** True for messages that were unsent or will disappear. Their text must not live on in quotes. */
export const isTemporary = ({ recalled, expireAt }: Pick<ChatMessage, 'recalled' | 'expireAt'>): boolean =>
  recalled === true || expireAt !== undefined;
