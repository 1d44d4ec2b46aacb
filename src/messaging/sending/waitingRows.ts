/** The rows of texts that wait in the outbox. */
import type { ChatMessage, Conversations, Did, Identity, MessageId } from '../../foundation/records';
import { isFilePending } from '../../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage, envelopeExpiry } from '../../protocol/messageEnvelope';
import { appendMessages, messagesOf } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import { type Move, moveRows } from '../moveRows';
import { ownRow } from '../ownRow';

/** What is read here of the entries in the outboxes. */
type Waiting = {
  id: MessageId;
  conversationId: Did;
  text: string;
  notify?: false;
  formerId?: MessageId;
  editedAt?: number;
  isGivenUp?: true;
  takenAt?: number;
};

/** As if its writer had only now written it: its time to disappear moves along. */
export function writtenAt<W extends Waiting>(waiting: W, id: MessageId): W {
  const { expireAt, ...message } = decodeEnvelope(waiting.text);
  const text = encodeRichMessage({ ...message, id, expireAt: expireAt && expireAt + id - waiting.id });
  return { ...waiting, id, text, formerId: waiting.id };
}

/** What the row of a text says. */
export const saidBy = ({ text, editedAt }: Pick<Waiting, 'text' | 'editedAt'>): Partial<ChatMessage> => ({
  text,
  expireAt: envelopeExpiry(text),
  ...(editedAt && { editedAt }),
});

/** Says to where a text moves that was numbered anew. */
export const moveOf = ({ id, conversationId: did, formerId = 0, ...waiting }: Waiting): Move => ({
  did,
  from: formerId,
  to: { id, claimedId: undefined, ...saidBy(waiting) },
});

/**
 * Whether a page ended before it stored in the row what had become of its text: the upload was over, or the text was edited. What was
 * said since then is on its way, too.
 */
const isBehind = (row: ChatMessage, { text, editedAt = 0 }: Waiting): boolean =>
  !row.recalled &&
  !isFilePending({ text }) &&
  (row.editedAt ?? 0) <= editedAt &&
  decodeEnvelope(row.text).body !== decodeEnvelope(text).body;

/**
 * A page can end when a text already waits in the outbox, and its row is not stored yet. The text goes out all the same, so its
 * row comes back.
 */
export function withWaiting(conversations: Conversations, waiting: readonly Waiting[], me: Identity): Conversations {
  let result = moveRows(conversations, waiting.map(moveOf));
  for (const entry of waiting) {
    const { id, conversationId: did, text, notify, isGivenUp, takenAt } = entry;
    // A signal has no row.
    if (notify === false) continue;
    // What leaves once more may have been filed elsewhere since: the id in its text stays the same.
    const ids = [id, decodeEnvelope(text).id];
    const there = messagesOf(result, did).find(
      (message) => message.isSelf && (message.id === id || ids.includes(sharedIdOf(message))),
    );
    if (there && isBehind(there, entry))
      result = moveRows(result, [{ did, from: there.id, to: { id: there.id, ...saidBy(entry) } }]);
    if (there) continue;
    const row = { ...ownRow(me, id, text), ...saidBy(entry) };
    const status = isGivenUp ? 'failed' : takenAt ? 'sent' : row.status;
    result = appendMessages(result, did, { ...row, status });
  }
  return result;
}
