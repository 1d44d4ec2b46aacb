/** Finds the unread messages of a conversation. */
import { includesDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { mentionsEveryone } from '../../messaging/sending/mentions';
import { messageContent } from '../../protocol/messageContent';

/** The user's own messages never count as unread, not even if the user has marked the whole chat as unread. */
const isNew = ({ isUnread, isSelf, recalled }: ChatMessage): boolean => isUnread === true && !isSelf && !recalled;

/** The first unread message, above which the list shows the line "New messages". */
export const firstUnreadId = (messages: readonly ChatMessage[]): MessageId | null => messages.find(isNew)?.id ?? null;

/** The newest unread message that mentions the user or everybody. */
export function findMentionOfMe(messages: readonly ChatMessage[], myDid: Did): MessageId | null {
  const isForMe = (message: ChatMessage) => {
    const { body, mentions } = messageContent(message);
    return includesDid(mentions, myDid) || mentionsEveryone(body);
  };
  const found = messages.findLast((message) => isNew(message) && !message.isSystem && isForMe(message));
  return found?.id ?? null;
}
