import { sharedNow } from '../../foundation/clock';
import type { Conversations, Did, Identity, MessageId } from '../../foundation/records';
import { envelopeExpiry } from '../../protocol/messageEnvelope';
import { appendMessages, messagesOf } from '../conversations';
import { ownRow } from '../ownRow';

/** Of what stands in the outboxes. */
type Waiting = { id: MessageId; conversationId: Did; text: string; notify?: false; isGivenUp?: true };

/**
 * A page can end when a text already waits in the outbox, and its row is not stored yet. The text goes out all the same, so its
 * row comes back.
 */
export function withWaiting(conversations: Conversations, waiting: readonly Waiting[], me: Identity): Conversations {
  let result = conversations;
  for (const { id, conversationId: did, text, notify, isGivenUp } of waiting) {
    const isOver = (envelopeExpiry(text) ?? Number.POSITIVE_INFINITY) <= sharedNow();
    if (notify === false || isOver || messagesOf(result, did).some((message) => message.id === id)) continue;
    const row = ownRow(me, id, text);
    result = appendMessages(result, did, isGivenUp ? { ...row, status: 'failed' } : row);
  }
  return result;
}
