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

/** A message that never left can be unsent however long it has waited. `sendRecall` checks whether it did. */
export const canRecall = (message: ChatMessage, now: number, thread?: Contact): boolean =>
  (isOwn(message) || isAnswerToGroup(message, thread)) &&
  (message.status === 'sending' || isFilePending(message) || withinRecallWindow(leftAtOf(message), now));

/** Attachments and cards cannot be edited, nor texts that are longer than an edit may be. */
export function canEdit(message: ChatMessage, now: number): boolean {
  const text = plainTextOf(message);
  return (
    isOwn(message) && withinEditWindow(leftAtOf(message), now) && text !== undefined && text.length <= MAX_EDIT_LENGTH
  );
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
