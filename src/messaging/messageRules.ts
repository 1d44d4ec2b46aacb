/** What may be done with a message. The menu offers no more, and the actions themselves check the time again. */
import { isAgentDid } from '../foundation/did';
import type { ChatMessage, Contact } from '../foundation/records';
import { MAX_EDIT_LENGTH } from '../protocol/controlMessage';
import { isFilePending, messageContent, plainTextOf } from '../protocol/messageContent';
import { withinEditWindow, withinRecallWindow } from '../protocol/messageEnvelope';
import { leftAtOf } from './messageReducers';

const isOwn = ({ isSelf, isSystem, recalled }: ChatMessage) => isSelf && !isSystem && !recalled;

/** The assistant's answers stand in a group as messages of whoever asked, so that person can unsend them. */
export const isAnswerToGroup = ({ senderDid, recalled }: ChatMessage, thread?: Contact): boolean =>
  Boolean(thread?.isGroup) && isAgentDid(senderDid) && !recalled;

/** The gateway may have it or not. */
const isBeingSent = ({ status, takenAt }: ChatMessage) => status === 'sending' && takenAt === undefined;

/**
 * Whether there is still time to unsend or edit a message. The time begins when the gateway takes it, so it is not over before that. If the
 * gateway turns out to have had the message for too long, the change is undone.
 */
export const isRecallInTime = (message: ChatMessage, now: number): boolean =>
  isBeingSent(message) || withinRecallWindow(leftAtOf(message), now);
export const isEditInTime = (message: ChatMessage, now: number): boolean =>
  isBeingSent(message) || withinEditWindow(leftAtOf(message), now);

export const canRecall = (message: ChatMessage, now: number, thread?: Contact): boolean =>
  (isOwn(message) || isAnswerToGroup(message, thread)) && (isFilePending(message) || isRecallInTime(message, now));

/** Attachments and cards cannot be edited, nor texts that are longer than an edit may be. */
export function canEdit(message: ChatMessage, now: number): boolean {
  const text = plainTextOf(message);
  return isOwn(message) && isEditInTime(message, now) && text !== undefined && text.length <= MAX_EDIT_LENGTH;
}

/**
 * Not while its attachment is still being sent, and never a notice. A large file lies with whoever offered it: nobody else could
 * hand it on.
 */
export function canForward(message: ChatMessage): boolean {
  const { control, pendingMedia, card } = messageContent(message);
  const isPassedOn = !control && !pendingMedia && card?.type !== 'p2p_file_offer_v1';
  return !message.recalled && !message.isSystem && isPassedOn;
}

/** Whether its words are for a while only: nobody else's may keep them for longer. */
export const isFleeting = ({ recalled, expireAt }: Pick<ChatMessage, 'recalled' | 'expireAt'>): boolean =>
  recalled === true || expireAt !== undefined;
