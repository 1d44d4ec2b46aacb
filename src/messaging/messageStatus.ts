import type { MessageStatus } from '../foundation/records';

const MESSAGE_STATUS_ORDER: Record<MessageStatus, number> = { failed: 0, sending: 0, sent: 1, delivered: 2, read: 3 };

/**
 * The new status of a message that the user has sent. It only moves forward, so a delivered message never becomes failed. Only a failed one
 * can become "sending" again.
 */
export function advanceStatus(old: MessageStatus | undefined, next: MessageStatus): MessageStatus {
  return old && MESSAGE_STATUS_ORDER[next] < MESSAGE_STATUS_ORDER[old] ? old : next;
}
