/** How a message stands among its neighbours. */
import { sameDid } from '../../foundation/did';
import type { ChatMessage } from '../../foundation/records';
import { shownAt } from '../../messaging/messageOrder';
import { messageContent } from '../../protocol/messageContent';

export const CLUSTER_WINDOW_MS = 120_000;

/** Equal for two times of one local day. */
export function dayKey(ms: number): string {
  const date = new Date(ms);
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
}

/** Somebody opened a red packet: told in a line of its own. */
const isClaimNotice = (message: ChatMessage): boolean => messageContent(message).card?.type === 'red_packet_claim_v1';

/** Drawn as a line in the middle and not as somebody's bubble. */
export const isNotice = (message: ChatMessage): boolean =>
  Boolean(message.isSystem || message.recalled) || isClaimNotice(message);

export const isClusterable = (message: ChatMessage | undefined): message is ChatMessage =>
  message !== undefined && !isNotice(message);

export const isSameCluster = (a: ChatMessage, b: ChatMessage): boolean =>
  Math.abs(shownAt(a) - shownAt(b)) <= CLUSTER_WINDOW_MS &&
  a.isSelf === b.isSelf &&
  sameDid(a.senderDid, b.senderDid) &&
  dayKey(shownAt(a)) === dayKey(shownAt(b));

export type RowPlacement = {
  /** The first message of its day. */
  startsDay: boolean;
  /** Belongs to the bubble above, and to the bubble below. */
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
