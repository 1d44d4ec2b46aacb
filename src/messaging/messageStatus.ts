import type { MessageStatus } from '../foundation/records';

const PROGRESS: Record<MessageStatus, number> = { failed: 0, sending: 0, sent: 1, delivered: 2, read: 3 };

/** The one rule for the status of own messages: what the peer has cannot become unsent, and only a failed one starts anew. */
export function advanceStatus(old: MessageStatus | undefined, next: MessageStatus): MessageStatus {
  return old && PROGRESS[next] < PROGRESS[old] ? old : next;
}
