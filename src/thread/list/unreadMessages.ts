/** Where reading goes on. What arrives is marked until somebody has seen it. */
import { includesDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';

/** A chat that the user marked as unread may end with their own words. */
const isNew = ({ isUnread, isSelf }: ChatMessage): boolean => isUnread === true && !isSelf;

/** Where the line above the unread messages stands. */
export const firstUnreadId = (messages: readonly ChatMessage[]): MessageId | null => messages.find(isNew)?.id ?? null;

const MENTIONS_ALL = /@所有人|@all(?![A-Za-z0-9_])/i;

/** The newest unread message that mentions this person or everybody. */
export function findMentionOfMe(messages: readonly ChatMessage[], myDid: Did): MessageId | null {
  const isForMe = (message: ChatMessage) =>
    includesDid(messageContent(message).mentions, myDid) || MENTIONS_ALL.test(message.text);
  const found = messages.findLast((message) => isNew(message) && !message.isSystem && isForMe(message));
  return found?.id ?? null;
}
