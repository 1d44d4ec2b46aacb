/** The rows of texts that wait in the outbox. */
import type { Conversations, Did, Identity, MessageId } from '../../foundation/records';
import { isNews, parsePeerControl } from '../../protocol/controlMessage';
import { isFilePending } from '../../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage, envelopeExpiry } from '../../protocol/messageEnvelope';
import { appendMessages, messagesOf } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import { type Move, moveRows } from '../moveRows';
import { ownRow } from '../ownRow';
import { systemRow } from '../systemRow';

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

/** To where a text stands that was numbered anew. */
export const moveOf = ({ id, conversationId: did, text, formerId = 0 }: Waiting): Move => ({
  did,
  from: formerId,
  to: { id, claimedId: undefined, text, expireAt: envelopeExpiry(text) },
});

/**
 * A page can end when a text already waits in the outbox, and its row is not stored yet. The text goes out all the same, so its
 * row comes back.
 */
export function withWaiting(conversations: Conversations, waiting: readonly Waiting[], me: Identity): Conversations {
  let result = moveRows(conversations, waiting.map(moveOf));
  for (const { id, conversationId: did, text, notify, isGivenUp } of waiting) {
    const isNotice = notify === false;
    // What leaves once more may have been filed elsewhere since: the id in its text stays the same.
    const ids = [id, isNotice ? id : decodeEnvelope(text).id];
    const there = messagesOf(result, did).find(
      (message) => message.isSelf && (message.id === id || ids.includes(sharedIdOf(message))),
    );
    // Its upload had ended, and the row still speaks of a file that waits.
    if (there && !isNotice && isFilePending(there) && !isFilePending({ text }))
      result = moveRows(result, [{ did, from: there.id, to: { id: there.id, text, expireAt: envelopeExpiry(text) } }]);
    if (there || (isNotice && !isNews(parsePeerControl(text)))) continue;
    const row = isNotice ? systemRow(me.did, id, text, true) : ownRow(me, id, text);
    result = appendMessages(result, did, isGivenUp ? { ...row, status: 'failed' } : row);
  }
  return result;
}
