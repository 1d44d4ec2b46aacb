/**
 * Finds out whether a message is the first of its day, and whether it belongs to a cluster: a series of messages that one person sent
 * shortly after each other, and that share one name and time.
 */
import { sameDid } from '../../foundation/did';
import type { ChatMessage } from '../../foundation/records';
import { shownAt } from '../../messaging/messageOrder';
import { messageContent } from '../../protocol/messageContent';

export const MAX_TIME_BETWEEN_VISUALLY_GROUPED_MESSAGES_MS = 120_000;

/** The day of a time in the device's time zone, such as "2026-1-31". */
export function dayKey(ms: number): string {
  const date = new Date(ms);
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
}

/** Whether the message says that somebody claimed a red packet (a gift of money). */
const isClaimNotice = (message: ChatMessage): boolean => messageContent(message).card?.type === 'red_packet_claim_v1';

/** Whether a message is shown as a notice in the middle of the screen, and not as a bubble. */
export const isNotice = (message: ChatMessage): boolean =>
  Boolean(message.isSystem || message.recalled) || isClaimNotice(message);

export const isClusterable = (message: ChatMessage | undefined): message is ChatMessage =>
  message !== undefined && !isNotice(message);

export const isSameCluster = (a: ChatMessage, b: ChatMessage): boolean =>
  Math.abs(shownAt(a) - shownAt(b)) <= MAX_TIME_BETWEEN_VISUALLY_GROUPED_MESSAGES_MS &&
  a.isSelf === b.isSelf &&
  sameDid(a.senderDid, b.senderDid) &&
  dayKey(shownAt(a)) === dayKey(shownAt(b));

export type RowPlacement = {
  /** Whether this is the first message of its day. */
  startsDay: boolean;
  /** Whether the message belongs to the same cluster as the message above it (`follows`), and as the message below it (`leads`). */
  follows: boolean;
  leads: boolean;
};

export function rowPlacement(messages: readonly ChatMessage[], index: number): RowPlacement {
  const [previous, message, next] = [messages[index - 1], messages[index]!, messages[index + 1]];
  const isBubble = isClusterable(message);
  return {
    startsDay: Boolean(message.id) && (!previous || dayKey(shownAt(previous)) !== dayKey(shownAt(message))),
    follows: isBubble && isClusterable(previous) && isSameCluster(previous, message),
    leads: isBubble && isClusterable(next) && isSameCluster(message, next),
  };
}
