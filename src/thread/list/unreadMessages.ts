/** Which messages count as new to the reader, and where reading goes on. */
import { includesDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { wordingOf } from '../../messaging/wording/systemMessageText';
import { messageContent } from '../../protocol/messageContent';

export function countsAsIncoming(message: ChatMessage): boolean {
  if (message.isSelf) return false;
  const { control, card } = messageContent(message);
  return control ? wordingOf(control).isNews : card?.type !== 'red_packet_claim_v1';
}

/** Where the line above the unread messages stands. With fewer than n the oldest one. */
export function nthNewestIncomingId(messages: readonly ChatMessage[], n: number): MessageId | null {
  let found: MessageId | null = null;
  for (let i = messages.length - 1, left = n; i >= 0 && left > 0; i--) {
    if (!countsAsIncoming(messages[i]!)) continue;
    found = messages[i]!.id;
    left--;
  }
  return found;
}

const MENTIONS_ALL = /@所有人|@all(?![A-Za-z0-9_])/i;

/** The newest message, among the `limit` newest incoming ones, that mentions this person or everybody. */
export function findMentionOfMe(
  messages: readonly ChatMessage[],
  myDid: Did,
  limit = Number.POSITIVE_INFINITY,
): MessageId | null {
  if (!myDid) return null;
  for (let i = messages.length - 1, left = limit; i >= 0 && left > 0; i--) {
    const message = messages[i]!;
    if (!countsAsIncoming(message)) continue;
    left--;
    if (message.isSystem) continue;
    if (includesDid(messageContent(message).mentions, myDid) || MENTIONS_ALL.test(message.text)) return message.id;
  }
  return null;
}
