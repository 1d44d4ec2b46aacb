/** The rows of texts that wait in the outbox. */
import type { ChatMessage, Conversations, Did, Identity, MessageId } from '../../foundation/records';
import { decodeEnvelope, encodeRichMessage, envelopeExpiry } from '../../protocol/messageEnvelope';
import { appendMessages, messagesOf, updateMessages } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import { ownRow } from '../ownRow';
import { clockTimeLabel } from '../wording/timeLabels';

/** Of what stands in the outboxes. */
type Waiting = {
  id: MessageId;
  conversationId: Did;
  text: string;
  notify?: false;
  formerId?: MessageId;
  isGivenUp?: true;
};

/** As if its writer had only now written it: its time to disappear moves along. */
export function writtenAt<W extends Waiting>(waiting: W, id: MessageId): W {
  const { expireAt, ...message } = decodeEnvelope(waiting.text);
  const text = encodeRichMessage({ ...message, id, expireAt: expireAt && expireAt + id - waiting.id });
  return { ...waiting, id, text, formerId: waiting.id };
}

export type Move = { did: Did; from: MessageId; to: Pick<ChatMessage, 'id'> & Partial<ChatMessage> };

/** Gives own rows other ids, and with them their place and time. */
export function moveRows(conversations: Conversations, moves: readonly Move[]): Conversations {
  let result = conversations;
  const rows = moves.flatMap(({ did, from, to }) => {
    const row = messagesOf(result, did).find((message) => message.isSelf && message.id === from);
    if (!row) return [];
    result = updateMessages(result, did, (messages) => messages.filter((message) => message !== row));
    return { did, row: { ...row, ...to, time: clockTimeLabel(to.id) } };
  });
  for (const { did, row } of rows) result = appendMessages(result, did, row);
  return result;
}

/** To where a text stands that was numbered anew. */
export const moveOf = ({ id, conversationId: did, text, formerId = 0 }: Waiting): Move => ({
  did,
  from: formerId,
  to: { id, text, expireAt: envelopeExpiry(text) },
});

/**
 * A page can end when a text already waits in the outbox, and its row is not stored yet. The text goes out all the same, so its
 * row comes back.
 */
export function withWaiting(conversations: Conversations, waiting: readonly Waiting[], me: Identity): Conversations {
  let result = moveRows(conversations, waiting.map(moveOf));
  for (const { id, conversationId: did, text, notify, isGivenUp } of waiting) {
    const isThere = messagesOf(result, did).some((message) => message.isSelf && sharedIdOf(message) === id);
    if (notify === false || isThere) continue;
    const row = ownRow(me, id, text);
    result = appendMessages(result, did, isGivenUp ? { ...row, status: 'failed' } : row);
  }
  return result;
}
